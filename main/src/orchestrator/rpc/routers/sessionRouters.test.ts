/*
 * Checks the routers around sessions by calling them in process, without a transport. They are
 * joined into one router whose caller gets a partial context, so a test supplies just the
 * dependency it is about. One test goes through all procedures with nothing supplied; the others
 * stub an operation or use a database, and look both at the answer and at what reached the stub.
 */
import { expect, test, vi } from 'vitest';
import { eventually, migratedDatabase } from '../../../../../test/builders';
import { createContext, type RpcContext } from '../context';
import { router } from '../procedures';
import { filesRouter } from './files';
import { gitPrerequisiteRouter } from './gitPrerequisite';
import { sessionGitRouter } from './sessionGit';
import { sessionsRouter } from './sessions';
import { workspaceFilesRouter } from './workspaceFiles';
import { worktreeMonitorRouter } from './worktreeMonitor';

const routers = {
  files: filesRouter,
  gitPrerequisite: gitPrerequisiteRouter,
  sessionGit: sessionGitRouter,
  sessions: sessionsRouter,
  workspaceFiles: workspaceFilesRouter,
  worktreeMonitor: worktreeMonitorRouter,
};
const everything = router(routers);
const page = (context: Partial<RpcContext> = {}) => everything.createCaller(createContext(context));
type Call = (input?: unknown) => Promise<unknown>;

/** Enough for every procedure; each takes what it knows. */
const input = {
  sessionId: 's1',
  projectId: 1,
  path: 'a',
  query: 'a',
  name: 'Ada',
  email: 'a@b',
  refresh: false,
  commitMessage: 'Fix',
  newName: 'New',
  mode: 'auto',
  disabledMcpServers: [],
  enabledPlugins: [],
  sessionOrders: [],
  panelId: 'p1',
  words: 'a',
};

/**
 * Reads one event at most. The body of an async generator does not start until it is asked for a
 * value, so an error thrown in there would not show without this.
 */
const drain = async (events: unknown) => {
  for await (const _event of events as AsyncIterable<unknown>) return;
};

// The procedure names come from the router definitions, so a new procedure is covered by itself as
// long as the shared input fits it.
test.each(Object.keys(routers) as (keyof typeof routers)[])(
  'everything of "%s" says what it misses',
  async (name) => {
    const procedures = page()[name] as unknown as Record<string, Call>;
    for (const procedure of Object.keys(routers[name]._def.procedures)) {
      // Were a name not found, the answer would be undefined, and `rejects` fails on what is no
      // promise, so a gap cannot pass unnoticed.
      const answer = procedures[procedure]?.(input);
      // The prefix `on` stands for a subscription here: its call may resolve to an iterable and
      // fail on the first read.
      await expect(procedure.startsWith('on') ? answer?.then(drain) : answer).rejects.toMatchObject({
        code: 'PRECONDITION_FAILED',
        message: expect.stringMatching(/ not wired into tRPC context$/),
      });
    }
  },
);

test('a failure of git reaches the page with all its details', async () => {
  const failure = {
    success: false as const,
    error: 'Nothing to land',
    alreadyUpToDate: true as const,
    gitError: {
      commands: ['git rebase'],
      output: 'o',
      workingDirectory: 'w',
      projectPath: 'p',
      originalError: 'e',
    },
  };
  // Resolves instead of rejecting, since a failed git operation is an ordinary answer to the page,
  // nested `gitError` included.
  const squashAndRebaseToMain = vi.fn().mockResolvedValue(failure);
  const { sessionGit } = page({ sessionGitOps: { squashAndRebaseToMain } as never });
  expect(await sessionGit.squashAndRebaseToMain({ sessionId: 's1', commitMessage: 'Fix' })).toEqual(failure);
  await expect(
    sessionGit.squashAndRebaseToMain({ sessionId: '', commitMessage: 'Fix' }),
  ).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  });
  // One call in total shows that the empty session id was refused before git was asked, and that
  // the two chained input schemas let the message through.
  expect(squashAndRebaseToMain).toHaveBeenCalledExactlyOnceWith({ sessionId: 's1', commitMessage: 'Fix' });
});

test('a worktree is watched as long as the page listens', async () => {
  // The stub puts the router's listener in here, so that the test can play the watcher.
  let tell = () => {};
  const unsubscribe = vi.fn();
  const subscribeWorktreeChanges = vi.fn(async (_request: unknown, listener: () => void) => {
    tell = listener;
    return { success: true as const, unsubscribe };
  });
  const { sessionGit } = page({ sessionGitOps: { subscribeWorktreeChanges } as never });
  const events = (await sessionGit.onWorktreeChanged({ sessionId: 's1' }))[Symbol.asyncIterator]();
  // Asked for before anything is told, because the watcher is subscribed only once the generator
  // starts to run.
  const first = events.next();
  // `next()` runs the generator up to its first `await` at once, so the stub has already replaced
  // `tell` when it is read as an argument here.
  await eventually(() => subscribeWorktreeChanges).toHaveBeenCalledWith({ sessionId: 's1' }, tell);
  tell();
  tell();
  // Two changes in a row give two events; the second waits until it is read.
  expect([await first, await events.next()]).toEqual([
    { done: false, value: { sessionId: 's1' } },
    { done: false, value: { sessionId: 's1' } },
  ]);
  expect(unsubscribe).not.toHaveBeenCalled();
  // Returning the iterator runs the router's `finally`, which is what releases the watcher.
  await events.return?.();
  expect(unsubscribe).toHaveBeenCalledOnce();
});

test('only worktrees of the project are measured', async () => {
  const requestFresh = vi.fn();
  const entry = {
    path: '/shop/worktrees/a',
    branch: 'a',
    tag: 'orphaned' as const,
    sessionId: null,
    runId: null,
  };
  const { worktreeMonitor } = page({
    worktreeMonitor: {
      // Project 2 has no worktrees, so the same path that is accepted for project 1 must be
      // NOT_FOUND there.
      loadRegistry: async (projectId) => (projectId === 1 ? [entry] : []),
      getDiskUsage: () => ({ status: 'queued' }),
      requestFresh,
    },
  });
  expect(await worktreeMonitor.list({ projectId: 1 })).toEqual([
    { ...entry, diskUsage: { status: 'queued' } },
  ]);
  await worktreeMonitor.requestFresh({ projectId: 1, path: entry.path });
  await expect(worktreeMonitor.requestFresh({ projectId: 2, path: entry.path })).rejects.toMatchObject({
    code: 'NOT_FOUND',
  });
  // The refused request of project 2 did not get as far as the monitor.
  expect(requestFresh).toHaveBeenCalledExactlyOnceWith(entry.path);
});

test('the file explorer says which session is missing', async () => {
  // With a database supplied, the refusal comes from looking up the session and not from the
  // context.
  const { files } = page({ db: migratedDatabase() });
  await expect(files.list({ sessionId: 'gone' })).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'Session gone not found',
  });
});
