/*
 * Runs the task queue against a git project made for each test and checks the branches, worktrees
 * and sessions that result. Asking for a session resolves once its job is queued, so the tests
 * wait until listeners have collected enough entries in `created` or `failed`. One test replaces
 * createSession to count parallel jobs, and another drives SimpleQueue alone. The last two tables
 * check how prompts and free text become names.
 */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { Session } from '../../../shared/types/session';
import { eventually, gitProject } from '../../../test/builders';
import { panelRegistry } from '../../../test/builders/panelRegistry';
import { SessionManager } from './sessionManager';
import { toBranchName } from './sessions/sessionNames';
import { SimpleQueue } from './simpleTaskQueue';
import {
  generateSessionNameFromPrompt,
  generateWorktreeNameFromPrompt,
  type SessionJobData,
  TaskQueue,
} from './taskQueue';
import { WorktreeManager } from './worktreeManager';

/**
 * The platform is passed in because it decides how many jobs run at once, whatever machine the
 * tests run on. The default lets jobs overlap, which the tests with simultaneous requests need.
 */
async function projectWithQueue(platform: NodeJS.Platform = 'darwin') {
  const git = await gitProject();
  const { db, logger, panelManager } = panelRegistry();
  const project = db.createProject('Sample', git.path);
  const sessionManager = new SessionManager(db, { panelManager, logger });
  const worktreeManager = new WorktreeManager({ logger });
  const queue = new TaskQueue({ sessionManager, worktreeManager, panelManager, logger, platform });

  const created: Session[] = [];
  // Job ids arrive here as strings, though the queued job carries a number.
  const failed: [jobId: string, message: string][] = [];
  sessionManager.on('session-created', (session) => created.push(session));
  const stopHearing = queue.onSessionJobFailed((jobId, error) => failed.push([jobId, error.message]));
  const ask = (data: Partial<SessionJobData> = {}) =>
    queue.createSession({ prompt: '', worktreeTemplate: 'login', projectId: project.id, ...data });
  return { git, db, panelManager, sessionManager, queue, created, failed, stopHearing, ask, project };
}

test('two sessions asked for at the same moment get a worktree, a branch and a row each', async () => {
  const { git, panelManager, created, failed, ask } = await projectWithQueue();
  // Takes the plain name without having a worktree, so the two sessions must start counting at 2.
  await git.git(['branch', 'login']); // somebody's older work
  await Promise.all([ask(), ask()]);
  // Counts failures too, so that a failed job ends the wait and shows its message in the next
  // check instead of a timeout.
  await eventually(() => created.length + failed.length).toBe(2);

  expect(failed).toEqual([]);
  // Sorted because the two jobs overlap and may finish in either order.
  expect(created.map(({ name }) => name).sort()).toEqual(['login-2', 'login-3']);
  expect(await git.branches()).toEqual(['login', 'login-2', 'login-3', 'main']);
  for (const { id, name, worktreePath, baseBranch, baseCommit } of created) {
    expect(worktreePath).toBe(join(git.path, 'worktrees', name));
    expect([baseBranch, baseCommit]).toEqual(['main', await git.git(['rev-parse', 'HEAD'], worktreePath)]);
    expect(panelManager.getPanelsForSession(id).map(({ type }) => type)).toEqual(['diff']);
  }
  // The worktrees lie inside the project's folder, where git would list them as untracked if
  // nothing excluded them.
  expect(await git.git(['status', '--porcelain'])).toBe('');
});

// Git treats branch names like paths: "feature/x" leaves no room for "feature", and "docs" none
// for "docs/intro". The number goes to the part that clashes, giving "docs-2/intro", and the
// second request for the same name moves on to "docs-3/intro".
test('a name that git has no room for gets a number', async () => {
  const { git, created, failed, ask } = await projectWithQueue();
  await git.git(['branch', 'feature/x']);
  await git.git(['branch', 'docs']);
  for (const worktreeTemplate of ['feature', 'docs/intro', 'docs/intro']) await ask({ worktreeTemplate });
  await eventually(() => created.length + failed.length).toBe(3);
  expect(failed).toEqual([]);
  expect(created.map(({ name }) => name).sort()).toEqual(['docs-2/intro', 'docs-3/intro', 'feature-2']);
});

test('a batch takes its names from the prompt and opens the chats that were asked for', async () => {
  // On linux one job runs at a time, so `created` keeps the order of the batch and needs no
  // sorting.
  const { db, sessionManager, panelManager, queue, created, project } = await projectWithQueue('linux');
  const jobs = await queue.createMultipleSessions({
    count: 2,
    prompt: 'Fix user authentication bug',
    worktreeTemplate: '  ',
    projectId: project.id,
    claudeConfig: { model: 'sonnet' },
  });
  // A blank template counts as none. Both jobs still carry the same name here; the number is found
  // only when a job runs.
  expect(jobs.map(({ data }) => [data.index, data.worktreeTemplate])).toEqual([
    [0, 'fix-user-authentication'],
    [1, 'fix-user-authentication'],
  ]);
  await eventually(() => created.length).toBe(2);
  expect(created.map(({ name, worktreeName }) => [name, worktreeName])).toEqual([
    ['Fix User Authentication', 'fix-user-authentication'],
    ['Fix User Authentication 2', 'fix-user-authentication-2'],
  ]);
  const [first] = created;
  expect(sessionManager.getPromptMarkers(first!.id)).toMatchObject([
    { prompt_text: 'Fix user authentication bug' },
  ]);
  const chat = panelManager.getPanelsForSession(first!.id).find(({ type }) => type === 'claude');
  expect(db.getPanelSettings(chat!.id)).toMatchObject({ model: 'sonnet' });
});

test('a session in the project itself leaves its files and branches alone', async () => {
  const { git, created, ask } = await projectWithQueue();
  await ask({ inPlace: true });
  await eventually(() => created.length).toBe(1);
  // The session still takes its name from the template, although no branch of that name is made.
  expect(created[0]).toMatchObject({
    inPlace: true,
    isMainRepo: false,
    worktreePath: git.path,
    name: 'login',
  });
  expect(await git.branches()).toEqual(['main']);
});

test('a project without a commit gets an empty one, and what is staged stays staged', async () => {
  const { git, created, failed, ask } = await projectWithQueue();
  // Deletes the branch that HEAD points to. The repository then has no commit, while README.md
  // stays in the index.
  await git.git(['update-ref', '-d', 'HEAD']);
  await Promise.all([ask(), ask()]);
  await eventually(() => created.length + failed.length).toBe(2);
  expect(failed).toEqual([]);
  // A single line means that two simultaneous jobs made one first commit between them. The "A"
  // below shows that the staged file was not swept into it.
  expect(await git.git(['log', '--format=%s'])).toBe('Initial commit');
  expect(await git.git(['status', '--porcelain'])).toBe('A  README.md');
});

test('a project whose repository is gone says so, and where', async () => {
  const { git, failed, ask } = await projectWithQueue();
  rmSync(join(git.path, '.git'), { recursive: true });
  await ask();
  await eventually(() => failed[0]?.[1]).toContain(`No git repository is left at ${git.path}`);
});

test('a session that cannot be stored leaves nothing behind, and whoever waits learns why', async () => {
  const { git, created, failed, stopHearing, ask } = await projectWithQueue();
  // The cast gets a runtime past the compiler that the database refuses, so the job fails on
  // storing the session. Its branch and folder must then be gone.
  const { id } = await ask({ agentRuntime: 'typewriter' as never });
  await eventually(() => failed).toEqual([[String(id), expect.stringContaining('CHECK constraint failed')]]);
  expect(await git.branches()).toEqual(['main']);
  expect(existsSync(join(git.path, 'worktrees', 'login'))).toBe(false);

  stopHearing();
  await ask({ baseBranch: 'no-such-branch' });
  // The failure before it is no longer heard, so this good job gives the test something to wait
  // for.
  await ask();
  await eventually(() => created.length).toBe(1);
  expect(failed).toHaveLength(1);
});

test.each([
  ['linux', 1],
  ['darwin', 3],
] as const)('on %s %i of three jobs run at the same time', async (platform, expected) => {
  const { queue, sessionManager, ask } = await projectWithQueue(platform);
  let running = 0;
  let most = 0;
  let release = () => {};
  // Holds every job until the expected number has arrived. With fewer at once it would never open
  // and the test would time out; one too many would arrive during the pause and raise `most`.
  const allThere = new Promise<void>((resolve) => (release = resolve));
  sessionManager.createSession = async () => {
    most = Math.max(most, ++running);
    if (running === expected) release();
    await allThere;
    await pause(50); // one more would come now
    running -= 1;
    // Ends the job without a session. The failure listener counts these, so the test knows when
    // all three are through.
    throw new Error('enough');
  };
  let ended = 0;
  queue.onSessionJobFailed(() => void ended++);
  await Promise.all([ask({ inPlace: true }), ask({ inPlace: true }), ask({ inPlace: true })]);
  await eventually(() => ended).toBe(3);
  expect(most).toBe(expected);
});

test('a closed queue finishes what has begun and takes nothing more', async () => {
  const queue = new SimpleQueue<string>('test', 1);
  const done: string[] = [];
  queue.process(async ({ data }) => void done.push(data));
  // Both jobs are queued before the first starts, since starting waits for setImmediate. "active"
  // comes before the handler is called, so closing here drops "second" while "first" still runs to
  // its end.
  queue.on('active', () => void queue.close());
  await queue.add('first');
  await queue.add('second');
  await eventually(() => done).toEqual(['first']);
  await expect(queue.add('third')).rejects.toThrow('The queue "test" is closed');
  expect(done).toEqual(['first']);
});

// Words of one or two letters are skipped and the first three others are used, so "DB" and "now"
// fall out of the second row. With no word left the name is "New Task". The worktree name is cut
// at 30 characters, the session name is not.
test.each([
  ['Fix user authentication bug', 'Fix User Authentication', 'fix-user-authentication'],
  ['Refactor the DB layer now', 'Refactor The Layer', 'refactor-the-layer'],
  ['?! do it', 'New Task', 'new-task'],
  ['mend accessibility documentation', 'Mend Accessibility Documentation', 'mend-accessibility-documentati'],
])('"%s" names a session and its worktree', (prompt, session, worktree) => {
  expect(generateSessionNameFromPrompt(prompt)).toBe(session);
  expect(generateWorktreeNameFromPrompt(prompt)).toBe(worktree);
});

// Git would take a leading dash for an option, and it refuses ".." and an ending ".lock" in branch
// names. Slashes, capitals and letters like "ü" stay, and text with nothing usable becomes
// "session".
test.each([
  ['  Fix the login! ', 'Fix-the-login'],
  ['feature/über-login', 'feature/über-login'],
  ['--force', 'force'],
  ['../../etc/x..y.lock', 'etc/x.y'],
  ['?', 'session'],
])('"%s" becomes the branch "%s"', (text, branch) => {
  expect(toBranchName(text)).toBe(branch);
});
