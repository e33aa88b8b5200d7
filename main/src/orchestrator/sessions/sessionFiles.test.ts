/*
 * Tries the listing and reading of worktree files on a real folder tree with links, a pipe and a
 * neighbouring folder that must stay out of reach. Most tests call the functions that take a
 * worktree path; the last one goes through the session's database row, to tell apart the ways in
 * which a worktree can be missing. Refusals are compared by their reason, and in the table of bad
 * paths by their message too.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { migratedDatabase, projectWithSession, temporaryFolder } from '../../../../test/builders';
import {
  listFilesInWorktree,
  listSessionFiles,
  MAX_VIEWABLE_BYTES,
  readFileInWorktree,
  readSessionFile,
} from './sessionFiles';

/** "wt" with a few files, and "wt-evil" beside it. */
function worktree(): string {
  // The neighbour's name begins with "wt" as well, so comparing paths by their first letters alone
  // would take it for a part of the worktree.
  const folder = temporaryFolder();
  const path = join(folder, 'wt');
  for (const name of ['wt/src/deep', 'wt/.git', 'wt-evil'])
    mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(path, 'README.md'), '# Sample\n');
  writeFileSync(join(path, 'app.json'), '{}');
  writeFileSync(join(path, 'src/main.ts'), 'export {};\n');
  writeFileSync(join(folder, 'wt-evil/secret'), 'secret');
  symlinkSync(join(folder, 'wt-evil'), join(path, 'src/way-out'));
  symlinkSync('nowhere', join(path, 'src/dead'));
  // Needs the `mkfifo` command of a Unix system. Nobody ever writes to this pipe, so a read that
  // was not refused would hang the test.
  execFileSync('mkfifo', [join(path, 'src/pipe')]);
  return path;
}

test('a folder lists its folders and then its files, without what git keeps', async () => {
  const path = worktree();
  // "app.json" stands before "README.md" because names are compared in lower case.
  expect(await listFilesInWorktree(path, '')).toEqual([
    { name: 'src', path: 'src', isDirectory: true },
    { name: 'app.json', path: 'app.json', isDirectory: false, size: 2 },
    { name: 'README.md', path: 'README.md', isDirectory: false, size: 9 },
  ]);
  // The link "way-out" is sorted among the folders since it leads to one; the dead link and the
  // pipe count as files.
  expect((await listFilesInWorktree(path, 'src')).map((entry) => entry.path)).toEqual([
    'src/deep',
    'src/way-out',
    'src/dead',
    'src/main.ts',
    'src/pipe',
  ]);
});

test('a file is read as text when it is some', async () => {
  const path = worktree();
  const content = 'export {};\n';
  const file = { path: 'src/main.ts', content, size: content.length, unviewableReason: null };
  // The detour through "src/deep" is resolved, and the answer carries the short path.
  expect(await readFileInWorktree(path, 'src/deep/../main.ts')).toEqual(file);

  // One byte above the limit; a file of exactly that size would still be shown.
  writeFileSync(join(path, 'big'), Buffer.alloc(MAX_VIEWABLE_BYTES + 1, 'a'));
  writeFileSync(join(path, 'logo'), 'PNG\0');
  const unviewable = { content: null, size: MAX_VIEWABLE_BYTES + 1, unviewableReason: 'too-large' };
  expect(await readFileInWorktree(path, 'big')).toMatchObject(unviewable);
  expect(await readFileInWorktree(path, 'logo')).toMatchObject({ content: null, unviewableReason: 'binary' });
});

// The paths with ".." and the absolute one fail by their text alone. "src/way-out/secret" looks
// harmless as text and is caught only once its links are followed. The empty path means the
// worktree itself, which is a folder.
test.each([
  ['..', 'invalid-path', 'Invalid path: ..'],
  ['../wt-evil/secret', 'invalid-path', 'Invalid path: ../wt-evil/secret'],
  ['src/../../wt-evil/secret', 'invalid-path', 'Invalid path: src/../../wt-evil/secret'],
  ['/etc/passwd', 'invalid-path', 'Invalid path: /etc/passwd'],
  ['src/way-out/secret', 'invalid-path', 'Path resolves outside the worktree'],
  ['src/ghost', 'not-found', 'Path not found: src/ghost'],
  ['src/dead', 'not-found', 'Path not found: src/dead'],
  ['src/pipe', 'not-a-file', 'Not a regular file: src/pipe'],
  ['', 'not-a-file', 'Not a regular file: '],
])('reading "%s" is refused', async (relPath, reason, message) => {
  await expect(readFileInWorktree(worktree(), relPath)).rejects.toMatchObject({ reason, message });
});

test('a session without its worktree is told from one that does not exist', async () => {
  const db = migratedDatabase();
  const { session } = projectWithSession(db, { session: { worktree_path: worktree() } });
  expect(await listSessionFiles(db, session.id, 'src/deep')).toEqual([]);
  await expect(listSessionFiles(db, session.id, 'app.json')).rejects.toMatchObject({
    reason: 'not-a-directory',
  });
  await expect(readSessionFile(db, 'ghost', 'a')).rejects.toMatchObject({
    reason: 'session-not-found',
    message: 'Session ghost not found',
  });
  // Without a WHERE the update reaches every session, so the same row can be moved from one broken
  // state to the next.
  const setWorktree = db.prepare('UPDATE sessions SET worktree_path = ?');
  setWorktree.run('');
  await expect(readSessionFile(db, session.id, 'a')).rejects.toMatchObject({ reason: 'no-worktree' });
  setWorktree.run('/no/such/worktree');
  // The root is resolved before the target, so a lost worktree is reported as such even when the
  // path asked for is the root itself.
  await expect(readSessionFile(db, session.id, '')).rejects.toMatchObject({ reason: 'worktree-missing' });
});
