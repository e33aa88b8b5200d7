/*
 * Runs `ChatTurns` against a real database and git project, with a bare event emitter in the place
 * of the agent's manager. The tests emit what an agent would cause, then compare the session's
 * status, the panel's state and the database. Much of the effect comes later than the event, so
 * they poll with `eventually` before going on.
 */
import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { SessionOutputRecord } from '../../../../shared/types/session';
import { eventually, gitProject, projectWithSession } from '../../../../test/builders';
import { panelRegistry } from '../../../../test/builders/panelRegistry';
import { SessionValidator } from '../../utils/sessionValidation';
import { ExecutionTracker } from '../executionTracker';
import { GitDiffManager } from '../gitDiffManager';
import type { CliManagerEvents } from '../panels/cli/AbstractCliManager';
import { SessionManager } from '../sessionManager';
import { type ChatManager, ChatTurns } from './chatTurns';

/**
 * The window is the number that counts here. The huge token sum is a decoy that must not show up
 * as context in use.
 */
const MAIN_MODEL = { opus: { contextWindow: 200_000, inputTokens: 9_000_000 } };

/** A session with one chat, whose agent does what the test says. */
async function chat() {
  const { db, panelManager, logger } = panelRegistry();
  const { path, write } = await gitProject();
  const { session } = projectWithSession(db.getDb(), { path, session: { worktree_path: path } });
  const { id: sessionId } = session;
  const panel = await panelManager.createPanel({ sessionId, type: 'claude' });
  const sessionManager = new SessionManager(db, { panelManager, logger });
  const outputs: SessionOutputRecord[] = [];
  const busySessions = new Set<string>();
  const manager = new EventEmitter() as unknown as ChatManager & EventEmitter;

  new ChatTurns({
    sessionManager,
    panelManager,
    sessionValidator: new SessionValidator({
      // Sessions are looked up in the database and panels in the panel manager, so an id known to
      // neither can be told from a chat.
      getSession: (id) => db.getSession(id),
      getPanel: (id) => panelManager.getPanel(id),
    }),
    executionTracker: new ExecutionTracker(sessionManager, new GitDiffManager(logger), logger),
    dispatchFacade: { hasTurnInFlightForSession: (id) => busySessions.has(id) },
    gitStatusManager: { refreshSessionGitStatus: async () => null },
    sendOutput: (output) => void outputs.push(output),
    logger,
  }).follow(manager);

  const ids = { panelId: panel.id, sessionId };
  return {
    db,
    logger,
    outputs,
    busySessions,
    write,
    sessionManager,
    panelManager,
    ids,
    // The event is spread last, so a test can put other ids in place of the chat's own.
    emit: <Name extends keyof CliManagerEvents>(name: Name, event: object = {}) =>
      void manager.emit(name, { ...ids, ...event }),
    // Stores the message with the session manager and emits nothing.
    say(data: object) {
      sessionManager.addPanelOutput(panel.id, { type: 'json', data, timestamp: new Date() });
    },
    // This is the session manager's view. The stored row can word it differently: a turn that
    // ended well is `completed` there and `completed_unviewed` here.
    status: () => sessionManager.getSession(sessionId)?.status,
    shown: () => panelManager.getPanel(panel.id)?.state.customState,
  };
}

test('a turn shows in its session, its panel and the history of changes', async () => {
  const { db, emit, say, write, status, shown, ids, sessionManager } = await chat();
  sessionManager.addPanelConversationMessage(ids.panelId, 'user', 'Mend it');
  emit('spawned');
  await eventually(status).toBe('running');
  expect(shown()).toMatchObject({ panelStatus: 'running', contextUsage: null });

  // The file is changed only after the stored status says running too, so the change falls within
  // the turn.
  await eventually(() => db.getSession(ids.sessionId)?.status).toBe('running');
  write('README.md', '# Mended\n');
  // 6,000 and 70,000 cached tokens make 76k, which is 38% of the 200k window.
  say({ type: 'assistant', message: { usage: { input_tokens: 6000, cache_read_input_tokens: 70_000 } } });
  // A message with a parent tool use belongs to a sub-agent. It comes later, yet its 5 tokens must
  // not replace the 76k.
  say({ type: 'assistant', parent_tool_use_id: 'task', message: { usage: { input_tokens: 5 } } });
  say({ type: 'result', modelUsage: MAIN_MODEL });
  emit('exit', { exitCode: 0 });
  await eventually(status).toBe('completed_unviewed');
  await eventually(shown).toMatchObject({ panelStatus: 'stopped', contextUsage: '76k/200k tokens (38%)' });
  await eventually(() => db.getExecutionDiffStats(ids.sessionId)).toMatchObject([
    { files_changed: ['README.md'], execution_sequence: 1 },
  ]);
});

test('a turn that fails at once is never shown as running again', async () => {
  const { emit, status, shown, logger } = await chat();
  // The three events follow without a pause, so whatever `spawned` still has to do may finish
  // after the error and must not overwrite it.
  emit('spawned');
  emit('error', { error: 'no credit' });
  emit('exit', { exitCode: 1 });
  await wait(150); // by then a turn that goes on would show
  expect([status(), shown()?.panelStatus]).toEqual(['error', 'error']);
  // The error and the exit with code 1 tell of one failure, which is logged once.
  expect(logger.lines.filter((line) => line.startsWith('error'))).toHaveLength(1);
});

test.each([
  ['goes on while another of its chats is at work', 'running', true, 'running'],
  ['that a person has stopped stays so', 'stopped', false, 'stopped'],
  ['rests once nothing works in it', 'running', false, 'completed'],
] as const)('a session %s', async (_, status, isBusy, expected) => {
  const { db, emit, ids, busySessions } = await chat();
  // The status is set directly, without a `spawned`, so each case tests the exit alone.
  db.updateSession(ids.sessionId, { status });
  if (isBusy) busySessions.add(ids.sessionId);
  emit('exit', { exitCode: 0 });
  // The exit code is stored in all three cases, even where the status stays as it was.
  await eventually(() => db.getSession(ids.sessionId)).toMatchObject({ exit_code: 0, status: expected });
});

test('a chat is at work until the agents that it has sent off are done, and again when one goes on by itself', async () => {
  const { emit, status, shown, busySessions, ids, db } = await chat();
  // The set changes before the event goes out, so that a listener that asks whether the session is
  // busy gets the new answer.
  const work = (isAtWork: boolean) => {
    if (isAtWork) busySessions.add(ids.sessionId);
    else busySessions.delete(ids.sessionId);
    emit('background-work', { isAtWork });
  };
  emit('spawned');
  await eventually(status).toBe('running');
  work(true);
  emit('exit', { exitCode: 0 });
  // The stored exit code shows that the exit was handled. Without this wait the next check could
  // pass before anything had happened.
  await eventually(() => db.getSession(ids.sessionId)?.exit_code).toBe(0);
  expect([status(), shown()?.panelStatus]).toEqual(['running', 'running']);
  // The second round sets the chat running again with no new `spawned`; the third brings it to
  // rest once more.
  for (const isAtWork of [false, true, false]) {
    work(isAtWork);
    const expected = isAtWork ? ['running', 'running'] : ['completed_unviewed', 'stopped'];
    await eventually(() => [status(), shown()?.panelStatus]).toEqual(expected);
  }
});

test('only chats count: runs and the assistant speak through the same agents', async () => {
  const { emit, outputs, db, ids, status } = await chat();
  const refused = vi.spyOn(console, 'error').mockImplementation(() => {});
  // 32 characters, in the form of a run's id.
  const run = 'AB'.repeat(16);
  const question = { type: 'json', data: { type: 'prompt' } };
  for (const id of [run, 'agent:thread', 'agent:'])
    emit('output', { panelId: id, sessionId: id, ...question });
  // The other two ids are passed over without a complaint.
  expect(refused).toHaveBeenCalledOnce(); // "agent:" is nobody's id
  expect(outputs).toEqual([]);
  emit('output', question);
  expect(outputs).toMatchObject([question]);
  // Output from the chat itself is enough to mark it as running, as no `spawned` came before.
  expect([db.getSession(ids.sessionId)?.status, status()]).toEqual(['running', 'running']);
});
