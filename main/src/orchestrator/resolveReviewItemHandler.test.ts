/*
 * Puts decisions about inbox items through resolveReviewItem and checks what it returns, what is
 * stored on the item and what follows. Resolving and dismissing go to a real ReviewItemRouter on
 * the database of the backlog, so that transactions and refusals are the real ones. Resuming a run
 * and the side effects of a gate only leave a word in `effects`, which thereby shows their order.
 * Each test files an item, decides on it and may first replace one of the dependencies to make it
 * fail or look at the state at that moment.
 */
import type Database from 'better-sqlite3';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { parseIdeaVerdictMap, type ReviewItemPayload } from '../../../shared/types/reviews';
import { insertRow, insertRun, recordingLogger } from '../../../test/builders';
import { type Backlog, backlog } from '../../../test/builders/backlog';
import {
  parseApproveDesignsRefs,
  parseApproveIdeasRefs,
  type ResolveReviewItemDeps,
  type ReviewItemDecision,
  readApproveIdeasDecisionLines,
  renderApproveDesignsDecisions,
  resolveReviewItem,
} from './resolveReviewItemHandler';
import { ReviewItemRouter } from './reviewItemRouter';

let board: Backlog;
let db: Database.Database;
let runId: string;
/** What the decision brought about, in its order. */
let effects: string[];
let deps: ResolveReviewItemDeps;
/**
 * Shared by all tests and not emptied between them, so they look only at its last line.
 */
const logger = recordingLogger();

beforeEach(() => {
  board = backlog();
  db = board.db;
  runId = insertRun(db, { status: 'awaiting_review', workflow: 'planner' });
  effects = [];
  const inbox = ReviewItemRouter.initialize(db);
  deps = {
    db,
    logger,
    // `alongside` has to be passed on: it carries the changes that must be stored together with
    // the decision. The word is noted only once that has succeeded.
    applyReviewItemResolve: async (projectId, change, alongside) => {
      await inbox.applyReviewItem(projectId, { op: 'resolve', ...change }, alongside);
      effects.push('resolve');
    },
    // Leaves no word in `effects`, so a dismissal shows there as an empty list.
    applyReviewItemDismiss: (projectId, change) =>
      inbox.applyReviewItem(projectId, { op: 'dismiss', ...change }),
    // push returns the new length, so this notes the call and reports a resumed run in one
    // expression.
    maybeResumeRun: () => effects.push('resume') > 0,
    applyGateSideEffects: async ({ stepId, decision }) => void effects.push(`${stepId}: ${decision}`),
  };
});

/**
 * Any column given replaces the default, because it is spread last. The payload is kept apart
 * since it is stored as JSON.
 */
function file(
  given: { source?: string; kind?: string; payload?: ReviewItemPayload; [column: string]: unknown } = {},
) {
  const { payload, ...columns } = given;
  const item = { id: 'item', project_id: 1, run_id: runId, kind: 'decision', title: 'T', blocking: 1 };
  insertRow(db, 'review_items', {
    ...item,
    payload_json: payload ? JSON.stringify(payload) : null,
    ...columns,
  });
}

/**
 * Project 1 and 'item' are defaults, which a test can override because the decision is spread
 * last.
 */
const decide = (decision: Partial<ReviewItemDecision> = {}) =>
  resolveReviewItem({ projectId: 1, reviewItemId: 'item', ...decision }, deps);
const stored = () => db.prepare('SELECT status, resolution, resolved_by FROM review_items').get();

// Each row holds the source, the decision, the text to be stored and the effects in order. A
// remark is trimmed and put behind the outcome, so ' shorter ' becomes 'revise: shorter'. A
// rejection is stored like the others but does not resume the run.
test.each([
  ['gate:human-step:approve-idea', { outcome: 'approve' }, 'approve', ['resolve', 'resume']],
  [
    'gate:human-step:approve-idea',
    { outcome: 'revise', resolution: ' shorter ' },
    'revise: shorter',
    ['resolve', 'resume'],
  ],
  ['gate:human-step:approve-idea', { outcome: 'reject' }, 'reject', ['resolve']],
  ['agent:planner', { resolution: 'done' }, 'done', ['resolve', 'resume']],
] as const)('a decision about "%s": %j', async (source, decision, resolution, expected) => {
  file({ source });
  const outcome = 'outcome' in decision ? { outcome: decision.outcome } : {};
  expect(await decide(decision)).toEqual({
    ok: true,
    reviewItemId: 'item',
    resumed: expected.some((effect) => effect === 'resume'),
    gateStepId: source.startsWith('gate') ? source.replace('gate:human-step:', '') : null,
    ...outcome,
  });
  // No entry names a gate step here, so these decisions have not called applyGateSideEffects.
  expect(effects).toEqual(expected);
  expect(stored()).toEqual({ status: 'resolved', resolution, resolved_by: 'user' });
});

describe('the gate of a plan', () => {
  let brokenDown: string;
  let epic: string;

  beforeEach(async () => {
    // Only the first of the two ideas has an epic, so a rejection may mark only that one as
    // undone.
    brokenDown = await board.add('idea', { runId });
    await board.add('idea', { runId });
    epic = await board.add('epic', { runId, originatingIdeaId: brokenDown });
    file({ source: 'gate:human-step:approve-plan' });
  });
  const parts = () =>
    db.prepare('SELECT idea_id, component, state FROM idea_components ORDER BY component').raw().all();
  // An epic that has been deleted gives no row and so counts as not on the board.
  const isOnBoard = () =>
    db.prepare('SELECT approved_at IS NOT NULL FROM epics WHERE id = ?').pluck().get(epic) === 1;

  test('puts it on the board before the run goes on', async () => {
    // Answers with the state of the board at the moment of resuming, so `resumed: true` proves
    // that the epic was approved before that.
    deps.maybeResumeRun = () => isOnBoard();
    expect(await decide({ outcome: 'approve' })).toMatchObject({ ok: true, resumed: true });
    expect(parts()).toEqual([]);
  });

  test('leaves the ideas of a rejected one to be broken down anew', async () => {
    expect(await decide({ outcome: 'reject' })).toMatchObject({ ok: true, resumed: false });
    const undone = [
      [brokenDown, 'epics', 'incomplete'],
      [brokenDown, 'stories', 'incomplete'],
    ];
    // The epic is deleted, and the idea it came from has its epics and stories marked as still to
    // be done. The idea without an epic gets no rows.
    expect([parts(), board.item(epic)]).toEqual([undone, null]);
    // A second rejection must not touch a newer plan.
    const newer = await board.add('epic', { runId, originatingIdeaId: brokenDown });
    // The item is already resolved, so the second decision is refused and the epic added since
    // then stays.
    expect(await decide({ outcome: 'reject' })).toMatchObject({ ok: false, reason: 'invalid_status' });
    expect(board.item(newer)).toMatchObject({ id: newer });
  });

  test.each(['approve', 'reject'] as const)(
    'stands open with its plan untouched when the program ends over the answer "%s"',
    async (outcome) => {
      // Makes the update of the item fail, as if the program had ended in the middle. The changes
      // to the plan must then be undone with it: an approval would otherwise show in isOnBoard(),
      // a rejection in parts().
      db.exec(
        `CREATE TRIGGER cut_off BEFORE UPDATE ON review_items BEGIN SELECT RAISE(ABORT, 'cut off'); END`,
      );
      await expect(decide({ outcome })).rejects.toThrow('cut off');
      expect([stored(), isOnBoard(), parts()]).toMatchObject([{ status: 'pending' }, false, []]);
    },
  );
});

test('to stop waiting for a limit dismisses the pause', async () => {
  file({ source: 'gate:systemic-pause:build' });
  // At a pause, 'reject' dismisses the item with a text of its own instead of resolving it as
  // 'reject', and the run is not resumed.
  expect(await decide({ outcome: 'reject' })).toMatchObject({ ok: true, resumed: false });
  expect([stored(), effects]).toEqual([
    { status: 'dismissed', resolution: 'stop waiting', resolved_by: 'user' },
    [],
  ]);
});

describe('a gate about several ideas', () => {
  // The number and the empty string are skipped, so the gate is about two ideas and two verdicts
  // are enough.
  const payload = { kind: 'decision', gate: 'approve-ideas', ideaRefs: ['IDEA-1', 3, '', 'IDEA-2'] };
  const verdicts = { 'IDEA-2': 'approve', 'IDEA-1': 'deny' };

  test('stores a verdict on each', async () => {
    file({ source: 'agent:planner', payload });
    // The source names an agent and no step, hence the null. What makes this a gate is `gate` in
    // the payload.
    expect(await decide({ verdicts })).toMatchObject({ ok: true, gateStepId: null, resumed: true });
    const { resolution } = stored() as { resolution: string };
    expect(parseIdeaVerdictMap(resolution)).toEqual(verdicts);
    // The side effects come between storing and resuming. They are told 'approve' although one of
    // the two ideas was denied.
    expect(effects).toEqual(['resolve', 'approve-ideas: approve', 'resume']);
    // The lines follow the order in which the verdicts were given, not that of ideaRefs.
    expect(readApproveIdeasDecisionLines(db, runId)).toBe('- IDEA-2: approve\n- IDEA-1: deny');
  });

  // The map must name each idea of the gate, no other, and only with one of the two words. Each
  // row breaks one of these rules.
  test.each([
    [{}, /verdict map is empty/],
    [{ 'IDEA-1': 'deny' }, /missing a decision for batch idea 'IDEA-2'/],
    [{ ...verdicts, 'IDEA-9': 'deny' }, /idea 'IDEA-9' which is not in this batch gate/],
    [{ ...verdicts, 'IDEA-1': 'maybe' }, /must be 'approve' or 'deny' \(got 'maybe'\)/],
  ])('refuses %j', async (given, message) => {
    file({ source: 'agent:planner', payload });
    const refused = { ok: false, reason: 'invalid_payload', message: expect.stringMatching(message) };
    expect(await decide({ verdicts: given })).toEqual(refused);
    // The check comes before anything is stored, so the item can still be decided properly.
    expect(stored()).toMatchObject({ status: 'pending' });
    expect(readApproveIdeasDecisionLines(db, runId)).toBeNull();
  });

  test('takes verdicts only where they are asked for, each kind its own', async () => {
    // Without a payload there is no list of ideas to hold the verdicts against, so they are
    // refused.
    file({ source: 'agent:planner' });
    expect(await decide({ verdicts })).toMatchObject({ reason: 'invalid_payload' });
    expect([
      parseApproveIdeasRefs(JSON.stringify(payload)),
      parseApproveDesignsRefs(JSON.stringify(payload)),
    ]).toEqual([['IDEA-1', 'IDEA-2'], []]);
    // Here the lines follow the list of refs, so IDEA-1 comes first although the verdicts begin
    // with IDEA-2.
    expect(renderApproveDesignsDecisions(['IDEA-1', 'IDEA-2'], verdicts)).toMatch(
      /^# Approve-designs decisions\n- IDEA-1: deny\n- IDEA-2: approve\n\nProceed with the APPROVED designs only/,
    );
  });
});

describe('what an agent waits for is answered, not settled', () => {
  test.each([
    ['an open question', { source: 'question' }, /open question/],
    ['a question whose agent is gone', { source: 'ask-user-question-recovery' }, /waits for its answer/],
    [
      'a tool call',
      { kind: 'permission', payload: { kind: 'permission', approvalId: 'ask' } },
      /allow or deny/,
    ],
  ])('%s', async (_, item, message) => {
    // Both rows are there in all three cases; the item filed below determines which of them the
    // decision is about.
    insertRow(db, 'questions', { id: 'q', run_id: runId, tool_use_id: 't', questions_json: '[]' });
    insertRow(db, 'approvals', {
      id: 'ask',
      run_id: runId,
      tool_name: 'Bash',
      tool_input_json: '{}',
      tool_use_id: 't',
    });
    file(item);
    const refused = { ok: false, reason: 'invalid_status', message: expect.stringMatching(message) };
    expect(await decide({ outcome: 'approve' })).toEqual(refused);
    // A refused decision must leave the item open, or the agent would go on waiting for an answer
    // that nobody could find in the inbox.
    expect([stored(), effects]).toMatchObject([{ status: 'pending' }, []]);
  });
});

test('a run that has come to its end is not woken, and neither is one that did not wait', async () => {
  file();
  // Stops the resuming although the item blocks its run. The second item is the reverse: nothing
  // speaks against waking the run, but the item was not blocking.
  deps.wouldStrandEndedWalk = () => true;
  expect(await decide({ resolution: 'done' })).toMatchObject({ resumed: false });
  file({ id: 'second', blocking: 0 });
  deps.wouldStrandEndedWalk = () => false;
  expect(await decide({ reviewItemId: 'second' })).toMatchObject({ resumed: false });
  // The item exists, but in project 1, so project 2 is told that there is none.
  expect(await decide({ projectId: 2 })).toMatchObject({ ok: false, reason: 'not_found' });
});

test('what follows from a decision may fail, the decision itself may not', async () => {
  // Runs after the decision has been stored, so its failure is only logged and the result stays
  // ok.
  deps.applyGateSideEffects = () => Promise.reject(new Error('no prototype'));
  file({ source: 'agent:planner', payload: { kind: 'decision', gate: 'approve-design' } });
  expect(await decide({ outcome: 'approve' })).toMatchObject({ ok: true });
  expect(logger.lines.at(-1)).toMatch(/no prototype/);
  // The item is resolved by now, yet the call still reaches this function, whose failure must come
  // through to the caller because nothing was stored.
  deps.applyReviewItemResolve = vi.fn(() => Promise.reject(new Error('disk full')));
  await expect(decide()).rejects.toThrow('disk full');
});

test('the log tells where a gate was rejected that others would go back from', async () => {
  insertRow(db, 'workflow_revisions', { workflow_id: 'wf-planner', spec_hash: 'none', spec_json: '{}' });
  file({ source: 'gate:human-step:approve-design' });
  await decide({ outcome: 'reject', surface: 'queue' });
  // The line has to name the step, the surface from which the decision came and the item.
  expect(logger.lines.at(-1)).toMatch(/gate 'approve-design'.*surface=queue.*item/);
});
