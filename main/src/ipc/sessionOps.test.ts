/*
 * Runs the session operations against a workspace with a database and a git repository, while the
 * summary scheduler, the archive list and the background commands are small stubs. sessionCard
 * builds this anew for each test and hands back the settings and the task list that the stubs
 * read, so a test steers the operations by changing those objects. The checks look at the returned
 * envelope, the stored rows and the last session-updated event, because a change can reach one of
 * them and miss another.
 */
import { rmSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { ArchiveTask } from '../../../shared/types/archiveProgress';
import { workspace } from '../../../test/builders/workspace';
import { SessionValidator } from '../utils/sessionValidation';
import { createSessionOps } from './sessionOps';

/**
 * Each field has its own order of magnitude, so two swapped token kinds would show in the sums.
 */
const usage = { input: 1000, output: 100, cacheRead: 10, cacheCreation: 1 };

async function sessionCard(options?: Parameters<typeof workspace>[0]) {
  const shop = await workspace(options);
  const { databaseService, panelManager, sessionManager } = shop;
  const session = await shop.addSession('fix-login');
  // The stubs below read this object and archiveTasks at call time. Tests must change them in
  // place; a replaced object would go unnoticed.
  const settings = { isSummaryOn: true };
  const archiveTasks: ArchiveTask[] = [];
  const maybeSummarizeNow = vi.fn();
  const updated = vi.fn();
  sessionManager.on('session-updated', updated);
  const ops = createSessionOps({
    ...shop,
    sessionValidator: new SessionValidator({
      getSession: (id) => databaseService.getSession(id),
      getPanel: (id) => panelManager.getPanel(id),
    }),
    configManager: { isSessionSummaryEnabled: () => settings.isSummaryOn },
    archiveProgressManager: { getActiveTasks: () => archiveTasks },
    dispatchFacade: { listBackgroundCommands: () => [] },
    sessionSummaryScheduler: { maybeSummarizeNow },
    getBlockedRunIds: () => new Set(),
    getRunTokens: () => usage,
  });
  return { ...shop, ops, session, sessionId: session.id, settings, archiveTasks, maybeSummarizeNow, updated };
}

test('what the user sets on a session is stored and told to the page', async () => {
  const { ops, sessionId, databaseService, updated } = await sessionCard();
  // Looks at the latest event alone, and gives undefined as long as none has been sent.
  const told = () => updated.mock.lastCall?.[0];

  expect(await ops.rename({ sessionId, newName: 'Login' })).toMatchObject({ data: { name: 'Login' } });
  expect(told()).toMatchObject({ name: 'Login' });
  expect(await ops.toggleFavorite({ sessionId })).toEqual({ success: true, data: { isFavorite: true } });
  expect(await ops.toggleFavorite({ sessionId })).toEqual({ success: true, data: { isFavorite: false } });
  expect(await ops.updateAgentPermissionMode({ sessionId, mode: 'acceptEdits' })).toEqual({ success: true });
  expect(told()).toMatchObject({ agentPermissionMode: 'acceptEdits' });
  // An empty list is a valid choice and must be stored as one, not refused as missing.
  expect(await ops.updateSessionMcps({ sessionId, disabledMcpServers: [] })).toEqual({ success: true });
  await ops.updateSessionPlugins({ sessionId, enabledPlugins: ['review@tools'] });
  expect(told()).toMatchObject({ disabledMcpServers: [], enabledPlugins: ['review@tools'] });

  // Kept from before the two bad requests, and compared afterwards to show that a refusal writes
  // nothing.
  const stored = databaseService.getSession(sessionId);
  const mode = 'nonsense';
  expect(await ops.updateAgentPermissionMode({ sessionId, mode })).toEqual({
    success: false,
    error: 'Invalid agent permission mode: nonsense',
  });
  // The cast gets a bare string past the type checker, as a request at run time might carry one.
  // It is refused for not being an array.
  const enabledPlugins = 'review@tools' as never;
  expect(await ops.updateSessionPlugins({ sessionId, enabledPlugins })).toEqual({
    success: false,
    error: 'Invalid plugin selection',
  });
  expect(databaseService.getSession(sessionId)).toEqual(stored);
  expect(await ops.rename({ sessionId: 'gone', newName: 'x' })).toEqual({
    success: false,
    error: 'Session not found',
  });
});

test('a summary is written when somebody looks and there is something new', async () => {
  const { ops, sessionId, databaseService, settings, maybeSummarizeNow } = await sessionCard();
  const read = (catchUp?: boolean) => ops.getSummary({ sessionId, catchUp });
  // Three reads that must not start a summary, each lacking one condition: no message yet, then
  // catchUp switched off, then summaries disabled in the settings.
  await read();
  databaseService.addConversationMessage(sessionId, 'user', 'Fix the login');
  await read(false);
  settings.isSummaryOn = false;
  await read();
  expect(maybeSummarizeNow).not.toHaveBeenCalled();

  settings.isSummaryOn = true;
  // Its id becomes lastTurnId below. With the summary reaching up to this message, nothing newer
  // is left and the next read starts no second run.
  const [message] = databaseService.getConversationMessages(sessionId);
  expect(await read()).toMatchObject({ data: { enabled: true, summary: null, entries: [] } });
  expect(maybeSummarizeNow).toHaveBeenCalledExactlyOnceWith(sessionId, 'lazy-catchup');
  databaseService.persistSessionSummaryResult({
    sessionId,
    summary: 'Fixed',
    lastTurnId: message?.id ?? 0,
    costUsdDelta: 0,
    entries: ['Found it'],
  });
  expect(await read()).toMatchObject({ data: { summary: 'Fixed', entries: [{ entry: 'Found it' }] } });
  expect(maybeSummarizeNow).toHaveBeenCalledOnce();
  databaseService.getDb().exec("UPDATE sessions SET substrate = 'interactive'"); // whose words are not stored yet
  await read();
  expect(maybeSummarizeNow).toHaveBeenCalledTimes(2);

  databaseService.archiveSession(sessionId);
  expect(await read()).toEqual({ success: false, error: `Session ${sessionId} is archived` });
});

test('the card counts what changed since the session began, whatever became of that commit', async () => {
  const { ops, session, sessionId, databaseService, repository } = await sessionCard();
  const { worktreePath } = session;
  repository.write('committed.txt', 'one\ntwo\n', worktreePath);
  await repository.commit('Two lines', worktreePath);
  repository.write('new.txt', 'three\n', worktreePath);
  // A recorded turn whose numbers differ on purpose from what git finds. Seeing 7 lines or old.txt
  // in an answer means that the counts came from here.
  databaseService.createExecutionDiff({
    session_id: sessionId,
    execution_sequence: 1,
    stats_additions: 7,
    files_changed: ['old.txt'],
    stats_files_changed: 1,
  });
  const files = async () => {
    const answer = await ops.getStatistics({ sessionId });
    return answer.success && answer.data?.files;
  };
  // Two committed lines and one line in a file never committed make 3 added lines in 2 files. The
  // turn adds nothing to that except the executionCount of 1.
  const changed = {
    totalFilesChanged: 2,
    totalLinesAdded: 3,
    totalLinesDeleted: 0,
    filesModified: ['committed.txt', 'new.txt'],
    executionCount: 1,
  };
  expect(await files()).toEqual(changed);
  expect(await ops.getStatistics({ sessionId })).toMatchObject({ data: { session, tokens: usage } });

  const branchPoint = (commit: string | null) =>
    databaseService
      .getDb()
      .prepare('UPDATE sessions SET base_commit = ? WHERE id = ?')
      .run(commit, sessionId);
  branchPoint('0'.repeat(40));
  expect(await files()).toEqual(changed); // against the main branch

  // Without the directory git has nothing to compare, so the recorded turn has to supply the
  // numbers.
  rmSync(worktreePath, { recursive: true });
  expect(await files()).toMatchObject({ totalLinesAdded: 7, filesModified: ['old.txt'], executionCount: 1 });
  expect(await ops.getStatistics({ sessionId: 'gone' })).toEqual({
    success: false,
    error: 'Session not found',
  });
});

test("commits in the project's own checkout are compared with the remote", async () => {
  const { ops, repository, project, sessionManager } = await sessionCard({ origin: true });
  // This session works in the project's main checkout, so the new commit lands on the main branch
  // itself and a comparison with that branch would find nothing. Against the remote, the line
  // "More" counts as 1.
  const { id: sessionId } = await sessionManager.getOrCreateMainRepoSession(project.id);
  repository.write('README.md', '# Sample\nMore\n');
  await repository.commit('More');
  expect(await ops.getStatistics({ sessionId })).toMatchObject({ data: { files: { totalLinesAdded: 1 } } });
});

test('clean-ups that go on are told apart from those that have ended', async () => {
  const { ops, archiveTasks } = await sessionCard();
  expect(await ops.getArchiveProgress()).toMatchObject({
    data: { tasks: [], activeCount: 0, totalCount: 0 },
  });
  // The tasks are pushed after the operations were built, and all are counted although they share
  // an id: 3 in total, of which the running one is active.
  for (const status of ['completed', 'failed', 'running'] as const) {
    archiveTasks.push({ id: 1, sessionId: 's', sessionName: 'S', status });
  }
  expect(await ops.getArchiveProgress()).toMatchObject({ data: { activeCount: 1, totalCount: 3 } });
});
