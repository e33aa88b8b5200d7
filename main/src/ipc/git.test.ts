/*
 * Exercises the git operations of a session on real repositories: diffs, comparison bases,
 * commits, pushes and landing on the main branch. `sessionGit` builds a project with a session and
 * real status and event services, while the question whether an agent is working and the ending of
 * a live session are mocks. Tests change files and branches on both sides, call an operation, then
 * read the outcome back, often through git or the database, to see also what a refusal left
 * untouched.
 */
import { mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PanelEvent } from '../../../shared/types/panels';
import { insertRun } from '../../../test/builders';
import { workspace } from '../../../test/builders/workspace';
import { GitStatusManager } from '../services/gitStatusManager';
import { PanelEventBus } from '../services/panelEventBus';
import { createGitOps } from './git';

/**
 * `options` go to the workspace as well as to the operations. The bus listens as panel `chat` and
 * collects what is sent in `events`; the mock for turns says that nobody is working until a test
 * changes it.
 */
async function sessionGit(
  options: { origin?: boolean; mainBranchTimeoutMs?: number; endHostedRuns?: () => Promise<boolean> } = {},
) {
  const shop = await workspace(options);
  const { sessionManager, logger, databaseService, repository } = shop;
  const session = await shop.addSession('fix-login');
  const sessionId = session.id;
  const endLiveSession = vi.fn(async () => {});
  const hasTurnInFlightForSession = vi.fn((_: string) => false);
  const events: PanelEvent[] = [];
  const panelEventBus = new PanelEventBus(logger);
  panelEventBus.subscribePanel('chat', (event) => void events.push(event));
  const ops = createGitOps({
    ...shop,
    ...options,
    gitStatusManager: new GitStatusManager({ sessionManager, logger }),
    panelEventBus,
    endLiveSession,
    dispatchFacade: { hasTurnInFlightForSession },
    mainBranchTimeoutMs: options.mainBranchTimeoutMs ?? 30_000,
  });
  const inWorktree = session.worktreePath;
  const edit = (file: string, text: string) => repository.write(file, text, inWorktree);
  const commit = (message: string) => repository.commit(message, inWorktree);
  // Sets columns of the session row directly, past the session manager, to bring about states such
  // as a lost base commit. The text goes into the statement as it is, so strings need their own
  // quotes.
  const write = (columns: string) =>
    databaseService.getDb().prepare(`UPDATE sessions SET ${columns} WHERE id = ?`).run(sessionId);
  const diff = async (request: Omit<Parameters<typeof ops.getCombinedDiff>[0], 'sessionId'> = {}) => {
    const answer = await ops.getCombinedDiff({ sessionId, ...request });
    if (!answer.success || !answer.data) throw new Error(JSON.stringify(answer));
    return answer.data;
  };
  const helpers = {
    inWorktree,
    edit,
    commit,
    write,
    diff,
    events,
    endLiveSession,
    hasTurnInFlightForSession,
  };
  return { ...shop, ops, session, sessionId, ...helpers };
}

test('the diff shows the work of the session alone, wherever the main branch has gone', async () => {
  const { diff, edit, commit, write, repository, session } = await sessionGit();
  edit('one.txt', 'one\n');
  await commit('One');
  edit('two.txt', 'two\n');
  repository.write('elsewhere.txt', 'not ours\n');
  await repository.commit('Meanwhile');
  // The recorded base is right, then absent, then a hash that names no commit here. For the last
  // two the branch point has to be found another way, and the file committed on main meanwhile may
  // not slip in.
  for (const base of [session.baseCommit, null, '0'.repeat(40)]) {
    write(`base_commit = ${base && `'${base}'`}`);
    const { resolvedBase, changedFiles, worktree } = await diff();
    expect({ resolvedBase, changedFiles }).toEqual({
      resolvedBase: session.baseCommit,
      changedFiles: ['one.txt', 'two.txt'],
    });
    expect(worktree?.groups.map(({ files }) => files)).toEqual([[], [], ['two.txt'], ['one.txt']]);
    expect(worktree?.entries).toMatchObject([{ path: 'two.txt', untracked: true }]);
  }
  expect((await diff({ comparisonRef: 'HEAD' })).changedFiles).toEqual(['two.txt']);
  // A reference that begins with a dash would reach git as an option, so it is passed over and the
  // usual base applies.
  expect((await diff({ comparisonRef: '--output=x' })).resolvedBase).toBe(session.baseCommit);
});

test('commits of the session are chosen by their number, the newest first', async () => {
  const { diff, edit, commit, ops, sessionId } = await sessionGit();
  for (const line of ['first', 'second', 'third']) {
    edit('notes.txt', `${line}\n`);
    await commit(line);
  }
  // Number 1 is the newest commit, `third`, so its diff replaces `second`. Numbers 2 and 3 are
  // `second` and `first`, shown together from the state before `first`, and `notes.txt` is listed
  // once.
  expect((await diff({ executionIds: [1] })).diff).toContain('-second\n+third\n');
  const { diff: text, changedFiles, resolvedBase, worktree } = await diff({ executionIds: [2, 3] });
  expect(text).toContain('+second\n');
  expect({ changedFiles, worktree }).toEqual({ changedFiles: ['notes.txt'], worktree: undefined });
  expect(resolvedBase).toMatch(/^[0-9a-f]{40}$/);
  // The session has three commits, so number 4 is refused rather than ignored.
  expect(await ops.getCombinedDiff({ sessionId, executionIds: [4] })).toMatchObject({ success: false });
});

test('each part of the changes is shown for itself', async () => {
  const { diff, edit, commit, repository, inWorktree } = await sessionGit();
  // `README.md` ends up in three versions: `committed` in HEAD, `staged` in the index and
  // `unstaged` on disk. Each scope compares two neighbours, so each shows one added line.
  edit('README.md', 'committed\n');
  await commit('Committed');
  edit('README.md', 'staged\n');
  await repository.git(['add', '--all'], inWorktree);
  edit('README.md', 'unstaged\n');
  edit('new.txt', 'new\n');
  symlinkSync('/etc/hostname', join(inWorktree, 'link'));
  const added = async (scope: 'committed' | 'staged' | 'unstaged' | 'untracked') => {
    const { diff: text, stats } = await diff({ scope });
    // The pattern skips the `+++` header and, as it wants a character after the plus, an added
    // empty row.
    return { lines: text.match(/^\+(?!\+\+).+$/gm), additions: stats.additions };
  };
  expect(await added('committed')).toEqual({ lines: ['+committed'], additions: 1 });
  expect(await added('staged')).toEqual({ lines: ['+staged'], additions: 1 });
  expect(await added('unstaged')).toEqual({ lines: ['+unstaged'], additions: 1 });
  expect(await added('untracked')).toEqual({ lines: ['+new'], additions: 2 }); // and an empty last row
});

test('the list of changes comes without their text, and the text file by file', async () => {
  const { diff, edit, commit, repository, inWorktree } = await sessionGit();
  edit('old.txt', 'a\nb\nc\nd\n');
  await commit('Old');
  await repository.git(['mv', 'old.txt', 'new.txt'], inWorktree);
  // Three of four lines stay the same, which lets git recognise the renamed file.
  edit('new.txt', 'a\nb\nC\nd\n');
  // To git this name is also a pattern that matches `new.txt`; asking for it must give the file
  // with the star alone.
  edit('*.txt', 'star\n');
  await repository.git(['add', '--all'], inWorktree);
  edit('one.txt', 'one\n');

  const { diff: text, worktree } = await diff({ withoutText: true });
  expect(text).toBe('');
  expect(worktree?.groups.map(({ files }) => files)).toEqual([
    [],
    ['*.txt', 'new.txt'],
    ['one.txt'],
    ['old.txt'],
  ]);
  const linesOf = async (scope: 'staged' | 'untracked', path: string) =>
    (await diff({ scope, paths: [path] })).diff.match(/^[+-](?![+-]).+$/gm);
  // Limited to `new.txt`, git would not see `old.txt` and would show four added lines, so the old
  // name has to be taken along.
  expect(await linesOf('staged', 'new.txt')).toEqual(['-c', '+C']); // and not as a new file
  expect(await linesOf('staged', '*.txt')).toEqual(['+star']);
  expect(await linesOf('untracked', 'one.txt')).toEqual(['+one']);
});

test('a repository without a commit has a diff too', async () => {
  const { ops, addSession, repository } = await sessionGit();
  // The new branch has no commit yet, and the next command empties the index and the folder. The
  // session works in place, so its HEAD names no commit either.
  await repository.git(['checkout', '--quiet', '--orphan', 'fresh']);
  await repository.git(['rm', '--quiet', '-rf', '.']);
  const { id: sessionId } = await addSession('early', { inPlace: true });
  repository.write('first.txt', 'first\n');
  expect(await ops.getCombinedDiff({ sessionId })).toMatchObject({
    success: true,
    data: { resolvedBase: null, worktree: { committedUnavailable: true } },
  });
});

test('a session is compared with the main branch of its remote, here and there', async () => {
  const { ops, sessionId, session, repository, inWorktree, write } = await sessionGit({ origin: true });
  await repository.git(['push', '--quiet', 'origin', 'main:trunk']);
  await repository.git(['remote', 'set-head', 'origin', 'trunk']);
  // The local `trunk` stays at the first commit, while the next push takes `origin/trunk` one
  // further. The session is therefore 0 behind the one and 1 behind the other.
  await repository.git(['branch', 'trunk']);
  repository.write('README.md', 'Newer\n');
  await repository.commit('Newer');
  await repository.git(['push', '--quiet', 'origin', 'main:trunk']);
  const ref = session.baseCommit;
  expect(await ops.getComparisonBases({ sessionId })).toMatchObject({
    data: {
      defaultBranch: 'trunk',
      localDefault: { ref: 'trunk', behind: 0 },
      originDefault: { ref: 'origin/trunk', behind: 1, fetchedAt: null },
      branchPoint: { ref, shortSha: ref?.slice(0, 7) },
    },
  });
  // Git records a fetch for the worktree in which it ran, so one made here has to count too. The
  // pushes before it left `fetchedAt` at null.
  await repository.git(['fetch', '--quiet'], inWorktree);
  expect(await ops.getComparisonBases({ sessionId })).toMatchObject({
    data: { originDefault: { fetchedAt: expect.stringMatching(/Z$/) } },
  });
  // A branch without commits and a session without a base leave nothing to compare with; the name
  // of the default branch is still told.
  await repository.git(['checkout', '--quiet', '--orphan', 'alone'], inWorktree);
  write('base_commit = NULL');
  expect(await ops.getComparisonBases({ sessionId })).toMatchObject({
    data: { defaultBranch: 'trunk', localDefault: null, originDefault: null, branchPoint: null },
  });
});

test('a plain folder that a worktree has left behind is not taken for the project', async () => {
  const { ops, sessionId, inWorktree, repository, edit, write } = await sessionGit({ origin: true });
  expect(await ops.getCurrentBranch({ sessionId })).toMatchObject({ data: { branch: 'fix-login' } });
  await repository.git(['worktree', 'remove', inWorktree]);
  // Git started in a plain folder looks for a repository in the folders above and may answer for
  // the project. An operation that went by this could commit the user's own edit.
  mkdirSync(inWorktree);
  edit('leftover.txt', 'x');
  repository.write('README.md', "The user's own edit");

  expect(await ops.getCurrentBranch({ sessionId })).toMatchObject({ data: { branch: null } });
  const refusal = { success: false, error: 'Session or worktree path not found' };
  const commitMessage = 'x';
  for (const answer of [
    ops.commit({ sessionId, commitMessage }),
    ops.push({ sessionId }),
    ops.squashAndRebaseToMain({ sessionId, commitMessage }),
    ops.markComplete({ sessionId }),
    ops.commit({ sessionId: 'gone', commitMessage }),
    ops.subscribeWorktreeChanges({ sessionId: 'gone' }, () => {}),
  ]) {
    expect(await answer).toEqual(refusal);
  }
  expect(await repository.git(['status', '--porcelain'])).toBe(' M README.md');
  expect(await repository.git(['log', '--format=%s'])).toBe('First commit');

  // An in-place session does belong to the project's checkout, so there the same branch lookup
  // answers `main`.
  write(`in_place = 1, worktree_path = '${repository.path}'`);
  expect(await ops.getCurrentBranch({ sessionId })).toMatchObject({ data: { branch: 'main' } });
  write('archived = 1');
  expect(await ops.getCurrentBranch({ sessionId })).toMatchObject({ data: { branch: null } });
});

test('a commit takes everything along, but no conflict', async () => {
  const { ops, sessionId, edit, repository, inWorktree } = await sessionGit();
  // With this setting git would strip lines that begin with `#` from a message, and `# Why` would
  // be lost.
  await repository.git(['config', 'commit.cleanup', 'strip']);
  const commit = (commitMessage = 'Mine') => ops.commit({ sessionId, commitMessage });
  edit('README.md', 'Mine\n');
  edit('new.txt', 'new\n');
  expect(await commit(' ')).toEqual({ success: false, error: 'The commit needs a message' });
  expect(await commit('Mine\n\n# Why\nTea')).toEqual({ success: true });
  expect(await repository.git(['log', '-1', '--format=%B'], inWorktree)).toBe('Mine\n\n# Why\nTea\n');
  expect(await ops.getBranchCommitSubjects({ sessionId })).toEqual({
    success: true,
    data: { subjects: ['Mine'] },
  });
  expect(await commit()).toEqual({ success: false, error: expect.stringContaining('nothing to commit') });

  repository.write('README.md', 'Theirs\n');
  await repository.commit('Theirs');
  // The merge stops on `README.md`, which both sides changed. Staging everything would mark that
  // conflict as resolved, so the refusal has to leave the index alone and the status must read the
  // same before and after.
  await expect(repository.git(['merge', 'main'], inWorktree)).rejects.toThrow('merge');
  const before = await repository.git(['status', '--porcelain'], inWorktree);
  expect(await commit()).toEqual({ success: false, error: 'Resolve the conflicts first: README.md' });
  expect(await repository.git(['status', '--porcelain'], inWorktree)).toBe(before);
});

test('a push tells what git said', async () => {
  const { ops, sessionId, edit, commit, repository, inWorktree } = await sessionGit({ origin: true });
  edit('a.txt', 'a');
  await commit('A');
  expect(await ops.push({ sessionId })).toEqual({
    success: true,
    data: { output: expect.stringContaining('fix-login') },
  });
  // Amending replaces the commit that was already pushed, so the branch no longer continues the
  // remote one and git rejects the push.
  await repository.git(['commit', '--quiet', '--amend', '-m', 'B'], inWorktree);
  expect(await ops.push({ sessionId })).toMatchObject({
    success: false,
    gitError: { output: expect.stringContaining('[rejected]'), workingDirectory: inWorktree },
  });
  expect(await ops.getRemoteUrl({ sessionId })).toMatchObject({ data: { branchName: 'fix-login' } });
});

test('nothing lands while an agent of the session is at work', async () => {
  const { ops, sessionId, edit, commit, repository, hasTurnInFlightForSession } = await sessionGit();
  edit('half.txt', 'half');
  await commit('Half');
  hasTurnInFlightForSession.mockImplementation((id) => id === sessionId);
  const refusal = { success: false, reason: 'agent_at_work' };
  expect(await ops.squashAndRebaseToMain({ sessionId, commitMessage: 'Half' })).toMatchObject(refusal);
  expect(await ops.rebaseToMain({ sessionId })).toMatchObject(refusal);
  expect(await ops.markComplete({ sessionId })).toMatchObject(refusal);
  expect(await repository.git(['log', '--format=%s', 'main'])).toBe('First commit');
});

// The number says how many checks find nobody at work before one finds an agent. With 1 the second
// check refuses, with 2 the third, so the agent turns up at different steps of a landing.
test.each([1, 2])(
  'an agent that begins while git works keeps both branches, check %i',
  async (quietChecks) => {
    const git = await sessionGit();
    const { ops, sessionId, edit, commit, repository, inWorktree, hasTurnInFlightForSession } = git;
    edit('half.txt', 'half');
    await commit('Half');
    // Main moves on as well, so that the landing calls for a rebase, of which nothing may remain
    // after the refusal.
    repository.write('other.txt', 'other');
    await repository.commit('Meanwhile');
    const heads = async () => [
      await repository.git(['rev-parse', 'main']),
      await repository.git(['rev-parse', 'HEAD'], inWorktree),
    ];
    const before = await heads();
    const refusal = {
      success: false,
      reason: 'agent_at_work',
      error: expect.stringContaining('still at work'),
    };
    for (const land of [
      () => ops.squashAndRebaseToMain({ sessionId, commitMessage: 'Half' }),
      () => ops.rebaseToMain({ sessionId }),
    ]) {
      // Each way of landing gets its own count, otherwise the second would find the agent at its
      // first check.
      let checks = 0;
      hasTurnInFlightForSession.mockImplementation(() => ++checks > quietChecks);
      expect(await land()).toEqual(refusal);
      expect(await heads()).toEqual(before);
    }
  },
);

test('what begins while the main branch moves is not part of the landing', async () => {
  let late = '';
  const git = await sessionGit({
    async endHostedRuns() {
      // `db` and `sessionId` are declared further down. This works because the function runs
      // during the landing, when both have their values.
      late = insertRun(db, { session_id: sessionId, status: 'starting' });
      return true;
    },
  });
  const { ops, sessionId, edit, commit, databaseService, write, endLiveSession } = git;
  const db = databaseService.getDb();
  edit('half.txt', 'half');
  await commit('Half');
  write("chat_run_id = 'chat'");
  const rested = insertRun(db, { session_id: sessionId, status: 'awaiting_review' });
  // From here on, a run started during the landing makes the session busy. The landing still
  // succeeds, the run that was resting is marked `merged`, the late one keeps no outcome and the
  // live session is not ended.
  git.hasTurnInFlightForSession.mockImplementation(() => late !== '');
  expect(await ops.rebaseToMain({ sessionId })).toEqual({ success: true });
  const outcome = (id: string) =>
    db.prepare('SELECT outcome FROM workflow_runs WHERE id = ?').pluck().get(id);
  expect([outcome(rested), outcome(late)]).toEqual(['merged', null]);
  expect(endLiveSession).not.toHaveBeenCalled();
});

test('landed work is one commit on main, and everybody hears of it', async () => {
  const git = await sessionGit();
  const { ops, sessionId, edit, commit, repository, databaseService, endLiveSession, events, write } = git;
  const db = databaseService.getDb();
  // The run already has an outcome, to show that landing replaces `canceled` by `merged`.
  const runId = insertRun(db, { session_id: sessionId, status: 'awaiting_review', outcome: 'canceled' });
  write("chat_run_id = 'gate'");
  for (const file of ['a.txt', 'b.txt']) {
    edit(file, file);
    await commit(file);
  }
  repository.write('c.txt', 'c');
  await repository.commit('Meanwhile');
  expect(await ops.getDeliveryState({ sessionId })).toEqual({
    success: true,
    data: { landed: false, ownCommits: 2, hasUnstampedWork: false, isSettled: false },
  });
  const land = () =>
    ops.squashAndRebaseToMain({ sessionId, commitMessage: 'Fix the login\n\n# It was open' });
  expect(await land()).toEqual({ success: true });

  const head = await repository.git(['rev-parse', 'HEAD']);
  // `%x00` puts a NUL after each message, so messages with blank lines stay apart. The two commits
  // of the session have become one on top of `Meanwhile`, with the `#` line kept.
  expect(await repository.git(['log', '--format=%B%x00'])).toBe(
    'Fix the login\n\n# It was open\n\0\nMeanwhile\n\0\nFirst commit\n\0',
  );
  expect(readFileSync(join(repository.path, 'b.txt'), 'utf8')).toBe('b.txt');
  expect(db.prepare('SELECT outcome, merge_sha FROM workflow_runs WHERE id = ?').get(runId)).toEqual({
    outcome: 'merged',
    merge_sha: head,
  });
  expect(endLiveSession).toHaveBeenCalledExactlyOnceWith('gate');
  expect(events).toMatchObject([
    { source: { panelType: 'git', sessionId }, data: { triggeringSessionName: 'fix-login' } },
  ]);
  expect(await ops.getDeliveryState({ sessionId })).toMatchObject({
    data: { landed: true, isSettled: true },
  });
  // Nothing is left to land, so the second attempt is refused and does not end the live session
  // again.
  expect(await land()).toMatchObject({ success: false, alreadyUpToDate: true, gitError: expect.anything() });
  expect(endLiveSession).toHaveBeenCalledOnce();
});

test('work that contradicts the main branch does not land, and leaves everything as it was', async () => {
  const { ops, sessionId, edit, commit, repository, inWorktree, endLiveSession, write } = await sessionGit();
  write("chat_run_id = 'gate'");
  edit('README.md', 'Mine\n');
  const mine = await commit('Mine');
  repository.write('README.md', 'Theirs\n');
  const theirs = await repository.commit('Theirs');
  expect(await ops.rebaseToMain({ sessionId })).toEqual({
    success: false,
    error: 'Failed to merge worktree to main',
    reason: 'conflict',
    needsRebase: true,
    gitError: {
      commands: [expect.stringContaining('rebase')],
      output: expect.stringContaining('README.md'),
      originalError: expect.stringContaining('Conflicts must be resolved first'),
      conflictedFiles: ['README.md'],
      workingDirectory: inWorktree,
      projectPath: repository.path,
    },
  });
  // `rev-parse` prints both tips, main first. Main still ends with their commit and the session
  // branch with its own, so the attempt moved neither.
  expect(await repository.git(['rev-parse', 'main', 'fix-login'])).toBe(`${theirs}\n${mine}`);
  expect(endLiveSession).not.toHaveBeenCalled();
});

test('nothing lands on another branch than the one that the person was shown', async () => {
  const { ops, sessionId, edit, commit, repository } = await sessionGit();
  edit('README.md', 'Mine\n');
  await commit('Mine');
  // The project now has `hotfix` checked out, whereas the request names `main`. Neither branch may
  // receive the commit.
  await repository.git(['checkout', '--quiet', '-b', 'hotfix']);
  expect(await ops.rebaseToMain({ sessionId, target: 'main' })).toMatchObject({ reason: 'other_branch' });
  expect(await repository.git(['log', '--format=%s', 'main', 'hotfix'])).toBe('First commit');
});

test('a git that does not answer holds up no landing for good', async () => {
  const { ops, sessionId, worktreeManager } = await sessionGit({ mainBranchTimeoutMs: 10 });
  // This promise never settles, so the limit of 10 ms has to end the wait. That the check for
  // changes was not called shows that the landing stopped there.
  vi.spyOn(worktreeManager, 'getProjectMainBranch').mockReturnValue(new Promise(() => {}));
  const check = vi.spyOn(worktreeManager, 'hasChangesToRebase');
  expect(await ops.squashAndRebaseToMain({ sessionId, commitMessage: 'x' })).toEqual({
    success: false,
    error: expect.stringContaining('timeout'),
  });
  expect(check).not.toHaveBeenCalled();
});
