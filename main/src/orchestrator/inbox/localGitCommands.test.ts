import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject } from '../../../../test/builders';
import { isLocalOnlyGitWriteCommand, runsOwnHooks } from './localGitCommands';

test.each([
  ['git add -A && git commit -m "task (1)"', true],
  ['git restore src/*.ts', true],
  ['git mv a b', true],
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

test('hooks among the files of a worktree may be anybody’s', async () => {
  const project = await gitProject();
  expect(await runsOwnHooks(project.path)).toBe(false);
  mkdirSync(join(project.path, '.husky'));
  await project.git(['config', 'core.hooksPath', '.husky']);
  expect(await runsOwnHooks(project.path)).toBe(true);
  expect(await runsOwnHooks('/nowhere')).toBe(true);
});
