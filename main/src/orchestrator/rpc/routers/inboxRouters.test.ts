/*
 * Tests the approvals, questions and review items routers together, through a caller over a
 * freshly migrated database. The domain routers are bound to that same database, so a test can
 * file rows directly, act as the page does, and then look at the answer, the rows or the status of
 * the run. Callbacks such as `nudgeRun` are put in place by `setReviewItemsDeps` and taken out
 * after each test. The last test also drives a subscription by hand, since it has to emit an event
 * while the stream is listening.
 */
import { callTRPCProcedure } from '@trpc/server';
import type Database from 'better-sqlite3';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { parseIdeaVerdictMap, type ReviewItemPayload } from '../../../../../shared/types/reviews';
import {
  eventually,
  insertRow,
  insertRun,
  migratedDatabase,
  recordingLogger,
} from '../../../../../test/builders';
import { ApprovalRouter } from '../../approvalRouter';
import { QuestionRouter } from '../../questionRouter';
import { ReviewItemRouter } from '../../reviewItemRouter';
import { createContext } from '../context';
import { questionEvents } from '../events';
import { router } from '../procedures';
import { approvalsRouter } from './approvals';
import { questionsRouter } from './questions';
import { reviewItemsRouter, setReviewItemsDeps } from './reviewItems';

const inboxRouters = router({
  approvals: approvalsRouter,
  questions: questionsRouter,
  reviewItems: reviewItemsRouter,
});

let db: Database.Database;
let page: ReturnType<typeof inboxRouters.createCaller>;
beforeEach(() => {
  db = migratedDatabase();
  // Starting in `awaiting_review` makes a later `running` proof that settling an item woke the
  // run.
  insertRun(db, { id: 'run', status: 'awaiting_review' });
  // These hold on to the database they are given, so each test has to bind them anew to its own
  // before the caller is used.
  ReviewItemRouter.initialize(db);
  ApprovalRouter.initialize(db, recordingLogger());
  QuestionRouter.initialize(db, recordingLogger());
  page = inboxRouters.createCaller(createContext({ db }));
});
// The dependencies outlive a test; left in place, `hasActiveExecution: () => false` would keep
// runs asleep in the tests that follow.
afterEach(() => setReviewItemsDeps({}));

/**
 * Files a pending, blocking decision of `run` unless told otherwise. Given columns override the
 * defaults, but `id` comes last and always stands; it doubles as the title. The payload is written
 * as JSON, or as null when left out.
 */
function file(id: string, given: { payload?: ReviewItemPayload; [column: string]: unknown } = {}): void {
  const { payload, ...columns } = given;
  const item = { project_id: 1, run_id: 'run', kind: 'decision', blocking: 1, title: id };
  insertRow(db, 'review_items', {
    ...item,
    payload_json: payload ? JSON.stringify(payload) : null,
    ...columns,
    id,
  });
}
const ofItem = (reviewItemId: string) => ({ projectId: 1, reviewItemId });
const runStatus = () => db.prepare(`SELECT status FROM workflow_runs WHERE id = 'run'`).pluck().get();
/**
 * Sorted, so the expectations below are alphabetical and say nothing about the order in which the
 * inbox lists its items.
 */
const ids = (items: { id: string }[]) => items.map(({ id }) => id).sort();

test('the inbox hides what nobody can act on any more', async () => {
  insertRun(db, { id: 'canceled', status: 'canceled' });
  // Same status as the run above, but merged and with a session, so the two differ in whether
  // their work was delivered.
  insertRun(db, { id: 'merged', status: 'canceled', outcome: 'merged', session_id: 's' });
  file('gate');
  file('unbound', { run_id: null, kind: 'finding', blocking: 0 });
  file('for the machine', { audience: 'machine' });
  file('orphaned gate', { run_id: 'canceled' });
  file('orphaned finding', { run_id: 'canceled', kind: 'finding', blocking: 0 });
  // Differs from the orphaned finding only in `staged_at`, and that is enough to keep it in the
  // inbox though its run is canceled.
  file('wanted finding', { run_id: 'canceled', kind: 'finding', blocking: 0, staged_at: '2026-01-01' });
  file('delivered finding', { run_id: 'merged', kind: 'finding', blocking: 0 });
  file('delivered gate', { run_id: 'merged' });
  file('settled', { status: 'resolved' });

  const list = async (filter = {}) => ids(await page.reviewItems.list({ projectId: 1, ...filter }));
  expect(await list({ status: 'pending' })).toEqual(['gate', 'unbound', 'wanted finding']);
  // Without a status filter the settled gate shows up as well, while the gates of both canceled
  // runs stay hidden.
  expect(await list({ blocking: true, kind: 'decision' })).toEqual(['gate', 'settled']);
  const delivered = { status: 'pending', requireDeliveredSession: true };
  // Asking for delivered sessions brings back the finding of the merged run, but not its gate.
  expect(await list(delivered)).toEqual(['delivered finding', 'gate', 'unbound', 'wanted finding']);
  expect(await page.reviewItems.list({ projectId: 2 })).toEqual([]);
});

test('a person triages findings, and settling the last open item lets the run go on', async () => {
  file('finding', { kind: 'finding', blocking: 0 });
  file('gate', { source: 'gate:human-step:approve-idea' });
  await page.reviewItems.setPriority({ ...ofItem('finding'), priority: 'P0' });
  await page.reviewItems.approve(ofItem('finding'));
  await page.reviewItems.setSelected({ projectId: 1, reviewItemIds: ['finding'], selected: true });
  // Approving a finding only stages it: it stays `pending`, and the dismissal below is what
  // settles it.
  expect(await page.reviewItems.list({ projectId: 1, kind: 'finding' })).toMatchObject([
    { priority: 'P0', staged_at: expect.any(String), selected: true, status: 'pending' },
  ]);
  // The gate is still open at this point, so the run is not resumed yet.
  expect(await page.reviewItems.dismiss(ofItem('finding'))).toEqual({
    reviewItemId: 'finding',
    resumed: false,
  });
  expect(await page.reviewItems.resolve({ ...ofItem('gate'), outcome: 'approve' })).toEqual({
    reviewItemId: 'gate',
    resumed: true,
  });
  expect(runStatus()).toBe('running');
});

test('a run whose work has ended is not woken', async () => {
  file('gate');
  // The item is settled as usual, but with no execution left to continue, the run keeps its
  // status.
  setReviewItemsDeps({ hasActiveExecution: () => false });
  expect(await page.reviewItems.dismiss(ofItem('gate'))).toMatchObject({ resumed: false });
  expect(runStatus()).toBe('awaiting_review');
});

// Each row holds a function and not a promise, because the table is built before `beforeEach` has
// set `page`.
test.each([
  [
    'an item of another project',
    'NOT_FOUND',
    () => page.reviewItems.approve({ projectId: 2, reviewItemId: 'item' }),
  ],
  ['a settled item', 'CONFLICT', () => page.reviewItems.resolve(ofItem('settled'))],
  ['an open question', 'CONFLICT', () => page.reviewItems.dismiss(ofItem('question'))],
  [
    'verdicts that nobody asked for',
    'BAD_REQUEST',
    () => page.reviewItems.resolve({ ...ofItem('item'), verdicts: {} }),
  ],
  [
    'an unknown field',
    'BAD_REQUEST',
    () => page.reviewItems.approve({ ...ofItem('item'), sure: true } as never),
  ],
  [
    'an unknown question',
    'NOT_FOUND',
    () => page.questions.answer({ questionId: 'q', answer: { answers: {} } }),
  ],
  [
    'an unknown call',
    'NOT_FOUND',
    () => page.approvals.respond({ approvalId: 'a', decision: { behavior: 'allow' } }),
  ],
  [
    'a missing database',
    'PRECONDITION_FAILED',
    () => inboxRouters.createCaller(createContext()).reviewItems.dismiss(ofItem('item')),
  ],
] as const)('refuses %s', async (_, code, call) => {
  insertRow(db, 'questions', { id: 'open', run_id: 'run', tool_use_id: 't', questions_json: '[]' });
  file('item');
  file('settled', { status: 'resolved' });
  file('question', { source: 'question' });
  // Compared with the same query after the refusal: a refused call must leave the review items
  // exactly as they were.
  const before = db.prepare('SELECT * FROM review_items').all();
  await expect(call()).rejects.toMatchObject({ code });
  expect(db.prepare('SELECT * FROM review_items').all()).toEqual(before);
});

describe('an agent that opened a gate about several ideas', () => {
  const verdicts = { 'IDEA-1': 'approve', 'IDEA-2': 'deny' };
  const payload = { kind: 'decision', gate: 'approve-ideas', ideaRefs: ['IDEA-1', 'IDEA-2'] };

  test('is told the verdicts before the gate is settled', async () => {
    file('gate', { source: 'agent:planner', payload });
    // This guard is open on the same run. It appears beside the gate in the ids that the nudge is
    // to ignore, whereas the open `approve-plan` gate does not, so that one can still hold the
    // nudge back.
    file('guard', { payload: { kind: 'decision', gate: 'idea-size-guard' } });
    file('plan', { payload: { kind: 'decision', gate: 'approve-plan' } });
    const nudgeRun = vi.fn(async () => ({ delivered: true }) as const);
    setReviewItemsDeps({ nudgeRun });
    await page.reviewItems.resolve({ ...ofItem('gate'), verdicts });
    // One call for the whole gate, with one line for each idea in the order of the verdicts.
    expect(nudgeRun.mock.calls).toEqual([
      [
        'run',
        expect.stringMatching(/^# Approve-ideas decisions\n- IDEA-1: approve\n- IDEA-2: deny\n\nProceed/),
        { ignoreBlockingReviewItemId: ['gate', 'guard'], deliveredAt: 'turn-start' },
      ],
    ]);
    const resolution = db.prepare(`SELECT resolution FROM review_items WHERE id = 'gate'`).pluck().get();
    // The stored resolution has to parse back into the same map, so the verdicts outlive the
    // message to the agent.
    expect(parseIdeaVerdictMap(resolution)).toEqual(verdicts);
  });

  test('keeps it open when it cannot be told, and hears of no half decision', async () => {
    file('gate', { source: 'agent:planner', payload });
    const nudgeRun = vi.fn(async () => ({ noOp: true, reason: 'blocked' }) as const);
    setReviewItemsDeps({ nudgeRun });
    // `IDEA-2` has no verdict, so the request fails before the agent is nudged at all.
    const half = { ...ofItem('gate'), verdicts: { 'IDEA-1': 'approve' } };
    await expect(page.reviewItems.resolve(half)).rejects.toMatchObject({ code: 'BAD_REQUEST' });
    expect(nudgeRun).not.toHaveBeenCalled();
    // Now the verdicts are complete but the nudge reports a no-op. Its reason reaches the person,
    // and the gate stays pending, so they can try again.
    await expect(page.reviewItems.resolve({ ...ofItem('gate'), verdicts })).rejects.toThrow(/blocked/);
    expect(ids(await page.reviewItems.list({ projectId: 1, status: 'pending' }))).toEqual(['gate']);
  });
});

test('all open calls of a run are decided at once, those of others are not', async () => {
  insertRun(db, { id: 'other' });
  const ask = { tool_name: 'Bash', tool_input_json: '{}', tool_use_id: 't' };
  for (const [id, run_id] of [
    ['a', 'run'],
    ['b', 'run'],
    ['c', 'other'],
  ])
    insertRow(db, 'approvals', { ...ask, id, run_id });
  expect(await page.approvals.approveRestOfRun({ runId: 'run' })).toEqual({ decided: 2 });
  // The call before has already decided `a` and `b`, so nothing is left to reject; `c` belongs to
  // another run and stays open.
  expect(await page.approvals.rejectRestOfRun({ runId: 'run' })).toEqual({ decided: 0 });
  expect(ids(await page.approvals.listPending())).toEqual(['c']);
});

test('the page answers a question and hears of the next one', async () => {
  insertRun(db, { id: 'asking' });
  const asked = [{ question: 'Go on?', header: '', multiSelect: false, options: [] }];
  // Not awaited here: the promise settles with the answer given further down, so waiting for it
  // now would hang the test.
  const answer = QuestionRouter.getInstance().requestQuestion('asking', 't', asked, () => {});
  const [open] = await page.questions.listPending();
  await page.questions.answer({ questionId: open!.id, answer: { answers: { 'Go on?': 'Yes' } } });
  expect(await answer).toEqual({ answers: { 'Go on?': 'Yes' } });

  const { signal } = new AbortController();
  const opts = {
    ctx: createContext({ db }),
    path: 'onQuestionCreated',
    type: 'subscription',
    signal,
  } as const;
  // Calls the procedure through tRPC's own dispatch, which takes the signal along. The
  // subscription needs no input, hence the undefined.
  const call = { ...opts, router: questionsRouter, getRawInput: async () => undefined, batchIndex: 0 };
  const events = (await callTRPCProcedure(call)) as AsyncIterable<unknown>;
  const created = events[Symbol.asyncIterator]();
  const next = created.next();
  const event = { question: open };
  // An emitter keeps nothing for late listeners, so the event may go out only once the pending
  // `next` has attached its listener.
  await eventually(() => questionEvents.listenerCount('created')).toBe(1);
  questionEvents.emit('created', event);
  expect((await next).value).toEqual(event);
  // Ends the stream by hand, since the signal is never aborted and the listener would otherwise
  // outlive the test.
  await created.return?.();
});
