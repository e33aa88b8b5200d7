/*
 * Checks the life of a tool call that needs a person's approval: it is announced, stops its run,
 * waits for its turn and is answered, denied or abandoned. The tests drive `ApprovalRouter`
 * through `ask` and compare three things that must agree: the promise given to the agent, the rows
 * in the database and the events heard. Each test starts with a new database, one run and empty
 * lists of events. The last test covers what a start does with calls left by an earlier process.
 */
import type Database from 'better-sqlite3';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { eventually, insertRow, insertRun, migratedDatabase, recordingLogger } from '../../../test/builders';
import {
  type ApprovalDecidedEvent,
  type ApprovalDecision,
  type ApprovalRequest,
  ApprovalRouter,
} from './approvalRouter';

let db: Database.Database;
let approvals: ApprovalRouter;
let runId: string;
let created: ApprovalRequest[];
let decided: ApprovalDecidedEvent[];

beforeEach(() => {
  db = migratedDatabase();
  runId = insertRun(db);
  // Initialized anew on the fresh database, so no pending call carries over from the test before.
  approvals = ApprovalRouter.initialize(db, recordingLogger());
  created = [];
  decided = [];
  approvals.on('approvalCreated', (request) => created.push(request));
  approvals.on('approvalDecided', (event) => decided.push(event));
});

const ALLOW: ApprovalDecision = { behavior: 'allow' };
const input = { command: 'npm test' };

/**
 * Returns the promise inside an object. An async helper that returned it bare would make its
 * caller wait for the decision. `source` tells apart the agents or requests within one run.
 */
function ask(given: { runId?: string; source?: string; toolName?: string } = {}) {
  const socketReply = vi.fn();
  const { toolName = 'Bash', source } = given;
  const decision = approvals.requestApproval(given.runId ?? runId, toolName, input, socketReply, source);
  return { decision, socketReply };
}

const status = (id = runId) => db.prepare('SELECT status FROM workflow_runs WHERE id = ?').pluck().get(id);
const setStatus = (to: string, id = runId) =>
  db.prepare('UPDATE workflow_runs SET status = ? WHERE id = ?').run(to, id);
/**
 * By rowid, which is the order in which the calls were recorded.
 */
const rows = () => db.prepare('SELECT tool_name, status, decided_by FROM approvals ORDER BY rowid').all();
const openItems = () =>
  db.prepare(`SELECT COUNT(*) FROM review_items WHERE status = 'pending'`).pluck().get();

test('a call stops its run until a person allows it', async () => {
  const { decision, socketReply } = ask();
  // Nothing has been awaited yet: the first call of an idle run is recorded and announced before
  // `requestApproval` returns.
  expect(status()).toBe('awaiting_review');
  expect(created).toMatchObject([{ runId, toolName: 'Bash', input, timestamp: expect.any(Number) }]);
  expect(approvals.getPending()).toEqual(created);
  expect(openItems()).toBe(1);

  // A person may change the input while allowing the call. The changed input must reach both the
  // promise and the socket.
  const allowed = { behavior: 'allow', updatedInput: { command: 'npm test -- login' } } as const;
  await approvals.respond(created[0]!.id, allowed);
  expect(await decision).toEqual(allowed);
  // Compares all calls, so a second reply would fail here as well.
  expect(socketReply.mock.calls).toEqual([[allowed]]);
  expect([status(), approvals.getPending(), openItems()]).toEqual(['running', [], 0]);
  expect(rows()).toEqual([{ tool_name: 'Bash', status: 'approved', decided_by: 'user' }]);
  expect(decided).toEqual([{ approvalId: created[0]!.id, decision: 'approved' }]);
  // Once answered, the id is no longer pending, so a second answer is an error and not a silent
  // repeat.
  await expect(approvals.respond(created[0]!.id, ALLOW)).rejects.toThrow(
    `No pending approval found with id ${created[0]!.id}`,
  );
});

test('a listener may decide at once, and a failing one changes nothing', async () => {
  // Quiets the one error that the throwing listener is expected to cause; further ones would still
  // be printed.
  vi.spyOn(console, 'error').mockReturnValueOnce();
  // Put in front, so that it throws before the other listeners have had their turn.
  approvals.prependOnceListener('approvalCreated', () => {
    throw new Error('a broken card');
  });
  // Answers from within the announcement, so the call must already be pending when the event goes
  // out.
  approvals.once('approvalCreated', ({ id }) => void approvals.respond(id, ALLOW));
  expect(await ask().decision).toEqual(ALLOW);
  expect(status()).toBe('running');
});

// The columns are the run's status before, the decision, then the approval's status, the run's
// status after and what the agent hears. When the run was canceled or paused meanwhile, an "allow"
// is recorded as rejected and heard as "deny", and the run keeps its status. A stuck run goes on.
test.each([
  ['awaiting_review', { behavior: 'deny', message: 'not today' }, 'rejected', 'running', 'deny'],
  ['stuck', ALLOW, 'approved', 'running', 'allow'],
  ['running', ALLOW, 'approved', 'running', 'allow'],
  ['canceled', ALLOW, 'rejected', 'canceled', 'deny'],
  ['paused', ALLOW, 'rejected', 'paused', 'deny'],
] as const)('a decision while the run is at "%s"', async (before, decision, row, after, heard) => {
  const asked = ask();
  // Written straight to the table, as a change that the router is not told about.
  setStatus(before);
  await approvals.respond(created[0]!.id, decision);
  expect((await asked.decision).behavior).toBe(heard);
  expect([status(), rows()]).toEqual([after, [{ tool_name: 'Bash', status: row, decided_by: 'user' }]]);
});

test('the calls of one run are asked about one after the other', async () => {
  // The sources differ, yet the calls still queue, because the order is kept per run.
  const calls = ['Read', 'Bash', 'Edit'].map((toolName) => ask({ toolName, source: `lane of ${toolName}` }));
  for (const [position, { decision }] of calls.entries()) {
    // The next call is announced only after the one before it is answered, and not at once, so the
    // test has to wait for it.
    await eventually(() => created.length).toBe(position + 1);
    expect(approvals.getPending()).toHaveLength(1);
    await approvals.respond(created[position]!.id, ALLOW);
    expect(await decision).toEqual(ALLOW);
  }
  expect(created.map(({ toolName }) => toolName)).toEqual(['Read', 'Bash', 'Edit']);
});

test('a call is refused when its run has ended, also one that already waits', async () => {
  ask();
  // The first call is open and never answered, so this one is still waiting when the run is
  // canceled. It is refused with an error, not with a "deny".
  const waiting = ask();
  setStatus('canceled');
  await expect(waiting.decision).rejects.toThrow(
    `Run ${runId} is not in 'running' state; approval request rejected`,
  );
  await expect(ask({ runId: 'no run' }).decision).rejects.toThrow('approval request rejected');
  // Only the first call left a row; a refused one leaves none.
  expect(rows()).toHaveLength(1);
});

describe('when nobody waits any longer', () => {
  test('the end of a run denies what was asked and what was about to be', async () => {
    const [open, waiting] = [ask(), ask()];
    const other = insertRun(db);
    ask({ runId: other });
    approvals.clearPendingForRun(runId);
    for (const { decision } of [open, waiting])
      expect(await decision).toMatchObject({
        behavior: 'deny',
        message: expect.stringContaining('terminated'),
      });
    // Clearing answers through the promise alone and does not use the socket.
    expect(open.socketReply).not.toHaveBeenCalled();
    expect(status()).toBe('awaiting_review'); // its status is for whoever ended it
    // A single event, since the waiting call was never announced and has nothing to withdraw.
    expect(decided).toEqual([{ approvalId: created[0]!.id, decision: 'rejected' }]);
    expect(approvals.getPending()).toMatchObject([{ runId: other }]);

    // Running again, the run would admit a queued call, so one that had survived the clearing
    // would show up now.
    setStatus('running');
    await approvals.getApprovalQueue(runId).onIdle();
    // One call of this run and one of the other.
    expect(created).toHaveLength(2); // the call that waited does not come back
  });

  test('a stopped chat can ask again', async () => {
    const chat = insertRun(db, { workflow: '__quick__' });
    ask({ runId: chat });
    approvals.clearPendingForRun(chat);
    // A chat goes back to "running", unlike the run in the test above, which keeps its status for
    // whoever ended it.
    expect(status(chat)).toBe('running');

    // A chat that rests for another reason is left alone.
    setStatus('awaiting_review', chat);
    // Nothing is pending any more, so this clearing has no call to deny and must not touch the
    // status.
    approvals.clearPendingForRun(chat);
    expect(status(chat)).toBe('awaiting_review');
  });

  test('the end of one agent leaves the others of its run', async () => {
    const first = ask({ source: 'lane 1' });
    // Waits behind lane 1 and is announced once that lane is cleared.
    const second = ask({ source: 'lane 2' });
    approvals.clearPendingForSource(runId, 'lane 1');
    expect((await first.decision).message).toBe('Agent invocation ended before approval could be processed');
    await eventually(() => created.length).toBe(2);
    // Clearing the same source again must not reach the call of lane 2, which is now the open one.
    approvals.clearPendingForSource(runId, 'lane 1');
    await approvals.respond(created[1]!.id, ALLOW);
    expect(await second.decision).toEqual(ALLOW);
  });

  test('a lost connection lets the run go on', async () => {
    const { decision } = ask({ source: 'request 1' });
    approvals.abandonPendingForRun(runId, 'request 1');
    // The agent is denied, but the run returns to "running" and the review item is closed.
    expect((await decision).message).toMatch(/disconnected/);
    expect([status(), openItems()]).toEqual(['running', 0]);
  });

  test('a call whose agent has hung up stays open, and the same call takes it over', async () => {
    ask({ source: 'request 1' });
    expect(approvals.orphanPendingForRun(runId, 'request 1')).toBe(true);
    // No longer pending in memory, yet its review item stays, so a person can still decide.
    expect([approvals.getPending(), openItems()]).toEqual([[], 1]);
    approvals.resumeOrphanedRun(runId);

    // The same tool and input from another source. It must attach to the open call: one
    // announcement, one review item, and the old id answers the new promise.
    const again = ask({ source: 'request 2' });
    await approvals.getApprovalQueue(runId).onIdle();
    expect([created.length, openItems(), status()]).toEqual([1, 1, 'awaiting_review']);
    await approvals.respond(created[0]!.id, ALLOW);
    expect(await again.decision).toEqual(ALLOW);

    // This call is orphaned and never asked again. The answer is still recorded and the run goes
    // on, though no agent is there to hear it.
    ask({ toolName: 'Write' });
    await approvals.getApprovalQueue(runId).onIdle();
    approvals.orphanPendingForRun(runId);
    approvals.resumeOrphanedRun(runId);
    await approvals.respond(created[1]!.id, ALLOW);
    expect([rows()[1], status()]).toEqual([
      { tool_name: 'Write', status: 'approved', decided_by: 'user' },
      'running',
    ]);
  });

  test('agents are released even when nothing can be written', async () => {
    const { decision } = ask();
    // Makes every update of an approval fail, as a full disk might.
    db.exec(`CREATE TRIGGER broken BEFORE UPDATE ON approvals BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    await expect(approvals.respond(created[0]!.id, ALLOW)).rejects.toThrow('disk full');
    // The failed answer left the call pending. Clearing meets the same broken table and must still
    // release the agent and empty the list.
    approvals.clearPendingForRun(runId);
    expect((await decision).behavior).toBe('deny');
    expect(approvals.getPending()).toEqual([]);
  });
});

test('a start settles what the last process left open', () => {
  // The id, the columns of the run, and the status expected after recovery. Runs at rest fail
  // unless something can carry them on: a programmatic run and one whose agent had hung up keep
  // waiting, and a chat in a running experiment goes back to "running".
  const given = [
    ['flow', { status: 'awaiting_review' }, 'failed'],
    ['reported as stuck', { status: 'stuck' }, 'failed'],
    ['walked', { status: 'awaiting_review', execution_model: 'programmatic' }, 'awaiting_review'],
    ['chat', { status: 'awaiting_review', workflow: '__quick__' }, 'failed'],
    ['arm', { status: 'awaiting_review', workflow: '__quick__', experiment_id: 'exp' }, 'running'],
    ['hung up', { status: 'awaiting_review' }, 'awaiting_review'],
    ['live', { status: 'running' }, 'running'],
  ] as const;
  insertRow(db, 'experiments', { id: 'exp', workflow_id: 'wf-__quick__', status: 'running' });
  for (const [id, run] of given) {
    insertRun(db, { id, ...run });
    const ask = { id: `${id} ask`, run_id: id, tool_name: 'Bash', tool_input_json: '{}', tool_use_id: 't' };
    // `awaited` is 0 for the call whose agent had already hung up, and 1 where an agent was still
    // waiting.
    insertRow(db, 'approvals', { ...ask, awaited: id === 'hung up' ? 0 : 1 });
  }
  // Rests without any approval, so recovery has no reason to touch it.
  insertRun(db, { id: 'resting', status: 'awaiting_review' });

  // Counts the failed runs only: "flow", "reported as stuck" and "chat". The arm that resumes is
  // not among them.
  expect(approvals.recoverStaleAwaitingReview()).toBe(3);
  expect(given.map(([id]) => status(id))).toEqual(given.map(([, , after]) => after));
  expect(status('resting')).toBe('awaiting_review');
  expect(db.prepare('SELECT error_message, outcome FROM workflow_runs WHERE id = ?').get('flow')).toEqual({
    error_message: 'app_restart',
    outcome: 'interrupted',
  });
  // A set with one member means that all approvals end alike, also those whose run keeps its
  // status.
  expect(new Set(db.prepare(`SELECT status || ' ' || decided_by FROM approvals`).pluck().all())).toEqual(
    new Set(['timed_out system']),
  );
  // The calls belonged to an earlier process, so no decision is announced in this one.
  expect(decided).toEqual([]);
});
