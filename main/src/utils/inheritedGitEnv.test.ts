/*
 * Checks that inherited git variables stop deciding which repository git works on once they are
 * stripped.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { gitProject } from '../../../test/builders';
import { runGitAsync } from './commandRunner';
import { stripInheritedGitEnv } from './inheritedGitEnv';

test('a program that was started from a git hook works on the repositories that it is asked for', async () => {
  const [project, hooked] = [await gitProject(), await gitProject()];
  vi.stubEnv('GIT_DIR', join(hooked.path, '.git'));
  vi.stubEnv('GIT_WORK_TREE', hooked.path);
  const root = () => runGitAsync(project.path, ['rev-parse', '--show-toplevel']);
  // Shows that the variables do reach git and outrank the folder; without this, the last check
  // would prove nothing.
  expect(await root()).toBe(`${hooked.path}\n`);
  stripInheritedGitEnv(process.env);
  expect(await root()).toBe(`${project.path}\n`);
  vi.unstubAllEnvs();
});
