/*
 * Takes one real project from no identity to a whole one, each step building on the configuration
 * left by the last.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { gitProject } from '../../../test/builders';
import { runGitAsync } from './commandRunner';
import { FALLBACK_GIT_IDENTITY, gitIdentityFallbackArgs } from './gitIdentity';

afterEach(() => vi.unstubAllEnvs());

test('only the missing half of an identity is filled in', async () => {
  const project = await gitProject();
  const name = ['-c', 'user.name=Halvoran'];
  const email = ['-c', `user.email=${FALLBACK_GIT_IDENTITY.email}`];
  // This holds only while git finds no name or address in the user's wider configuration either.
  expect(await gitIdentityFallbackArgs(project.path)).toEqual([...name, ...email]);
  await project.git(['config', 'user.name', 'Grace']);
  expect(await gitIdentityFallbackArgs(project.path)).toEqual(email);

  // Git prefers these variables to `-c` settings, so inherited ones would decide the author of the
  // commit below instead of the fallback.
  for (const role of ['AUTHOR', 'COMMITTER']) {
    vi.stubEnv(`GIT_${role}_NAME`, undefined);
    vi.stubEnv(`GIT_${role}_EMAIL`, undefined);
  }
  const identity = await gitIdentityFallbackArgs(project.path);
  await runGitAsync(project.path, [...identity, 'commit', '--allow-empty', '-m', 'Ours']);
  expect(await project.git(['log', '-1', '--format=%an <%ae>'])).toBe(
    `Grace <${FALLBACK_GIT_IDENTITY.email}>`,
  );

  await project.git(['config', 'user.email', 'grace@example.com']);
  expect(await gitIdentityFallbackArgs(project.path)).toEqual([]);
});
