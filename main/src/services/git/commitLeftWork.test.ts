/*
 * Takes one worktree through three states in turn: only installed packages, a file beside them,
 * and a repository inside. Each step builds on what the one before left behind.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitProject } from '../../../../test/builders';
import { commitLeftWork } from './commitLeftWork';

test('left work joins its branch, whatever ended there, and a repository in it is not called kept', async () => {
  const { path, git, write, commit } = await gitProject();
  const worktree = join(path, 'worktrees/fix');
  await git(['worktree', 'add', '--quiet', '-b', 'fix', worktree]);
  // Survives the first call, which returns before it touches the index, and would make `git add`
  // fail in the second if it were not removed there.
  writeFileSync(join(path, '.git/worktrees/fix/index.lock'), ''); // of a git that was killed
  write('node_modules/tea/index.js', '', worktree);
  await commitLeftWork(worktree, 'Left');
  expect(await git(['log', '--format=%s', 'fix'])).toBe('First commit');
  write('web/node_modules/tea/index.js', '', worktree);
  write('left', 'Mine', worktree);
  await commitLeftWork(worktree, 'Left');
  expect(await git(['show', '--format=', '--name-only', 'fix'])).toBe('left');
  expect(await git(['show', 'fix:left'])).toBe('Mine');

  const inner = join(worktree, 'inner');
  write('work', 'Mine', inner);
  await git(['init', '--quiet'], inner);
  await commit('Work', inner);
  write('more', 'Mine', worktree);
  // The inner repository is taken out of the index before each commit, so the second call finds it
  // again and rejects too, though it has nothing new to commit.
  for (const _ of ['dismissed', 'deleted with the project']) {
    await expect(commitLeftWork(worktree, 'Left')).rejects.toThrow('inner is a repository of its own');
  }
  expect(await git(['show', 'fix:more'])).toBe('Mine');
});
