/*
 * Runs the provider and the revival against a migrated database, so the SQL in them is really
 * executed. Each test builds its own database through chat(), gets the id of the chat's run from a
 * first nextTurn, bends columns of that run with setRun, and then looks at what the next turn or a
 * direct revival makes of it.
 */
import { expect, test } from 'vitest';
import { insertRow, migratedDatabase, projectWithSession, recordingLogger } from '../../../test/builders';
import { makeChatSentinelProvider, reviveQuickRunToRunning } from './chatSentinelProvider';
import { WorkflowRegistry } from './workflowRegistry';

/** A session that hosted a workflow run, which is over. */
function chat() {
  const db = migratedDatabase();
  const registry = new WorkflowRegistry(db, recordingLogger());
  insertRow(db, 'workflows', { id: 'flow', name: 'sprint' });
  insertRow(db, 'workflow_runs', {
    id: 'sprint run',
    workflow_id: 'flow',
    project_id: 1,
    status: 'completed',
  });
  // The session already names a run that it hosted, so a test can tell that link from the one to
  // the chat's run. The provider "codex" is there to be found again on the run that the chat gets.
  const { session } = projectWithSession(db, { session: { run_id: 'sprint run', agent_provider: 'codex' } });
  const gateRun = makeChatSentinelProvider({ db, registry });
  return {
    db,
    session,
    nextTurn: () => gateRun(session.id),
    run: (id: string) => registry.getRunById(id),
    // Writes straight to the table, past the rules for moving a run, so a test can put a run in
    // whatever state it needs. The column stands in the SQL text because a placeholder can bind
    // only a value.
    setRun: (id: string, column: string, value: string) =>
      db.prepare(`UPDATE workflow_runs SET ${column} = ? WHERE id = ?`).run(value, id),
    links: () => db.prepare('SELECT run_id, chat_run_id FROM sessions').get(),
  };
}

test('the first chat turn of a session gets a run of its own, and the next ones the same', () => {
  const { session, nextTurn, run, links } = chat();
  const id = nextTurn();
  expect(run(id)).toMatchObject({
    workflow_id: `wf-${session.project_id}-__quick__`,
    status: 'running',
    session_id: session.id,
    worktree_path: session.worktree_path,
    agent_provider: 'codex',
  });
  // A new run for the chat is written to chat_run_id alone; the link to the hosted run must
  // survive it.
  expect(links()).toEqual({ run_id: 'sprint run', chat_run_id: id });
  expect(nextTurn()).toBe(id);
});

test.each([
  ['failed', true],
  ['stuck', true],
  ['queued', true], // as a quick session creates it
  ['awaiting_review', true],
  ['completed', false],
  ['canceled', false],
])('a chat whose run is %s goes on; with the same run: %s', (status, isSame) => {
  const { nextTurn, run, setRun } = chat();
  const id = nextTurn();
  // These are the traces of an ended run. A revived run has to lose all three, while "completed"
  // and "canceled" lead to a fresh run that never had them.
  setRun(id, 'error_message', 'app_restart');
  setRun(id, 'ended_at', '2026-01-01');
  setRun(id, 'outcome', 'interrupted');
  setRun(id, 'status', status);
  const next = nextTurn();
  expect(next === id).toBe(isSame);
  expect(run(next)).toMatchObject({ status: 'running', error_message: null, ended_at: null, outcome: null });
});

test('only the idle run of a chat is revived', () => {
  const { db, nextTurn, run, setRun } = chat();
  const id = nextTurn();
  // The run is at "running" already, which is none of the statuses that a revival starts from, so
  // nothing moves.
  expect(reviveQuickRunToRunning(db, id)).toEqual({ revived: false });
  // "failed" would be enough to revive the run of a chat, so the refusal here comes from the run
  // being no chat run.
  setRun('sprint run', 'status', 'failed');
  expect(reviveQuickRunToRunning(db, 'sprint run')).toEqual({ revived: false });

  // Somebody is being asked; the answer sets the run going.
  setRun(id, 'status', 'awaiting_review');
  insertRow(db, 'approvals', {
    id: 'ask',
    run_id: id,
    tool_name: 'Bash',
    tool_input_json: '{}',
    tool_use_id: 'use',
  });
  // The open approval keeps "awaiting_review" out of the statuses to revive from. The run is still
  // not over, so the turn hangs on it all the same.
  expect(nextTurn()).toBe(id);
  expect(run(id)?.status).toBe('awaiting_review');
});

test('the run that an experiment has judged stays as it is, and the chat gets another', () => {
  const { db, nextTurn, run, setRun } = chat();
  const id = nextTurn();
  insertRow(db, 'experiments', { id: 'trial', workflow_id: 'flow', status: 'running' });
  // While the experiment is running, its arm counts as unsettled, and the failed run is revived
  // like any other.
  setRun(id, 'experiment_id', 'trial');
  setRun(id, 'status', 'failed');
  expect(nextTurn()).toBe(id);

  // The turn above has set the run going, so it must fail once more. With the verdict given, the
  // revival leaves it alone, "failed" counts as ended, and a new run is made.
  setRun(id, 'status', 'failed');
  db.prepare(`UPDATE experiments SET status = 'decided'`).run();
  expect(nextTurn()).not.toBe(id);
  expect(run(id)?.status).toBe('failed');
});
