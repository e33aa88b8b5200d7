/*
 * Runs WorktreeManager against git repositories that the tests build afresh, and checks it by what
 * git reports, what lies on disk and which error comes back. The manager at the top is shared, as
 * the state under test lies in the repositories; one test makes its own to pass in stubs. Tests of
 * interrupted work first leave behind what an interruption would leave, by markBegunRemoval or
 * directly in the .git folder, and then call finishCutOffWork.
 */
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { gitProject, recordingLogger, temporaryFolder, useAwkwardGitSettings } from '../../../test/builders';
import { markBegunRemoval } from './git/cutOffWork';
import { WorktreeManager } from './worktreeManager';

useAwkwardGitSettings();

const logger = recordingLogger();
const worktrees = new WorktreeManager({ logger });

// An empty setting counts as none. A colon marks a path as absolute on every platform, so
// "C:\trees" is returned as it is and not joined to "/shop".
test.each([
  [undefined, '/shop/worktrees'],
  ['', '/shop/worktrees'],
  ['trees', '/shop/trees'],
  ['/abs/trees', '/abs/trees'],
  ['C:\\trees', 'C:\\trees'],
])('the worktree folder %j stands for %s', (folder, baseDir) => {
  expect(worktrees.getProjectPaths('/shop', folder)).toEqual({ baseDir });
});

test('a session gets a worktree and a branch that starts where the project stands', async () => {
  const project = await gitProject();
  const start = await project.git(['rev-parse', 'HEAD']);
  const created = await worktrees.createWorktree(project.path, 'feature/login');
  // No base was passed, yet the result has to name main and the commit it stood at.
  expect(created).toEqual({
    worktreePath: join(project.path, 'worktrees/feature/login'),
    branch: 'feature/login',
    baseBranch: 'main',
    baseCommit: start,
  });
  expect(readFileSync(join(created.worktreePath, 'README.md'), 'utf8')).toBe('# Sample\n');
  // A push would otherwise go to the branch that it started from.
  expect(await project.git(['for-each-ref', '--format=%(upstream)', 'refs/heads'])).toBe('\n');
});

test('a branch that exists keeps its commits, but never stands in for an exact start', async () => {
  const project = await gitProject();
  const start = await project.git(['rev-parse', 'HEAD']);
  const first = await worktrees.createWorktree(project.path, 'fix');
  project.write('fix.txt', 'fixed', first.worktreePath);
  await project.commit('Fix', first.worktreePath);
  // The removal leaves the branch with its commit and frees it, so that another worktree can check
  // it out below.
  await worktrees.removeWorktree(project.path, 'fix');

  // The last argument asks for an exact start. Branch fix is one commit past it, so checking it
  // out would silently begin from the wrong commit.
  const pinned = worktrees.createWorktree(project.path, 'arm', 'fix', 'main', null, start);
  await expect(pinned).rejects.toThrow("a branch named 'fix' already exists");
  expect(existsSync(join(project.path, 'worktrees/arm'))).toBe(false);

  const again = await worktrees.createWorktree(project.path, 'again', 'fix');
  // No baseBranch or baseCommit is reported for a branch that was there before.
  expect(again).toEqual({ worktreePath: join(project.path, 'worktrees/again'), branch: 'fix' });
  expect(existsSync(join(again.worktreePath, 'fix.txt'))).toBe(true);
});

test('a session can be made again after its folder was deleted by hand', async () => {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  const ownTree = join(temporaryFolder(), 'mine');
  // Git names the new branch after the folder, hence "mine" below. This worktree belongs to the
  // user and loses its folder too, but its registration must survive: a general prune would clear
  // it along with the stale one of fix.
  await project.git(['worktree', 'add', ownTree]);
  rmSync(worktreePath, { recursive: true });
  rmSync(ownTree, { recursive: true });

  await worktrees.createWorktree(project.path, 'fix');
  expect(existsSync(join(worktreePath, 'README.md'))).toBe(true);
  expect(await worktrees.listWorktrees(project.path)).toContainEqual({ path: ownTree, branch: 'mine' });
});

test('a worktree that cannot be made leaves no branch behind', async () => {
  const project = await gitProject();
  // A file in the target folder makes it impossible to put a worktree there.
  project.write('worktrees/taken/notes.txt', 'mine');
  await expect(worktrees.createWorktree(project.path, 'taken')).rejects.toThrow('already exists');
  await expect(worktrees.createWorktree(project.path, 'fix', 'fix', 'nowhere')).rejects.toThrow(
    'Failed to create branch fix at nowhere',
  );
  // Neither "taken" nor "fix" may be left, whether the folder or the start was the obstacle.
  expect(await project.branches()).toEqual(['main']);
});

test('names neither lead out of the worktree folder nor act as options', async () => {
  const project = await gitProject();
  await project.git(['branch', 'victim']);
  const outside = join(project.path, 'outside');
  await project.git(['worktree', 'add', outside]);
  // Below the worktree folder, "../outside" leads to the worktree made above, ".." to the project
  // itself, and "." and "" to the worktree folder as a whole. A removal that followed them would
  // delete far too much.
  for (const name of ['../outside', '..', '.', '']) {
    await expect(worktrees.createWorktree(project.path, name, 'new')).rejects.toThrow(
      'cannot name a worktree',
    );
    await expect(worktrees.removeWorktree(project.path, name)).rejects.toThrow('cannot name a worktree');
  }
  // Passed on unchecked, this branch and base could reach git as "branch -D victim". The list of
  // branches below shows that victim is still there.
  await expect(worktrees.createWorktree(project.path, 'x', '-D', 'victim')).rejects.toThrow(
    'not a valid branch name',
  );
  expect(await project.branches()).toEqual(['main', 'outside', 'victim']);
  expect(existsSync(outside)).toBe(true);
});

test("a link leads a worktree elsewhere when it is the user's, not when it came with the repository", async () => {
  const project = await gitProject();
  const elsewhere = temporaryFolder();
  symlinkSync(elsewhere, join(project.path, 'worktrees'));
  await worktrees.createWorktree(project.path, 'one');
  // Being in the index is enough for the link to count as part of the repository; it need not be
  // committed. Before this line it was untracked and therefore the user's own, so the first
  // worktree was allowed.
  await project.git(['add', 'worktrees']);
  await expect(worktrees.createWorktree(project.path, 'two')).rejects.toThrow('came with the repository');
  expect(readdirSync(elsewhere)).toEqual(['one']);
});

test("a failing hook of the user's does not cost the session its worktree", async () => {
  const project = await gitProject();
  // Git runs post-checkout after it has made a worktree and ends with the hook's exit code. The
  // command thus reports failure although the worktree is complete.
  const hook = join(project.path, '.git/hooks/post-checkout');
  mkdirSync(join(hook, '..'), { recursive: true });
  writeFileSync(hook, '#!/bin/sh\nexit 2\n');
  // Git skips a hook that is not executable, and the test would then prove nothing.
  chmodSync(hook, 0o755);
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  expect(existsSync(join(worktreePath, 'README.md'))).toBe(true);
});

test('a removal discards the files, keeps the branch and succeeds again on what is gone', async () => {
  const project = await gitProject();
  // The reaper fails each time, which must not stop a removal.
  const codexBrokerReaper = { reapForWorktree: vi.fn().mockRejectedValue(new Error('no ps')) };
  const diskUsageInvalidator = { invalidate: vi.fn() };
  const manager = new WorktreeManager({ codexBrokerReaper, diskUsageInvalidator, logger });
  const { worktreePath } = await manager.createWorktree(project.path, 'fix');
  project.write('draft.txt', 'unfinished', worktreePath);
  // Creating a worktree invalidates the disk usage as well. Clearing the calls leaves only those
  // of the removals to count.
  diskUsageInvalidator.invalidate.mockClear();

  await manager.removeWorktree(project.path, 'fix');
  // The worktree is already gone here. The call still resolves and still runs the reaper and the
  // invalidation, so both stubs are expected to have two calls.
  await manager.removeWorktreeByPath(project.path, worktreePath);
  expect(existsSync(worktreePath)).toBe(false);
  expect(await project.branches()).toContain('fix');
  expect(codexBrokerReaper.reapForWorktree.mock.calls).toEqual([[worktreePath], [worktreePath]]);
  expect(diskUsageInvalidator.invalidate.mock.calls).toEqual([[worktreePath], [worktreePath]]);

  await expect(manager.removeWorktreeByPath(project.path, project.path)).rejects.toThrow(
    /^Failed to remove worktree: .*is a main working tree/,
  );
  // Still two calls: the main working tree is refused before the reaper is let loose on the
  // processes in it.
  expect(codexBrokerReaper.reapForWorktree).toHaveBeenCalledTimes(2);
});

test('a removal takes nothing along that is another worktree or has no branch', async () => {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  // With the branch renamed, git has no branch fix that would rule out a branch fix/login. The
  // refusal can therefore only come from the folder, which would lie inside the worktree fix.
  await project.git(['branch', '--move', 'renamed'], worktreePath);
  await expect(worktrees.createWorktree(project.path, 'fix/login')).rejects.toThrow(
    'would lie in the worktree',
  );

  // Made directly with git, the nested worktree gets past the manager's check. Removing the outer
  // one would delete its files too, so it has to go first.
  const inner = join(worktreePath, 'login');
  await project.git(['worktree', 'add', '--quiet', inner]);
  await expect(worktrees.removeWorktree(project.path, 'fix')).rejects.toThrow('login lies in it');
  await worktrees.removeWorktreeByPath(project.path, inner);

  // A commit on a detached HEAD is on no branch and would be lost with the worktree. The removal
  // keeps it under a new branch that carries the first 12 characters of its hash.
  await project.git(['checkout', '--quiet', '--detach'], worktreePath);
  project.write('fix.txt', 'fixed', worktreePath);
  const commit = await project.commit('Fix', worktreePath);
  await worktrees.removeWorktree(project.path, 'fix');
  expect(existsSync(worktreePath)).toBe(false);
  expect(await project.branches()).toContain(`halvoran/kept/${commit.slice(0, 12)}`);
});

test('a branch with work of its own is deleted only by force', async () => {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  project.write('fix.txt', 'fixed', worktreePath);
  await project.commit('Fix', worktreePath);
  await worktrees.removeWorktree(project.path, 'fix');

  await expect(worktrees.deleteBranch(project.path, 'fix')).rejects.toThrow(
    /^Failed to delete branch fix: .*not fully merged/,
  );
  // The blanks around the name are trimmed before git sees it.
  await worktrees.deleteBranch(project.path, ' fix ', { force: true });
  expect(await project.branches()).toEqual(['main']);
  // Deleting a branch that is already gone, or a blank name, resolves without doing anything.
  await worktrees.deleteBranch(project.path, 'fix');
  await worktrees.deleteBranch(project.path, '  ');
});

test('lanes start from what their integration branch holds by then', async () => {
  const project = await gitProject();
  const runId = 'aabbccdd00112233aabbccdd00112233';
  const { sha } = await worktrees.createBranchRef(project.path, 'sprint/abc12345', 'main');
  project.write('later.txt', 'later');
  await project.commit('Main moves on');
  // The second call returns the old commit although main has moved on: an existing branch is not
  // brought up to date.
  expect(await worktrees.createBranchRef(project.path, 'sprint/abc12345', 'main')).toEqual({ sha });
  await expect(worktrees.createBranchRef(project.path, ' ', 'main')).rejects.toThrow('branchName is empty');

  // The path and the branch use the first eight characters of the run id, here "aabbccdd".
  const lane = await worktrees.createDeterministicWorktree(project.path, 'task', runId, 'sprint/abc12345');
  expect(lane).toMatchObject({
    worktreePath: join(project.path, '.halvoran/worktrees/task/aabbccdd'),
    branchName: 'halvoran/task/aabbccdd',
    baseCommit: sha,
  });
  // later.txt came to main after the integration branch was made. Its absence shows that the lane
  // did not start from main.
  expect(existsSync(join(lane.worktreePath, 'later.txt'))).toBe(false);
});

test('branches with a worktree are listed first, and a detached HEAD is none', async () => {
  const project = await gitProject();
  // "(draft)" is a valid branch name, but resembles the "(HEAD detached at …)" that git prints in
  // its branch list. It must not be filtered out with that.
  for (const branch of ['zoo', 'apple', '(draft)']) await project.git(['branch', branch]);
  await worktrees.createWorktree(project.path, 'tree', 'zoo');
  const listed = async () =>
    (await worktrees.listBranches(project.path)).map(({ name, isCurrent, hasWorktree }) =>
      [name, isCurrent && 'current', hasWorktree && 'worktree'].filter(Boolean).join(' '),
    );
  // The project's own checkout counts as a worktree, so main is in the first group. Within the
  // others the order is by name, with "(" before "a".
  expect(await listed()).toEqual(['main current worktree', 'zoo worktree', '(draft)', 'apple']);
  await project.git(['checkout', '--quiet', '--detach']);
  // Once HEAD is detached, main loses both marks and moves in among the branches without a
  // worktree; the checkout itself no longer appears in either list.
  expect(await listed()).toEqual(['zoo worktree', '(draft)', 'apple', 'main']);
  expect(await worktrees.listWorktrees(project.path)).toEqual([
    { path: join(project.path, 'worktrees/tree'), branch: 'zoo' },
  ]);
});

test('reads say why they cannot answer, or answer that there is nothing', async () => {
  const project = await gitProject();
  await project.git(['checkout', '--quiet', '--detach']);
  const folder = temporaryFolder();
  await expect(worktrees.getProjectMainBranch(project.path)).rejects.toThrow(
    `Cannot determine main branch: repository at ${project.path} is in detached HEAD state`,
  );
  await expect(worktrees.getProjectMainBranch(folder)).rejects.toThrow(
    'Failed to get main branch for project',
  );
  await expect(worktrees.getHeadCommit(folder)).rejects.toThrow('Failed to get HEAD commit for worktree at');
  await expect(worktrees.listWorktrees(folder)).rejects.toThrow('Failed to list worktrees: ');
  expect(await worktrees.listBranches(folder)).toEqual([]);
  // As a branch name this could be read by git as an option that writes a file. The answer is a
  // plain false.
  expect(await worktrees.hasChangesToRebase(project.path, '--output=x')).toBe(false);
  expect(await worktrees.getOriginBranch(project.path, 'main')).toBeNull();
});

test('a branch has landed when main holds commits that were made in its worktree', async () => {
  const project = await gitProject({ origin: true });
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  const state = () => worktrees.getBranchLandingState(worktreePath, 'main');
  // Main already contains everything on a fresh branch, so containment alone would call it landed.
  // It takes at least one commit of its own.
  expect(await state()).toEqual({ landed: false, ownCommits: 0 });

  for (const file of ['one.txt', 'two.txt']) {
    project.write(file, file, worktreePath);
    await project.commit(`Add ${file}`, worktreePath);
  }
  expect(await state()).toEqual({ landed: false, ownCommits: 2 });
  expect(await worktrees.hasChangesToRebase(worktreePath, 'main')).toBe(false);

  // --no-ff forces a merge commit. Main then holds one commit that the branch lacks, which is why
  // hasChangesToRebase turns true below.
  await project.git(['merge', '--quiet', '--no-ff', 'fix']);
  expect(await state()).toEqual({ landed: true, ownCommits: 2 });
  expect(await worktrees.hasChangesToRebase(worktreePath, 'main')).toBe(true);
  expect(await worktrees.getOriginBranch(worktreePath, 'main')).toBe('origin/main');
  expect(await worktrees.getLastCommits(worktreePath, 2)).toMatchObject([
    { message: 'Add two.txt', author: 'Ada', stats: { additions: 1, deletions: 0, filesChanged: 1 } },
    { message: 'Add one.txt' },
  ]);
});

// Each row gives the point of the interruption, the entries already deleted from the worktree, and
// the message for uncommitted work, if it was still to be saved.
test.each([
  ['before the work in it was on its branch', [] as string[], 'Left'],
  ['before git had deleted anything', [], undefined],
  ['in the middle of it', ['.git', 'README.md'], undefined],
])('a removal that was cut off %s is ended by the next start', async (_, deleted, leftWork) => {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  await worktrees.createWorktree(project.path, 'other');
  project.write('draft.txt', 'unfinished', worktreePath);
  // Only the mark is written and no removal runs, as if the process had ended right after it.
  markBegunRemoval({ worktreePath, leftWork });
  for (const name of deleted) rmSync(join(worktreePath, name));
  await worktrees.finishCutOffWork(project.path);
  expect(readdirSync(join(project.path, 'worktrees'))).toEqual(['other']);
  expect((await worktrees.listWorktrees(project.path)).map(({ branch }) => branch)).toEqual([
    'main',
    'other',
  ]);
  // With a message, draft.txt ends up on fix as a commit named "Left". Without one there is
  // nothing beyond main, and the draft is discarded with the folder.
  expect(await project.git(['log', '--format=%s', 'main..fix'])).toBe(leftWork ?? '');
});

test('what a copied repository says of a removal changes no other one', async () => {
  const [project, other] = [await gitProject(), await gitProject()];
  await worktrees.createWorktree(project.path, 'fix');
  // The mark holds a path and a message, separated by a NUL. This one lies in one repository and
  // names the folder of another; if it were followed, the draft there would be committed as
  // "Left".
  project.write('.git/worktrees/fix/halvoran-removal', `${other.path}\0Left`);
  other.write('draft.txt', 'unfinished');
  await worktrees.finishCutOffWork(project.path);
  expect(await other.git(['log', '--format=%s'])).toBe('First commit');
});

test('a worktree can go where nothing can be written, as on a full disk', async () => {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  mkdirSync(join(project.path, '.git/worktrees/fix/halvoran-removal')); // in the way of the mark
  // The mark cannot be written because a folder has its name. The removal has to go on without it,
  // or a full disk could not be relieved by removing worktrees.
  await worktrees.removeWorktree(project.path, 'fix');
  expect(existsSync(worktreePath)).toBe(false);
});

test('a removal that git has refused is not made up for at the next start', async () => {
  const project = await gitProject();
  const { worktreePath } = await worktrees.createWorktree(project.path, 'fix');
  // Git refuses to remove a locked worktree. The mark of the failed removal must not remain, or
  // the next start would delete the worktree as soon as it is unlocked.
  await project.git(['worktree', 'lock', worktreePath]);
  await expect(worktrees.removeWorktree(project.path, 'fix')).rejects.toThrow('locked');
  await project.git(['worktree', 'unlock', worktreePath]);
  await worktrees.finishCutOffWork(project.path);
  expect(existsSync(worktreePath)).toBe(true);
});

test('the worktree of a landing goes once its process is gone', async () => {
  const project = await gitProject();
  // spawnSync returns after the child has ended, so this is the id of a process that is gone. The
  // test's own id stands for a landing that is still running.
  const ended = spawnSync('true').pid;
  const [abandoned = '', inUse = ''] = [ended, process.pid].map((pid) =>
    join(temporaryFolder(), `halvoran-landing-${pid}-x1`),
  );
  for (const place of [abandoned, inUse]) await project.git(['worktree', 'add', '--detach', place]);
  // As a git leaves it that was killed while it made the worktree.
  await project.git(['worktree', 'lock', abandoned]);
  project.write(`.git/worktrees/${basename(abandoned)}/HEAD`, '0'.repeat(40));
  await worktrees.finishCutOffWork(project.path);
  // The registration and the folder are both checked: for the ended process both are gone, for the
  // running one both stay.
  expect(readdirSync(join(project.path, '.git/worktrees'))).toEqual([basename(inUse)]);
  expect([abandoned, inUse].map((place) => existsSync(place))).toEqual([false, true]);
});
