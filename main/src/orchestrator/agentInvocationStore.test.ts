/*
 * Runs the store against a migrated database and checks which conversation the next turn of a run
 * or chat would resume. Each test gets its own database and run from `storeWithRun`, stores turns
 * through `turn`, and reads back a resume target. The order of those turns carries meaning,
 * because the store prefers the row with the highest id. The later tests cover the fallback to the
 * run's own row, the write-once rule for a conversation, and refused ids.
 */
import { expect, test } from 'vitest';
import { insertRun, migratedDatabase } from '../../../test/builders';
import { AgentInvocationStore } from './agentInvocationStore';

function storeWithRun(run: Record<string, unknown> = {}) {
  const db = migratedDatabase();
  const runId = insertRun(db, run);
  const store = new AgentInvocationStore(db);
  /** A turn, and its conversation when it got that far. */
  const turn = (conversation: string | null, more: { stepId?: string; panelId?: string } = {}) => {
    const id = store.createInvocation({ runId, provider: 'codex', runtime: 'codex-sdk', ...more });
    // Without a conversation the column stays NULL, which is how a start that was stopped early
    // looks in the table.
    if (conversation) store.captureExternalSessionId(runId, id, conversation);
    return id;
  };
  return { db, runId, store, turn };
}

const codex = (externalSessionId: string) => ({ provider: 'codex', runtime: 'codex-sdk', externalSessionId });

test('a run goes on with its newest conversation, whatever its steps and stopped starts did', () => {
  const { runId, store, turn } = storeWithRun();
  expect(store.getLatestTopLevelResumeTarget(runId)).toBeNull();
  turn('first');
  turn('second');
  turn('of a step', { stepId: 'implement' });
  // Four rows exist by now. The newest has no conversation and the third belongs to a step, so the
  // search goes back to the second.
  turn(null);
  expect(store.getLatestTopLevelResumeTarget(runId)).toEqual(codex('second'));
});

test('each chat of a session goes on with its own conversation', () => {
  const { runId, store, turn } = storeWithRun();
  turn('of one', { panelId: 'one' });
  turn('of two', { panelId: 'two' });
  expect(store.getLatestPanelResumeTarget(runId, 'one')).toEqual(codex('of one'));
  // A panel without turns gets null, though the run holds conversations of other panels.
  expect(store.getLatestPanelResumeTarget(runId, 'new')).toBeNull();
});

test('only a Claude run falls back on the conversation in its own row', () => {
  const { db, store, runId } = storeWithRun({ agent_runtime: 'claude-sdk', claude_session_id: 'old' });
  // This run has no invocations at all, so the answer comes from `claude_session_id` in
  // `workflow_runs`.
  expect(store.getLatestTopLevelResumeTarget(runId)).toEqual({
    provider: 'claude',
    runtime: 'claude-sdk',
    externalSessionId: 'old',
  });
  const other = insertRun(db, { agent_runtime: 'codex-sdk', claude_session_id: 'old' });
  expect(store.getLatestTopLevelResumeTarget(other)).toBeNull();
  // Even with the table gone, the failed read must count as no invocation and let the run's own
  // row answer.
  db.exec('DROP TABLE agent_invocations');
  expect(new AgentInvocationStore(db).getLatestTopLevelResumeTarget(runId)).not.toBeNull();
});

test('the first report of a conversation stands, and no other run can give one', () => {
  const { store, runId, turn } = storeWithRun();
  const id = turn(null);
  // The update matches on run and invocation together, so a foreign run id changes no row and the
  // column stays free for the next line.
  expect(store.captureExternalSessionId('another run', id, 'stray')).toBe(false);
  expect(store.captureExternalSessionId(runId, id, 'first')).toBe(true);
  expect(store.captureExternalSessionId(runId, id, 'second')).toBe(false);
  expect(store.getLatestTopLevelResumeTarget(runId)).toEqual(codex('first'));
});

test('blank ids are refused, and a Codex turn is linked once', () => {
  const { db, store, runId, turn } = storeWithRun();
  const spawn = { runId, provider: 'codex', runtime: 'codex-sdk' } as const;
  // The default id replaces undefined alone, so a blank one reaches the check.
  expect(() => store.createInvocation({ ...spawn, agentInvocationId: '  ' })).toThrow(
    'agentInvocationId must not be empty',
  );
  const link = { agentInvocationId: turn(null), runId, threadId: 'thread', codexTurnId: 'turn' };
  expect(() => store.captureExternalSessionId(runId, link.agentInvocationId, '')).toThrow(
    'externalSessionId must not be empty',
  );
  store.recordCodexTurn(link);
  // Repeating a link must neither throw nor add a row.
  store.recordCodexTurn(link);
  expect(db.prepare('SELECT COUNT(*) FROM codex_invocation_turns').pluck().get()).toBe(1);
});
