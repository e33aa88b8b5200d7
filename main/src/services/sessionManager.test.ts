/*
 * Runs SessionManager on a real database and panel manager from the test builders and checks what
 * it stores, returns and tells its listeners. `chatSession` sets up a project, a session and a
 * Claude panel. A test then names the events it cares about with `listenTo`, acts, and compares
 * the `told` list. Rows are often written directly with `setColumns`, behind the manager's back,
 * to reach states and times that its methods would not give on demand.
 */
import { expect, test, vi } from 'vitest';
import { eventually, projectWithSession } from '../../../test/builders';
import { panelRegistry } from '../../../test/builders/panelRegistry';
import { type RecordedTurn, recordedTurn } from '../../../test/turns';
import { getSessionLogs } from './sessionLogs';
import { type PanelStoppers, type SessionEvents, SessionManager } from './sessionManager';

/**
 * Without stoppers the manager has nothing to call for the panels, which is enough unless a test
 * archives a session. The logger is the one that the manager writes to, so its lines can be
 * checked.
 */
async function chatSession(panelStoppers: PanelStoppers = {}) {
  const { db, logger, panelManager } = panelRegistry();
  const { project, session, addSession } = projectWithSession(db.getDb());
  const sessions = new SessionManager(db, { panelManager, panelStoppers, logger });
  const panel = await panelManager.createPanel({ sessionId: session.id, type: 'claude' });

  // One list for all events, so the order between different names can be checked as well.
  const told: [name: string, payload: unknown][] = [];
  // Events before this call are not recorded, which keeps the setup out of the expected list.
  const listenTo = (...names: (keyof SessionEvents)[]) => {
    for (const name of names) sessions.on(name, (payload: unknown) => void told.push([name, payload]));
  };
  /** SQLite counts whole seconds, so a test that needs an earlier one writes it. */
  const setColumns = (columns: string) =>
    db.getDb().prepare(`UPDATE sessions SET ${columns} WHERE id = ?`).run(session.id);
  return {
    db,
    project,
    session,
    addSession,
    logger,
    panelManager,
    sessions,
    panel,
    told,
    listenTo,
    setColumns,
  };
}

test('what a crash left busy comes to rest at the start', async () => {
  const { db, session, addSession, sessions, panel, told, listenTo, setColumns } = await chatSession();
  // `turns` stands for whatever else a panel remembers: it has to survive when the status is
  // corrected.
  db.updatePanel(panel.id, { state: { ...panel.state, customState: { panelStatus: 'running', turns: 3 } } });
  setColumns("status = 'running', updated_at = '2026-03-01 10:00:00'");
  // A session that ended by itself and was never looked at. It must keep its stored end and be
  // shown as unread.
  const finished = addSession();
  db.updateSession(finished.id, { status: 'completed' });
  listenTo('sessions-loaded');

  sessions.initializeFromDatabase();
  // The rest begins at the last change before the crash, not at the moment of the new start.
  expect(sessions.getDbSession(session.id)).toMatchObject({
    status: 'stopped',
    idle_since: '2026-03-01 10:00:00',
  });
  expect(db.getPanel(panel.id)?.state.customState).toEqual({ panelStatus: 'stopped', turns: 3 });
  const loaded = await sessions.getAllSessions();
  expect(loaded.map(({ status }) => status)).toEqual(['stopped', 'completed_unviewed']);
  // The event carries the same list that `getAllSessions` returns.
  expect(told).toEqual([['sessions-loaded', loaded]]);
});

test('a status is stored in one word and shown in another', async () => {
  const { session, sessions, told, listenTo } = await chatSession();
  listenTo('session-updated');
  // Passed as a word and stored as a time. SQLite writes `2026-03-01 10:00:00`; the pattern with
  // `T` and `Z` shows that listeners get the ISO form.
  const run_started_at = 'CURRENT_TIMESTAMP';
  sessions.updateSession(session.id, { status: 'waiting', statusMessage: 'Allow it?', run_started_at });

  expect(told).toEqual([
    [
      'session-updated',
      expect.objectContaining({ status: 'waiting', runStartedAt: expect.stringMatching(/T.*Z$/) }),
    ],
  ]);
  // `getDbSession` shows the row itself: `waiting` is kept as `running`, and only the shown
  // session knows the difference.
  expect(sessions.getDbSession(session.id)).toMatchObject({ status: 'running', status_message: 'Allow it?' });
  expect(getSessionLogs(session.id).map(({ message }) => message)).toEqual([
    'Session status changed to: waiting',
    'Status: Allow it?',
  ]);
});

test('a session that was read stays so when it gets a name or a run', async () => {
  const { db, session, sessions, setColumns } = await chatSession();
  // Reads the row anew, since `setColumns` and `db.updateSession` do not pass through the manager.
  const status = () => sessions.refreshSessionFromDatabase(session.id)?.status;
  setColumns(
    "status = 'stopped', updated_at = '2026-03-01 10:00:00', last_viewed_at = '2026-03-01 10:00:00'",
  );
  // Both times are equal, so the session counts as read. If the new name moved `updated_at`, it
  // would turn unread.
  db.updateSession(session.id, { name: 'Tea' });
  expect(status()).toBe('stopped');
  // The counterpart: looked at an hour before the last change, it is unread, and a new name does
  // not alter that either.
  setColumns("updated_at = '2026-03-01 10:00:00', last_viewed_at = '2026-03-01 09:00:00'");
  db.updateSession(session.id, { name: 'Green tea' });
  expect(status()).toBe('completed_unviewed');
});

test('a session that rests after it was last looked at is unread until it is looked at again', async () => {
  const { session, sessions, told, listenTo, setColumns } = await chatSession();
  setColumns("status = 'running', last_viewed_at = '2026-03-01 10:00:00'");
  listenTo('session-updated');

  sessions.stopSession(session.id);
  expect(told).toMatchObject([['session-updated', { status: 'completed_unviewed' }]]);
  // Unread is not a stored status. It follows from comparing the last change with the last look.
  expect(sessions.getDbSession(session.id)?.status).toBe('stopped');

  // Taken before the look, which must not count as a change: a later `updated_at` could make the
  // session unread again.
  const { updated_at } = sessions.getDbSession(session.id)!;
  await sessions.markSessionAsViewed(session.id);
  expect(told[1]).toMatchObject(['session-updated', { status: 'stopped' }]);
  expect(sessions.getDbSession(session.id)?.updated_at).toBe(updated_at);
});

test('a listener that fails does not make a stored change fail', async () => {
  const { session, sessions } = await chatSession();
  // Swallows one call, so that a report of the deliberate failure does not clutter the test
  // output.
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  sessions.on('session-updated', () => {
    throw new Error('page is gone');
  });
  sessions.updateSession(session.id, { status: 'running' });
  expect(sessions.getSession(session.id)?.status).toBe('running');
});

test('an unknown session is refused by name, and nobody hears of it', async () => {
  const { sessions, told, listenTo } = await chatSession();
  listenTo('session-updated', 'session-deleted');
  // `updateSession` throws at once, `archiveSession` rejects its promise, and a refresh just
  // returns undefined.
  expect(() => sessions.updateSession('ghost', { status: 'running' })).toThrow('Session ghost not found');
  await expect(sessions.archiveSession('ghost')).rejects.toThrow('Session ghost not found');
  expect(sessions.refreshSessionFromDatabase('ghost')).toBeUndefined();
  expect(told).toEqual([]);
});

test('a session needs a project and an id of its own', async () => {
  const { project, session, sessions } = await chatSession();
  const wanted = { name: 'Login', worktreePath: '/w', worktreeName: 'login', projectId: project.id };
  expect(() => sessions.createSessionWithId(session.id, wanted)).toThrow(
    `Session with ID ${session.id} already exists`,
  );
  await expect(sessions.createSession({ ...wanted, projectId: 99 })).rejects.toThrow(
    'Project with ID 99 not found',
  );
  const created = await sessions.createSession({ ...wanted, inPlace: true, baseCommit: 'c0ffee' });
  expect(created).toMatchObject({ status: 'initializing', prompt: '', inPlace: true, baseCommit: 'c0ffee' });
  // What creation returns and what a later lookup finds have to be equal in every field.
  expect(sessions.getSession(created.id)).toEqual(created);
});

test('a project has one session in its own checkout, however many ask for it', async () => {
  const { project, sessions, panelManager } = await chatSession();
  // Both calls start before either has finished, so looking for an existing session first would
  // not be enough by itself.
  const [first, second] = await Promise.all([
    sessions.getOrCreateMainRepoSession(project.id),
    sessions.getOrCreateMainRepoSession(project.id),
  ]);
  expect(second.id).toBe(first.id);
  expect(first).toMatchObject({ name: 'Sample (Main)', worktreePath: project.path, isMainRepo: true });
  // A single diff panel shows that the setup ran once, not merely that both callers got the same
  // id.
  expect(panelManager.getPanelsForSession(first.id).map(({ type }) => type)).toEqual(['diff']);
  // The session of the main checkout is reachable through its own method and stays out of the
  // general list.
  expect((await sessions.getAllSessions()).map(({ id }) => id)).not.toContain(first.id);
});

test('archiving ends what runs in the tabs, even when one of them resists', async () => {
  const stopped: string[] = [];
  const { session, sessions, panelManager, panel, told, listenTo, logger } = await chatSession({
    // The first stopper fails, and the terminal must be stopped all the same.
    claude: () => Promise.reject(new Error('no answer')),
    terminal: async (panelId) => void stopped.push(panelId),
  });
  const terminal = await panelManager.createPanel({ sessionId: session.id, type: 'terminal' });
  listenTo('session-deleted');

  await sessions.archiveSession(session.id);
  expect(stopped).toEqual([terminal.id]);
  expect(told).toEqual([['session-deleted', { id: session.id }]]);
  // The failure is not thrown to the caller; the log is where it can be found.
  expect(logger.lines).toContain(
    `error: [SessionManager] Failed to stop Claude panels for session ${session.id}:`,
  );
  // Archiving hides the session and keeps its panels.
  expect(panelManager.getPanel(panel.id)).toBeDefined();
  expect(await sessions.getAllSessions()).toEqual([]);
});

// Each row names a recorded turn and the assistant messages that must be left of it, in order.
// Other output of the agent must not show up in the conversation.
test.each<[RecordedTurn, conversation: [string, string][]]>([
  [
    'claude',
    [
      ['assistant', 'A helper counts the files.'],
      ['assistant', 'There are two files. The build still runs.'],
      ['assistant', 'The build has failed.'],
    ],
  ],
  ['claudeStopped', [['assistant', 'Working.']]],
  ['codex', [['assistant', 'Done.']]],
])('the stored conversation of a turn by %s holds what was said to the user', async (turn, conversation) => {
  const { sessions, panel } = await chatSession();
  sessions.addPanelConversationMessage(panel.id, 'user', 'the file'); // codex repeats it, after what it was told before
  for (const data of recordedTurn(turn)) {
    sessions.addPanelOutput(panel.id, { type: 'json', data, timestamp: new Date() });
  }
  expect(
    sessions.getPanelConversationMessages(panel.id).map((message) => [message.message_type, message.content]),
  ).toEqual([['user', 'the file'], ...conversation]);
  // One marker for one prompt, even where the agent repeats the user's words, and the end of the
  // turn has closed it.
  const [marker, ...others] = sessions.getPanelPromptMarkers(panel.id);
  expect([marker?.completion_timestamp, others]).toEqual([expect.stringMatching(/Z$/), []]);
});

test('a chat can be resumed by the id that its agent gave it', async () => {
  const { session, sessions, panel, panelManager } = await chatSession();
  expect(sessions.getPanelClaudeSessionId(panel.id)).toBeUndefined();
  const data = { type: 'system', subtype: 'init', session_id: 'conversation-1' };
  sessions.addPanelOutput(panel.id, { type: 'json', data, timestamp: new Date() });

  // The id may be stored a moment after the output was added, so the test polls for it.
  await eventually(() => sessions.getPanelClaudeSessionId(panel.id)).toBe('conversation-1');
  expect(sessions.getClaudeSessionId(session.id)).toBe('conversation-1');

  // A panel can also be created with the id in its initial state, without any output that
  // announces it.
  const older = await panelManager.createPanel({
    sessionId: session.id,
    type: 'claude',
    initialState: { claudeSessionId: 'conversation-0' },
  });
  expect(sessions.getPanelClaudeSessionId(older.id)).toBe('conversation-0');
});

test('output comes back as it went in, and the page learns of what nobody sends it', async () => {
  const { db, session, sessions, panel, told, listenTo, setColumns } = await chatSession();
  listenTo('session-output', 'session-output-available');
  const timestamp = new Date();
  sessions.addPanelOutput(panel.id, { type: 'stdout', data: 'hello', timestamp });
  expect(told).toEqual([]);

  // With this runtime the page gets a notice that names session and panel but leaves out the
  // content; the output before it caused no event.
  setColumns("agent_runtime = 'codex-sdk'");
  sessions.addPanelOutput(panel.id, { type: 'json', data: { type: 'odd' }, timestamp });
  expect(told).toEqual([['session-output-available', { sessionId: session.id, panelId: panel.id }]]);

  // Gives both rows a known time in SQLite's form, which names no zone. It has to be read as UTC,
  // whatever zone the computer is in.
  db.getDb().exec("UPDATE session_outputs SET timestamp = '2026-03-01 10:00:00'");
  const stored = { sessionId: session.id, panelId: panel.id, timestamp: new Date('2026-03-01T10:00:00Z') };
  expect(sessions.getPanelOutputs(panel.id)).toEqual([
    { ...stored, type: 'stdout', data: 'hello' },
    { ...stored, type: 'json', data: { type: 'odd' } },
  ]);
  // A limit of 1 returns the newest output, not the first.
  expect(sessions.getPanelOutputs(panel.id, '1')).toMatchObject([{ type: 'json' }]);
});

test('an error of a session is stored, shown and told', async () => {
  const { session, sessions, told, listenTo } = await chatSession();
  listenTo('session-output', 'session-updated');
  sessions.addSessionError(session.id, 'claude not found', 'Look at PATH.');
  // The output comes before the status change, and both carry the error text.
  expect(told).toMatchObject([
    ['session-output', { sessionId: session.id, type: 'error', data: { error: 'claude not found' } }],
    ['session-updated', { status: 'error', error: 'claude not found' }],
  ]);
  expect(sessions.getSessionOutputs(session.id)).toMatchObject([{ data: { details: 'Look at PATH.' } }]);
  expect(sessions.getSession(session.id)?.error).toBe('claude not found'); // for the next window
});

test('a command of ours runs in its folder with the marker of this program', async () => {
  const { sessions } = await chatSession();
  // The shell prints its folder and then the marker variable; both must be the given `cwd`.
  const { stdout } = await sessions.execWithShellPath('pwd; echo "$HALVORAN_WORKTREE"', { cwd: '/usr' });
  expect(stdout).toBe('/usr\n/usr\n');
});
