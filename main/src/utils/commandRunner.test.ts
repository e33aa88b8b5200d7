/*
 * Runs real git and small tools through the command runners and pins how each reports the end of a
 * run. `runGit` throws and `runGitAsync` rejects when git fails, while `runGitExit` hands back the
 * exit status as a result and rejects when a run ends without one. The other tests look at what
 * surrounds a run: output, input, language and environment.
 */
import { chmodSync, existsSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { gitProject, temporaryFolder } from '../../../test/builders';
import {
  buildCommandEnv,
  END_OF_OPTIONS,
  runGit,
  runGitAsync,
  runGitCapture,
  runGitExit,
  runToolCapture,
} from './commandRunner';
import { getInstanceId } from './spawnMarker';

// Stubbed variables belong to the whole process and would reach the git runs of later tests.
afterEach(() => vi.unstubAllEnvs());

test('names reach git as names, whatever they look like', async () => {
  const { path } = await gitProject();
  // A shell would run the `touch` commands, and git would take `--help` for an option if the end
  // of the options were not marked.
  for (const name of ['--help', '$(touch stolen)', '`touch stolen`', '; touch stolen']) {
    const question = ['rev-parse', '--verify', END_OF_OPTIONS, name];
    expect(() => runGit(path, question)).toThrow(/Needed a single revision/);
    await expect(runGitAsync(path, question)).rejects.toMatchObject({
      code: 128,
      killed: false,
      signal: '',
      stderr: expect.stringContaining('Needed a single revision'),
    });
  }
  expect(existsSync(join(path, 'stolen'))).toBe(false);
});

test('an exit status can be an answer', async () => {
  const { path } = await gitProject();
  expect(await runGitExit(path, ['--version'])).toMatchObject({
    exitCode: 0,
    stdout: expect.stringMatching(/^git version/),
  });
  // Git ends with 1 here to say that the file is not ignored, which is an answer and no failure.
  expect(await runGitExit(path, ['check-ignore', '-q', '--', 'README.md'])).toEqual({
    exitCode: 1,
    stdout: '',
    stderr: '',
  });
  const outside = temporaryFolder();
  // Git stops its upward search at this parent folder, so a repository further up cannot turn the
  // expected 128 into a success.
  const env = { GIT_CEILING_DIRECTORIES: dirname(outside) };
  expect(await runGitExit(outside, ['status'], { env })).toMatchObject({
    exitCode: 128,
    stderr: expect.stringContaining('not a git repository'),
  });
});

test('a run without an exit status is never an answer', async () => {
  const { path } = await gitProject();
  const slow = ['-c', 'alias.slow=!sleep 1', 'slow'];
  await expect(runGitExit(join(path, 'gone'), ['status'])).rejects.toMatchObject({
    code: 'ENOENT',
    message: `The folder ${join(path, 'gone')} is gone.`,
  });
  await expect(runGitExit(path, slow, { timeout: 100 })).rejects.toMatchObject({ killed: true });
  // Too much output also makes Node stop the child, yet `killed` stays false, so this end can be
  // told from a timeout.
  await expect(runGitExit(path, ['log'], { maxBuffer: 10 })).rejects.toMatchObject({ killed: false });
  await expect(runGitExit(path, ['log'], { signal: AbortSignal.abort() })).rejects.toMatchObject({
    name: 'AbortError',
  });
});

test('a tool that reports success after its time was up has failed', async () => {
  const folder = temporaryFolder();
  const tool = join(folder, 'tool');
  // The trap turns the TERM signal into exit status 0 after half of the output. The sleeps are
  // short because a shell runs its trap only once the current command has ended.
  writeFileSync(tool, '#!/bin/sh\ntrap "exit 0" TERM\necho half\nwhile :; do sleep 0.05; done\n');
  chmodSync(tool, 0o755);
  await expect(runToolCapture(tool, folder, [], { timeout: 300 })).rejects.toMatchObject({ killed: true });
});

test('large output comes through whole, and a tool that reads input gets none', async () => {
  const project = await gitProject();
  // Each line has 15 characters in 18 bytes, so the file holds 3.6 million bytes, more than the 1
  // MiB that `execFile` accepts by default. The umlauts would show a character torn between two
  // chunks.
  const text = 'äöü 1234567890\n'.repeat(200_000);
  project.write('large.txt', text);
  const commit = await project.commit('Large');
  const { stdout } = await runGitCapture(project.path, ['show', `${commit}:large.txt`]);
  // Comparing first keeps a failure from printing millions of characters.
  expect(stdout === text).toBe(true);
  expect(runGit(project.path, ['show', `${commit}:large.txt`]) === text).toBe(true);
  // This is how git's id for empty content begins; with its input left open, git would wait
  // instead.
  expect(await runGitAsync(project.path, ['hash-object', '--stdin'])).toMatch(/^e69de29/);
});

const hasGermanGit = existsSync('/usr/share/locale/de/LC_MESSAGES/git.mo');

test.skipIf(!hasGermanGit)('git answers in English to a user who reads German', async () => {
  vi.stubEnv('LC_ALL', 'C.UTF-8');
  vi.stubEnv('LANGUAGE', 'de');
  const { path } = await gitProject();
  const removal = ['worktree', 'remove', END_OF_OPTIONS, 'gone'];
  await expect(runGitAsync(path, removal)).rejects.toThrow(/is not a working tree/);
  expect(() => runGit(path, removal)).toThrow(/is not a working tree/);
  // The counter-check: asked for German, the same command answers in German, so the English above
  // is the runner's doing.
  await expect(runGitAsync(path, removal, { env: { LANGUAGE: 'de' } })).rejects.toThrow(
    /kein Arbeitsverzeichnis/,
  );
});

test('every run can be told to be ours, and where it works', async () => {
  const { path } = await gitProject();
  // The caller's HALVORAN_INSTANCE must lose to our own, while GREETING gets through.
  const env = { HALVORAN_INSTANCE: 'other', GREETING: 'hello' };
  const { stdout } = await runToolCapture('/usr/bin/env', path, [], { env });
  expect(stdout.split('\n')).toEqual(
    expect.arrayContaining([
      `HALVORAN_INSTANCE=${getInstanceId()}`,
      `HALVORAN_WORKTREE=${path}`,
      'GREETING=hello',
    ]),
  );
});

test("a caller's PATH wins over the login shell's", () => {
  vi.stubEnv('KEPT', 'yes');
  expect(buildCommandEnv({ PATH: '/mine' })).toMatchObject({ PATH: '/mine', KEPT: 'yes' });
});
