/*
 * Checks the two questions that decide whether a git command may run unasked. The first is
 * answered from the command's text alone, so a table of lines suffices and none of them is run.
 * The second needs a real repository, which one test takes through several states, each built on
 * the last, so its steps cannot be reordered.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject } from '../../../../test/builders';
import { isLocalOnlyGitWriteCommand, runsOwnPrograms } from './localGitCommands';

test.each([
  ['git add -A && git commit -m "task (1)"', true],
  ['git restore src/*.ts', true],
  ['git mv a b', true],
  ['git mv a src/.git', false],
  ['git mv a .hus*', false],
  ['git add . && git push', false],
  ['git checkout main', false],
  ['git -C /other commit', false],
  ['/tmp/git commit', false],
  ['rm x', false],
  ['git commit -m "$(rm x)"', false],
  ['git commit -m x > /etc/hosts', false],
  ['git commit\nrm x', false],
  ['A=1 git commit', false],
  ['', false],
])('%j only records work: %s', (command, isLocal) => {
  expect(isLocalOnlyGitWriteCommand(command)).toBe(isLocal);
});

test('hooks among the files of a worktree may be anybody’s, and so may the settings of a repository in it', async () => {
  const project = await gitProject();
  expect(await runsOwnPrograms(project.path)).toBe(false);
  await project.git(['init', 'inner']);
  expect(await runsOwnPrograms(project.path)).toBe(true);
  const submodules = join(project.path, '.git/modules');
  mkdirSync(submodules);
  // With its settings moved into the project's own git folder and a `gitdir` file pointing there,
  // the inner repository is laid out like a submodule and no longer counts.
  renameSync(join(project.path, 'inner/.git'), join(submodules, 'inner'));
  writeFileSync(join(project.path, 'inner/.git'), 'gitdir: ../.git/modules/inner\n');
  expect(await runsOwnPrograms(project.path)).toBe(false);

  mkdirSync(join(project.path, '.husky'));
  await project.git(['config', 'core.hooksPath', '.husky']);
  expect(await runsOwnPrograms(project.path)).toBe(true);
  // Git cannot be started in a missing folder, and a failed check counts as yes.
  expect(await runsOwnPrograms('/nowhere')).toBe(true);
});
