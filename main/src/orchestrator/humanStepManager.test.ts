/*
 * Checks how runs stand still for a person and go on again, with a fresh board database for each
 * test. inbox() sets up the manager, the router and the side effects as shared instances; the
 * gates are built without being handed any of them, so it has to run first. Some tests call the
 * manager directly, others wait on a gate while the item is settled through the router, as an
 * answer from the inbox would be. Several end by counting listeners, because a gate that is over
 * must no longer listen.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { insertRow, insertRun } from '../../../test/builders';
import { backlog } from '../../../test/builders/backlog';
import { GateSideEffects } from './gateSideEffects';
import { buildReviewQueueHumanGate } from './gates/reviewQueueHumanGateWiring';
import { buildSystemicPauseGate, findPendingSystemicPause } from './gates/systemicPauseGateWiring';
import { HumanStepManager } from './humanStepManager';
import { AUTO_RESUME_BUFFER_MS } from './programmatic/systemicPauseGate';
import { ReviewItemRouter, reviewItemChangeEvents, reviewItemProjectChannel } from './reviewItemRouter';
import { runStatusEvents } from './rpc/events';

/**
 * Each call replaces the shared instances, so nothing carries over from the test before.
 */
function inbox() {
  const board = backlog();
  const reviewItemRouter = ReviewItemRouter.initialize(board.db);
  const manager = HumanStepManager.initialize(board.db);
  GateSideEffects.initialize({ db: board.db, reviewItemRouter });
  const statusOf = (runId: string) =>
    board.db.prepare('SELECT status FROM workflow_runs WHERE id = ?').pluck().get(runId);
  // Goes through the router and not through the manager, so the waiting gate has to notice the
  // answer by itself. Everything happens in project 1.
  const settle = (op: 'resolve' | 'dismiss', reviewItemId: string, resolution: string | null = null) =>
    reviewItemRouter.applyReviewItem(1, { op, actor: 'user', reviewItemId, resolution });
  return { ...board, manager, reviewItemRouter, statusOf, settle };
}

afterEach(() => {
  // This emitter outlives a single test, so a listener left on it would also hear the runs of the
  // next ones.
  runStatusEvents.removeAllListeners();
});

test('a run goes on when the last open item is settled, in whatever order', async () => {
  const { db, manager, statusOf } = inbox();
  const runId = insertRun(db);
  const other = insertRun(db);
  const statuses = vi.fn();
  runStatusEvents.on('changed', statuses);
  const first = await manager.openHumanGate(runId, 'plan-review', 'Review the plan');
  const second = await manager.openHumanGate(runId, 'final-review', 'Review the result');
  // The step has an open gate already, so no second item is made and the first one is still the
  // one found.
  expect(await manager.openHumanGate(runId, 'plan-review', 'Review the plan')).toBeNull();
  expect(await manager.findPendingGate(runId, 'plan-review')).toBe(first);
  // The same step in another run gets an item of its own, which must not hold up the first run.
  await manager.openHumanGate(other, 'plan-review', 'Review the plan');

  // The newer gate is answered first. One item is still open, so the run stays parked.
  expect(await manager.resolveHumanGate(runId, second!, 'user', 'approve')).toEqual({
    resolved: true,
    resumed: false,
  });
  expect(await manager.resolveHumanGate(runId, first!, 'user', null)).toEqual({
    resolved: true,
    resumed: true,
  });
  expect([statusOf(runId), statusOf(other)]).toEqual(['running', 'awaiting_review']);
  // Four successful calls to open or close a gate lie behind it, and two of them are silent:
  // opening the second gate finds the run parked already, and answering it leaves the first one
  // open. What remains is one parking for each run and the first run going on.
  expect(statuses.mock.calls.map(([{ status }]) => status)).toEqual([
    'awaiting_review',
    'awaiting_review',
    'running',
  ]);
});

// Parking takes a run from starting to running and then to awaiting_review in one transaction. A
// canceled run matches neither move, so the manager gives up before it writes an item, and nothing
// is left pending.
test('a gate may be the first thing that happens in a run, and an ended run opens none', async () => {
  const { db, manager, statusOf } = inbox();
  const runId = insertRun(db, { status: 'starting' });
  expect(await manager.openHumanGate(runId, 'approve-brief', 'Approve the brief')).toBeTruthy();
  expect(statusOf(runId)).toBe('awaiting_review');
  const ended = insertRun(db, { status: 'canceled' });
  expect(await manager.openHumanGate(ended, 'approve-brief', 'Approve the brief')).toBeNull();
  expect(manager.hasPendingBlockingItems(ended)).toBe(false);
});

test('what the reviewer raised stands at the gate for the design, and is kept when a person accepts it', async () => {
  const { db, manager, reviewItemRouter } = inbox();
  const runId = insertRun(db, { workflow: 'planner' });
  // One entry under each heading, which the gate's body has to count as one blocking entry and one
  // finding.
  const markdown =
    '## Blocking\n#### AR-1 — No rate limit\n**What:** anyone may ask\n\n## Findings\n#### AR-2 — Odd name';
  const review = { run_id: runId, atype: 'adversarial-review', label: 'Review', mode: 'canvas' };
  const reported_at = '2026-09-21 10:00:00';
  insertRow(db, 'artifacts', {
    ...review,
    id: 'a',
    payload_json: JSON.stringify({ markdown }),
    reported_at,
  });

  // This round began one second after the review was reported, so the review belongs to an earlier
  // round and must not be shown as current.
  const stale = { reviewReportedSinceMs: Date.parse('2026-09-21T10:00:01Z') };
  const old = await manager.openHumanGate(runId, 'approve-design', 'Approve design', stale);
  expect(manager.readGateItem(old!)?.body).toContain('No adversarial review this round');
  const approve = { runId, stepId: 'approve-design', decision: 'approve' } as const;
  // The approval reaches the side effects directly and leaves the item itself pending. With no
  // review in this round there is nothing to file.
  await GateSideEffects.getInstance().apply({ ...approve, reviewItemId: old! });
  const filed = () =>
    db.prepare("SELECT title FROM review_items WHERE kind = 'finding' ORDER BY title").pluck().all();
  expect(filed()).toEqual([]);

  // As long as the old item is pending, opening the same step would answer null.
  await reviewItemRouter.applyReviewItem(1, { op: 'dismiss', actor: 'user', reviewItemId: old! });
  // The report's time has whole seconds only, so 10:00:00 can stand for a moment after
  // 10:00:00.700. The review still has to count for this round.
  const current = { reviewReportedSinceMs: Date.parse('2026-09-21T10:00:00.700Z') };
  const gate = await manager.openHumanGate(runId, 'approve-design', 'Approve design', current);
  const body = manager.readGateItem(gate!)!.body;
  expect(body).toContain('1 blocking entry and 1 finding');
  expect(body).toContain('AR-1 No rate limit');
  const effects = GateSideEffects.getInstance();
  // The marker in the resolution approves the design without keeping the findings.
  await effects.apply({ ...approve, resolution: 'approve[no-findings]', reviewItemId: gate! });
  expect(filed()).toEqual([]);
  // Applied twice, because the consequences of one answer may be carried out again; each entry
  // must still be filed once.
  for (let time = 0; time < 2; time++) await effects.apply({ ...approve, reviewItemId: gate! });
  expect(filed()).toEqual(['AR-1: No rate limit', 'AR-2: Odd name']);
});

test('only the ideas that a person approved get their designs', async () => {
  const { db, add } = inbox();
  const runId = insertRun(db, { workflow: 'launch' });
  const actor = { actor: 'agent:planner', runId };
  const ideas = [await add('idea', actor), await add('idea', actor)];
  const refs = ideas.map((id) => db.prepare('SELECT ref FROM ideas WHERE id = ?').pluck().get(id) as string);
  // Stands in for the real binding and records which ideas it was asked for.
  const bindDesigns = vi.fn(async () => ({ bound: [ideas[0]!], skipped: [] }));
  const effects = GateSideEffects.initialize({ db, bindDesigns });
  // One idea approved, one denied, and an approved ref that belongs to no idea of this run. Only
  // the first may be passed on.
  const verdicts = { [refs[0]!]: 'approve', [refs[1]!]: 'deny', 'IDEA-999': 'approve' };
  const resolution = `idea-verdicts:${JSON.stringify(verdicts)}`;
  await effects.apply({ runId, stepId: 'approve-ideas', decision: 'approve', resolution });
  // The same verdicts under a rejected gate start nothing, which is why a single call is expected
  // below.
  await effects.apply({ runId, stepId: 'approve-ideas', decision: 'reject', resolution });
  const bound = { runId, projectId: 1, ideaIds: [ideas[0]] };
  expect(bindDesigns.mock.calls).toEqual([[bound]]);

  // The program may have ended between the answer at a gate of the agent's own and its consequences.
  const gate = { id: 'gate', project_id: 1, run_id: runId, kind: 'decision', title: 'Ideas', resolution };
  // The item comes from the agent and not from a human gate, so the gate's name in the payload is
  // what ties it to the ideas.
  const payload_json = '{"kind":"decision","gate":"approve-ideas"}';
  insertRow(db, 'review_items', { ...gate, source: 'agent:planner', status: 'resolved', payload_json });
  // Works from the stored, resolved item alone and hands over the same idea again, although apply
  // had done so before.
  await effects.reconcileAtSettle(runId);
  expect(bindDesigns.mock.calls).toEqual([[bound], [bound]]);
});

const step = { id: 'plan-review', name: 'Review the plan', agent: 'human' };
/**
 * A gate that waits listens on its project's channel; the count must be back at 0 once it has
 * answered.
 */
const listeners = () => reviewItemChangeEvents.listenerCount(reviewItemProjectChannel(1));

// The first word of the resolution decides, whatever mark and remark follow it: "revise: only AR-2
// matters" gives "revise". Resolving without a text approves, and dismissing rejects.
test.each([
  ['resolve', null, 'approve'],
  ['resolve', 'revise: only AR-2 matters', 'revise'],
  ['resolve', 'reject — out of scope', 'reject'],
  ['dismiss', null, 'reject'],
] as const)('a gate that somebody ends by "%s" (%j) answers "%s"', async (op, resolution, verdict) => {
  const { db, settle, statusOf } = inbox();
  const runId = insertRun(db);
  const gate = buildReviewQueueHumanGate();
  const answers = [
    gate.resolve({
      runId,
      projectId: 1,
      step,
      // Settles the item while the gate is still reporting that it opened. An answer this early
      // must not be lost.
      onOpened: ({ reviewItemId }) => settle(op, reviewItemId, resolution),
    }),
  ];
  expect(await Promise.all(answers)).toEqual([verdict]);
  expect(statusOf(runId)).toBe('running');
  expect(listeners()).toBe(0);
});

test('a gate is found again after a restart, also when it was answered meanwhile', async () => {
  const { db, manager, settle } = inbox();
  const runId = insertRun(db);
  // Opened through the manager alone, as if by a program that ended before anyone answered.
  const id = await manager.openHumanGate(runId, step.id, step.name);
  const stopped = new AbortController();
  const opened = vi.fn((_snapshot: { resumed: boolean }) => stopped.abort());
  const gate = buildReviewQueueHumanGate();
  const request = { runId, projectId: 1, step };
  // Being stopped ends the waiting but answers nothing, so the item stays pending for the next
  // start. The flag "resumed" tells that the item was found and not newly made.
  expect(await gate.resolve({ ...request, signal: stopped.signal, onOpened: opened })).toBe('abort');
  expect(opened).toHaveBeenCalledWith(expect.objectContaining({ reviewItemId: id, resumed: true }));
  expect(manager.readGateItem(id!)?.status).toBe('pending');

  const find = vi.spyOn(manager, 'findPendingGate');
  // Only the first lookup is replaced. It settles the item and then still returns its id, so the
  // gate believes it to be open and has to find out that the answer is there already.
  find.mockImplementationOnce(async () => {
    await settle('resolve', id!, 'revise'); // between the two questions
    return id;
  });
  expect(await gate.resolve(request)).toBe('revise');
  // A canceled run cannot be parked, so no gate opens. The request must fail instead of waiting
  // for an answer that cannot come.
  db.prepare("UPDATE workflow_runs SET status = 'canceled' WHERE id = ?").run(runId);
  await expect(gate.resolve(request)).rejects.toThrow('in no state to wait');
  expect(listeners()).toBe(0);
});

test('an answer that a run could not hear, paused or cut off, counts once it goes on', async () => {
  const { db, manager, settle } = inbox();
  const runId = insertRun(db);
  const gate = buildReviewQueueHumanGate();
  const id = await manager.openHumanGate(runId, step.id, step.name);
  // Nobody waits at the gate when this answer arrives. The next request for the step must return
  // it without opening a new item.
  await settle('resolve', id!, 'revise');
  expect(await gate.resolve({ runId, projectId: 1, step })).toBe('revise');
  const onOpened = ({ reviewItemId }: { reviewItemId: string }) => settle('resolve', reviewItemId, 'approve');
  // An answer counts once. Asked again, the gate opens a new item, and the new "approve" is
  // returned instead of the old "revise".
  expect(await gate.resolve({ runId, projectId: 1, step, onOpened })).toBe('approve');

  const unheard = await manager.openHumanGate(runId, step.id, step.name);
  await settle('resolve', unheard!, 'revise');
  await manager.clearPendingGateItems(runId); // its steps begin anew
  // Clearing the gates also closes answers that nobody has heard, so "revise" is gone and the step
  // asks afresh.
  expect(await gate.resolve({ runId, projectId: 1, step, onOpened })).toBe('approve');
});

test('a usage limit holds a run until it is over, or until a person decides', async () => {
  const { db, settle, statusOf, manager } = inbox();
  const runId = insertRun(db);
  const timers: { callback: () => void; ms: number; isStopped: boolean }[] = [];
  const gate = buildSystemicPauseGate({
    events: reviewItemChangeEvents,
    channelFor: reviewItemProjectChannel,
  });
  // Puts a fixed clock and hand-driven timers in place of the real ones, so that no test waits for
  // an hour. The function returned by setTimer is the one that cancels it.
  Object.assign(gate['deps'], {
    now: () => 1_700_000_000_000,
    setTimer(callback: () => void, ms: number) {
      const timer = { callback, ms, isStopped: false };
      timers.push(timer);
      return () => void (timer.isStopped = true);
    },
  });
  // The number after the bar is in seconds. 1700003600 is 1_700_003_600_000 ms, which lies
  // 3_600_000 ms after the fixed clock; the timer adds its buffer to that.
  const error = 'Claude AI usage limit reached|1700003600';
  const info = {
    blockedAgentKeys: ['implement'],
    blockedProvider: 'claude',
    origin: 'step',
    fanOut: false,
  } as const;
  const request = { runId, projectId: 1, step, error, info: { ...info, blockedAgentKeys: ['implement'] } };
  const resumed = gate.awaitClear(request);
  // The timer is set only after some asynchronous work, so the test has to wait until it appears.
  await vi.waitFor(() => expect(timers).toHaveLength(1));
  expect(timers[0]?.ms).toBe(3_600_000 + AUTO_RESUME_BUFFER_MS);
  expect(statusOf(runId)).toBe('awaiting_review');
  const pause = await findPendingSystemicPause(runId);
  expect(pause?.payload).toMatchObject({ stepId: step.id, agentKeys: ['implement'], origin: 'step' });
  expect(manager.readGateItem(pause!.reviewItemId)?.body).toContain('Blocked: `implement` on Claude.');
  const { resolve } = gate['deps'].items;
  // Fails once and puts the real function back before it throws, so the second attempt gets
  // through.
  gate['deps'].items.resolve = async () => {
    gate['deps'].items.resolve = resolve;
    throw new Error('database is locked');
  };
  // The failed attempt must set another timer. Otherwise the run would stay parked with nothing
  // left to wake it.
  timers[0]?.callback();
  await vi.waitFor(() => expect(timers).toHaveLength(2)); // its card still holds the run up
  timers[1]?.callback();
  expect(await resumed).toBe('retry');
  expect(statusOf(runId)).toBe('running');

  // The same run pauses a second time, and now a person dismisses the item before the timer is
  // due. That means giving up, and the timer must be stopped so that it cannot fire later.
  const givenUp = gate.awaitClear(request);
  await vi.waitFor(() => expect(timers).toHaveLength(3));
  await settle('dismiss', (await findPendingSystemicPause(runId))!.reviewItemId);
  expect(await givenUp).toBe('giveup');
  expect(timers[2]?.isStopped).toBe(true);
  expect(listeners()).toBe(0);
});

test('a canceled run leaves no gate open', async () => {
  const { db, manager } = inbox();
  const runId = insertRun(db);
  await manager.openHumanGate(runId, 'plan-review', 'Review the plan');
  // Opened the same way, so its source has the same prefix as a step's gate. Clearing exempts
  // exactly this one, and it is the only item that remains.
  await manager.openHumanGate(runId, 'idea-size-guard', 'Too large');
  await manager.clearPendingHumanGatesForRun(runId);
  expect(manager.listPendingBlockingItems(runId).map(({ title }) => title)).toEqual([
    'Human gate: Too large',
  ]);
});
