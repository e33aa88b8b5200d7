/*
 * Checks how a worktree and its session are found from a folder, first by the path alone, then
 * through databases laid out under the home folder. The data directories are made here and must
 * not exist beforehand.
 */
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { getCurrentWorktreeName, resolveHostSessionName } from './hostSession';

// A separator must follow "worktrees" but nothing need precede it, so "my-worktrees/label" counts.
test.each([
  ['/p/worktrees/feature/label', 'feature/label'],
  ['C:\\p\\worktrees\\feature\\label', 'feature\\label'],
  ['/p/my-worktrees/label', 'label'],
  ['/p/worktrees-old', undefined],
])('%s is the worktree %s', (folder, name) => {
  expect(getCurrentWorktreeName(folder)).toBe(name);
});

test('the session is found in whichever instance knows the innermost worktree', () => {
  // Stored paths are compared as text with the resolved folder, so their links must be resolved
  // too.
  const home = realpathSync(homedir());
  const worktree = join(home, 'project/worktrees/fix');
  mkdirSync(join(worktree, 'src'), { recursive: true });
  const instance = (directory: string, sessions: [name: string, path: string, archived: number][]) => {
    mkdirSync(join(home, directory));
    const db = new Database(join(home, directory, 'sessions.db'));
    db.exec('CREATE TABLE sessions (id, name, worktree_path, archived, updated_at)');
    const add = db.prepare('INSERT INTO sessions (name, worktree_path, archived) VALUES (?, ?, ?)');
    for (const session of sessions) add.run(...session);
    db.close();
  };
  instance('.halvoran', [['main checkout', join(home, 'project'), 0]]);
  instance('.halvoran_dev', [
    ['first try', worktree, 1],
    ['fix login', worktree, 0],
  ]);
  mkdirSync(join(home, '.halvoran_broken'));
  writeFileSync(join(home, '.halvoran_broken/sessions.db'), 'no database');

  // Going outwards from src, one database answers with project/worktrees/fix, the other with
  // project; the longer path wins, and archived 0 sorts before 1.
  expect(resolveHostSessionName(join(worktree, 'src'))).toBe('fix login');
  expect(resolveHostSessionName(join(home, 'project'))).toBe('main checkout');
  expect(resolveHostSessionName(home)).toBeUndefined();
});
