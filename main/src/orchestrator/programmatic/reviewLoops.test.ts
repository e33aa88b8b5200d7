/*
 * Checks when a design goes round again after a review and what the agents, the supervisor and the
 * gate are told about it. Each test runs a scripted walk over the same small workflow, in which
 * the reviewer's answers come from a list. Laps are read off the order of the turns, and the
 * details off the recorded turns and gates.
 */
import { expect, test } from 'vitest';
import { agentStep, gateStep, scriptedWalk, workflowOf } from '../../../../test/builders/scriptedWalk';
import type { ReviewLoopDecision, ReviewLoopRequest } from './controllerTypes';

/**
 * Both the review and the gate loop back to `expand-spec`, so a lap can be asked for by the
 * reviewer or by a person. `epics` comes after both and marks the end of the rounds.
 */
const refine = workflowOf(
  agentStep('expand-spec'),
  agentStep('ui-prototype', { optional: true }),
  agentStep('adversarial-review', { optional: true, loopback: 'expand-spec' }),
  gateStep('approve-design', { optional: true, loopback: 'expand-spec' }),
  agentStep('epics'),
);
const LAP = 'expand-spec ui-prototype adversarial-review';

/**
 * For example, `review(1)` has one entry, `AR-1`, under the heading, while `review()` has the word
 * `None.` there.
 */
const review = (...ids: number[]) =>
  [
    '## Blocking',
    '',
    ...ids.map((id) => `#### AR-${id} — fault ${id}`),
    ...(ids.length ? [] : ['None.']),
  ].join('\n');
/**
 * Called without ids, this gives a review that blocks by its last line but lists no entry.
 */
const blocking = (...ids: number[]) => `${review(...ids)}\n\nREVIEW: BLOCKING`;
const clean = `${review()}\n\nREVIEW: CLEAN`;

test('a blocking review leads to one more lap, and only then do people see the design', async () => {
  const text = blocking(1);
  const walk = scriptedWalk(refine, { agents: { 'adversarial-review': [text, clean] } });
  await walk.run();
  expect(walk.order()).toBe(`${LAP} ${LAP} epics`);
  expect(walk.gates).toHaveLength(1);
  // The note holds just the blocking entries, while `reviewMarkdown` carries the whole answer.
  const revision = {
    gateStepId: 'adversarial-review',
    source: 'adversarial-review',
    round: 1,
    note: '#### AR-1 — fault 1',
    reviewMarkdown: text,
  };
  // Seven turns: three in the first lap know of no revision, three in the second carry it, and
  // `epics` is free of it again.
  const none = undefined;
  expect(walk.turns.map(({ gateRevision }) => gateRevision)).toEqual([
    ...[none, none, none],
    ...[revision, revision, revision],
    none,
  ]);
});

test('laps are limited', async () => {
  // The reviewer blocks every time. The walk makes the first lap and three more, then moves on
  // regardless.
  const walk = scriptedWalk(refine, { agents: { 'adversarial-review': [blocking(1)] } });
  await walk.run();
  expect(walk.order()).toBe(`${LAP} ${LAP} ${LAP} ${LAP} epics`);
});

// The columns are the reviewer's answer, the stored review and the expected laps. Two laps mean
// that the first review was taken as blocking.
test.each([
  ['an entry without the last line', review(1), undefined, 2],
  ['an empty section without it', review(), review(1), 1],
  ['nothing, with a stored review that blocks', '', review(1), 2],
  ['nothing, with a stored review that does not', null, review(), 1],
  ['nothing at all', null, undefined, 1],
  ['a verdict inside a code block', '```\nREVIEW: BLOCKING\n```', undefined, 1],
])('a reviewer who says %s', async (_, answer, stored, laps) => {
  const walk = scriptedWalk(refine, {
    agents: { 'adversarial-review': [answer, clean] },
    host: { readAdversarialReview: () => stored },
  });
  await walk.run();
  expect(walk.order().match(/expand-spec/g)).toHaveLength(laps);
});

test('each review counts only from the moment at which it began', async () => {
  let now = 0;
  const reads: unknown[] = [];
  const walk = scriptedWalk(refine, {
    agents: { 'adversarial-review': ['', clean] },
    gates: { 'approve-design': ['revise', 'approve'] },
    host: {
      // Every look at the clock moves it by 1000, so two reviews can never share a starting time.
      now: () => (now += 1000),
      readAdversarialReview: (bound) => {
        reads.push(bound?.reportedSinceMs);
        return reads.length < 3 ? review(1) : undefined;
      },
    },
  });
  await walk.run();
  // Both reads belong to the first review, whose answer was empty. The later ones answer for
  // themselves, and the store is not asked again.
  expect(reads).toEqual([2000, 2000]);
  // The second review began at 3000 and the third at 4000, and each gate carries the start of the
  // latest one.
  expect(walk.gates.map((gate) => gate.reviewReportedSinceMs)).toEqual([3000, 4000]);
  expect(walk.turns.filter((turn) => 'reviewReportedSinceMs' in turn)).toEqual([]);
  // The third review is told what people saw when they asked for it.
  expect(walk.turns.at(-2)?.gateRevision).toEqual({
    gateStepId: 'approve-design',
    round: 2,
    reviewReportedSinceMs: 3000,
  });
});

test('the supervisor steers a lap or ends the rounds', async () => {
  const requests: ReviewLoopRequest[] = [];
  const steering = {
    address: ['AR-1'],
    setAside: [{ id: 'AR-2', reason: 'taste' }],
    guidance: 'keep it small',
  };
  // Taken in order: the first request gets a steered lap, the second ends the rounds although the
  // review still blocks.
  const decisions: ReviewLoopDecision[] = [
    { verdict: 'loop', rationale: 'worth it', steering },
    { verdict: 'stop', rationale: 'good enough', setAside: [{ id: 'AR-3', reason: 'later' }] },
  ];
  const walk = scriptedWalk(refine, {
    agents: { 'adversarial-review': [blocking(), blocking(3)] },
    host: {
      // The reviewer may leave the entries to the stored document.
      readAdversarialReview: () => (requests.length === 0 ? review(1, 2) : review(3)),
      adviseReviewLoop: async (request) => {
        requests.push(request);
        return decisions[requests.length - 1];
      },
    },
  });
  await walk.run();
  expect(requests).toMatchObject([
    { round: 1, lapsUsed: 0, priorRounds: [], loopbackStepId: 'expand-spec' },
    {
      round: 2,
      lapsUsed: 1,
      priorRounds: [{ round: 1, blockingIds: ['AR-1', 'AR-2'], blockingTitles: ['fault 1', 'fault 2'] }],
    },
  ]);
  // Index 3 is the first turn of the second lap. It gets the supervisor's steering in place of the
  // full review text.
  expect(walk.turns[3]?.gateRevision).toMatchObject({ steering });
  expect(walk.turns[3]?.gateRevision).not.toHaveProperty('reviewMarkdown');
  expect(walk.gates).toMatchObject([
    { escalation: { loopStopRationale: 'good enough', setAsideIds: ['AR-3'] } },
  ]);
});

test('a gate that never opens ends the revision too', async () => {
  const seen: unknown[] = [];
  const walk = scriptedWalk(refine, {
    agents: { 'adversarial-review': [blocking(1), clean] },
    host: {
      now: () => 5,
      // Records what it was asked with and returns a reason, which keeps the gate closed.
      shouldSkipHumanGate: (_step, _runId, ctx) => (seen.push(ctx), 'no design surface to review'),
    },
  });
  await walk.run();
  expect(walk.gates).toEqual([]);
  expect(seen).toEqual([{ reviewReportedSinceMs: 5 }]);
  expect(walk.turns.at(-1)).not.toHaveProperty('gateRevision');
});

// The walk resumes at the gate, so it never saw the review begin. The time bound is then left out
// altogether, and an older review is not excluded.
test('a review from before a restart still counts at the gate', async () => {
  const walk = scriptedWalk(refine, {
    resumeFromStepId: 'approve-design',
    completedStepIds: ['expand-spec', 'ui-prototype', 'adversarial-review'],
  });
  await walk.run();
  expect(walk.gates[0]).not.toHaveProperty('reviewReportedSinceMs');
});
