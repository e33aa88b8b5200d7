/*
 * Runs the file operations against real folders, links and git worktrees, since their results
 * depend on what the file system and git answer. The first test takes path resolution alone; the
 * others get a workspace with one session from `searchableSession` and call `search` or
 * `gitRestore` on it.
 */
import { existsSync, mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { workspace } from '../../../test/builders/workspace';
import { createFileOps, resolveWithinRoot } from './file';

test('a path counts by where it really leads', () => {
  // The temporary folder may itself lie behind a link, and the expected paths are compared with
  // resolved ones.
  const base = realpathSync(temporaryFolder());
  // `tree-b` begins with the whole name of `tree`, so a plain comparison of prefixes would take it
  // for a part of the root.
  const [root, sibling] = [join(base, 'tree'), join(base, 'tree-b')];
  for (const folder of [root, sibling, join(root, 'src')]) mkdirSync(folder);
  writeFileSync(join(root, 'src/a.ts'), '');
  const link = (name: string, target: string) => symlinkSync(target, join(root, name));
  link('inside', 'src/a.ts');
  link('outside', sibling);
  link('dangling', join(sibling, 'later.txt'));
  link('circle', 'circle');
  // Read as text, this is `x` in the root. Followed link by link, `outside` leads to `tree-b`, and
  // `..` from there to the folder above the root.
  link('up', 'outside/../x');
  // A chain of nine links, of which just the last names the sibling: `hop-0` has to be followed
  // nine times before it shows that it leads out.
  for (let hop = 0; hop < 9; hop += 1) link(`hop-${hop}`, hop === 8 ? sibling : `hop-${hop + 1}`);
  symlinkSync(root, join(base, 'alias'));

  const resolved = (path: string, from = root) => resolveWithinRoot(from, join(from, path), 'File');
  expect(resolved('')).toBe(root);
  expect(resolved('inside')).toBe(join(root, 'src/a.ts'));
  expect(resolved('src/new/b.ts')).toBe(join(root, 'src/new/b.ts'));
  expect(resolved('src/a.ts', join(base, 'alias'))).toBe(join(root, 'src/a.ts'));
  expect(resolved('circle')).toBe(join(root, 'circle'));
  for (const path of [
    '..',
    '../tree-b/x',
    'outside',
    'outside/new.txt',
    'dangling',
    'up',
    'hop-1',
    'hop-0',
  ]) {
    expect(() => resolved(path)).toThrow(`File is outside ${root}`);
  }
});

async function searchableSession() {
  const shop = await workspace();
  const session = await shop.addSession('fix-login');
  const { repository } = shop;
  const write = (file: string) => repository.write(file, 'x', session.worktreePath);
  return { ...shop, session, write, ops: createFileOps(shop) };
}

test('files and folders are found by a part of their path', async () => {
  const { ops, session, write, repository } = await searchableSession();
  const { id: sessionId, worktreePath } = session;
  for (const file of ['src/login.ts', 'src/login/form [1].ts', 'docs/about-login.md', 'old-login.ts'])
    write(file);
  write('.gitignore');
  repository.write('.gitignore', 'build\n', worktreePath);
  await repository.commit('Files', worktreePath);
  // Written after the commit, so all three are untracked. `build` is ignored, `worktrees/` is
  // filtered out by the search itself, and `src/new-login.ts` has to be found.
  for (const file of ['build/login.js', 'worktrees/other/login.ts', 'src/new-login.ts']) write(file);
  mkdirSync(join(worktreePath, 'login-empty'));
  rmSync(join(worktreePath, 'old-login.ts'));

  const search = async (query: string, directory?: string) => {
    const answer = await ops.search({ sessionId, query, directory });
    return answer.success ? answer.files.map(({ path }) => path) : answer;
  };
  // Names that begin with the word come first, then names that contain it, then paths that have it
  // in a folder alone. Within a group the shorter path wins, so `src/login` with 9 characters
  // precedes `login-empty` with 11.
  expect(await search('LOGIN')).toEqual([
    'src/login',
    'login-empty',
    'src/login.ts',
    'src/new-login.ts',
    'docs/about-login.md',
    'src/login/form [1].ts',
  ]);
  expect(await search('form [1]', 'src')).toEqual(['login/form [1].ts']);
  expect(await search('*')).toEqual([]);
  expect(await ops.search({ sessionId, query: 'login', directory: 'src/login/..' })).toMatchObject({
    files: [{ path: 'login', name: 'login', isDirectory: true }, {}, {}, {}],
  });
  const refused = (error: string) => ({ success: false, error: expect.stringContaining(error), files: [] });
  expect(await search('x', '../..')).toEqual(refused('Search directory is outside '));
  expect(await search('../x')).toEqual(refused('does not lead out'));
  expect(await ops.search({ sessionId: 'gone', query: '' })).toEqual(refused('Session not found: gone'));
});

test('a folder that passes for a repository starts no program', async () => {
  const { ops, session, write, repository } = await searchableSession();
  const { id: sessionId, worktreePath } = session;
  const started = join(temporaryFolder(), 'started');
  // `HEAD`, `objects` and `refs` make `docs` look like a repository of its own, and the
  // `fsmonitor` setting in its `config` names a command that git would run when it looks for
  // changes. The file `started` would betray that.
  for (const file of ['docs/objects/x', 'docs/refs/x']) write(file);
  repository.write('docs/HEAD', 'ref: refs/heads/main\n', worktreePath);
  const settings = `[core]\nrepositoryFormatVersion = 0\nbare = false\nworktree = ..\nfsmonitor = "touch ${started}; false"\n`;
  repository.write('docs/config', settings, worktreePath);
  expect(await ops.search({ sessionId, query: 'x', directory: 'docs' })).toMatchObject({ success: false });
  expect(existsSync(started)).toBe(false);
});

test('restoring throws away the changes of the session, and never those of the project', async () => {
  const { ops, session, write, repository } = await searchableSession();
  const { id: sessionId, worktreePath } = session;
  write('README.md');
  write('new/file.txt');
  expect(await ops.gitRestore({ sessionId })).toEqual({ success: true });
  expect(await repository.git(['status', '--porcelain'], worktreePath)).toBe('');

  repository.write('precious.txt', "The user's own");
  // A plain folder in place of the worktree holds no repository, so git would search the folders
  // above and could reach the project with `precious.txt`.
  await repository.git(['worktree', 'remove', worktreePath]);
  mkdirSync(worktreePath);
  expect(await ops.gitRestore({ sessionId })).toEqual({
    success: false,
    error: 'Session or worktree path not found',
  });
  expect(existsSync(join(repository.path, 'precious.txt'))).toBe(true);
  rmSync(worktreePath, { recursive: true });
  expect(await ops.gitRestore({ sessionId })).toEqual({
    success: false,
    error: expect.stringMatching(/^Git restore failed: /),
  });
  expect(await ops.gitRestore({ sessionId: 'gone' })).toMatchObject({ error: 'Session not found: gone' });
});
