/*
 * Checks the consults in which the supervisor advises on a gate, on blocking items and on another
 * round of review. Each goes through the same path: a prompt or digest is built from the request,
 * a loosely formed answer is parsed, and the decision is turned into a note for the person. The
 * cases concentrate on malformed answers and on foreign markdown that could break out of its
 * block. The constants are shared by the tests and are never changed; a variation is made by
 * spreading them into a new object.
 */
import { expect, test } from 'vitest';
import { parseAdversarialReviewDoc } from '../../adversarialReviewDoc';
import type { PendingBlockingItem } from '../gateTypes';
import type { BlockingItemDecision, GateEscalationRequest } from '../monitorTypes';
import {
  blockingItemsSummary,
  buildGateEscalationPrompt,
  choicesOfItem,
  digestBlockingItem,
  gateEscalationSummary,
  parseBlockingItems,
  parseGateEscalation,
} from './gateConsults';
import { buildReviewLoopPrompt, parseReviewLoopDecision, reviewLoopSummary } from './reviewLoopConsults';

const context = { runId: 'r', projectId: 1, workflowName: 'planner', worktreePath: '/tree' };
const history = { conversation: [], steps: [], lanes: [] };
/**
 * Kept out of `history` so that the last test can compare a prompt without deliverables to one
 * with them.
 */
const runDigest = {
  artifacts: [{ atype: 'project-brief', label: 'Brief', markdown: 'Tea' }],
  entities: [],
};

/**
 * The body opens a code fence and never closes it, so a three-backtick block around it would end
 * too early.
 */
const gate: GateEscalationRequest = {
  ...{ kind: 'gate', stepId: 'approve-idea', stepName: 'Approve idea', reviewItemId: 'ri-1' },
  ...{ title: 'Approve idea', body: '```\nApprove me.', reviewItems: [] },
};

// The same word is valid at one gate and not at another: "continue" belongs to the design gate and
// "approve" to the plain one. The last row is an answer that is not an object at all.
test.each([
  ['approve-idea', { action: 'recommend', choice: 'approve', rationale: ' Small. ' }, 'approve', 'Small.'],
  ['approve-idea', { action: 'recommend', choice: 'continue', rationale: '' }, undefined, '(none given)'],
  ['approve-design', { action: 'recommend', choice: 'approve' }, undefined, '(none given)'],
  ['approve-design', { action: 'recommend', choice: 'rerun', rationale: 'AR-1' }, 'rerun', 'AR-1'],
  ['approve-idea', 'approve', undefined, '(none given)'],
])('at %s, %j recommends %s', (stepId, answer, choice, rationale) => {
  // An undefined choice in the table stands for a downgrade to "pass", which still keeps the
  // rationale.
  const expected = choice ? { action: 'recommend', choice, rationale } : { action: 'pass', rationale };
  expect(parseGateEscalation(answer, stepId)).toEqual(expected);
});

test('a gate is put before the supervisor with all that led to it', () => {
  const ask = (more: Partial<GateEscalationRequest>) =>
    buildGateEscalationPrompt(context, history, { ...gate, ...more });
  // Four backticks are expected around a body that contains three.
  expect(ask({})).toContain('````markdown\n```\nApprove me.\n````');
  // A blank rationale and an empty list must add no heading, so the prompt equals the one without
  // any escalation.
  expect(ask({ escalation: { loopStopRationale: ' ', setAsideIds: [] } })).toBe(ask({}));
  const escalation = { setAsideIds: ['AR-1', 'AR-3'] };
  expect(ask({ escalation })).toContain('finding): AR-1, AR-3\n');
  // The anchor at the end proves that the placeholder rationale is not printed after the sentence.
  expect(gateEscalationSummary(gate, { action: 'pass', rationale: '(none given)' })).toMatch(
    /judgement call\.$/,
  );
});

const finding: PendingBlockingItem = {
  ...{ id: 'f1', kind: 'finding', source: null, severity: 'error', title: 'null deref', body: ' ' },
};

test('items that hold up a run, and what can be said of them', () => {
  // The blank body must give way to the placeholder sentence, and the null source must leave no
  // trace in the brackets.
  expect(digestBlockingItem(finding)).toMatch(
    /^### null deref\n- id: `f1` \(finding, error\)\n\n\(this item/,
  );
  expect(choicesOfItem({ kind: 'decision', source: 'gate:human-step:approve-design' })).toContain('rerun');
  const request = { kind: 'blocking-items' as const, items: [finding] };
  const nothing = '• Blocking review: 1 item still needs you — I had nothing to add. The run is parked.';
  expect(blockingItemsSummary(request, [])).toBe(nothing);
  // Only the first entry survives: the second has no action and the third is not an object. The
  // first lacks a rationale and gets the placeholder.
  const answer = { decisions: [{ reviewItemId: 'f1', action: 'resolve' }, { reviewItemId: 'f1' }, 'f1'] };
  const decisions: BlockingItemDecision[] = parseBlockingItems(answer);
  expect(decisions).toEqual([{ reviewItemId: 'f1', action: 'resolve', rationale: '(none given)' }]);
  expect(blockingItemsSummary(request, decisions).split('\n')).toEqual([
    '• Blocking review (1 item):',
    '  - resolving **null deref** — (none given)',
    expect.stringContaining('only if nobody answered first'),
  ]);
});

/**
 * Ends inside an open code fence, the case in which text after the review could be swallowed by
 * it.
 */
const reviewMarkdown = '## Blocking\n\n### AR-1 No tea\n\n### AR-2 No cup\n\n```\nStop here.';
const review = {
  ...{ stepId: 'adversarial-review', loopbackStepId: 'expand-spec', round: 2, lapsUsed: 1, maxLaps: 3 },
  ...{ reviewMarkdown, parsed: parseAdversarialReviewDoc(reviewMarkdown) },
  priorRounds: [{ round: 1, blockingIds: ['AR-1'], blockingTitles: [] }],
};

test('another round mends what is worth it, and what is named twice is mended', () => {
  // "ar 1" and "AR-1" count as one id, while "AR-9" is not in the review and 4 is not text, so one
  // address remains. "AR-1" is also set aside, but addressing wins; "AR-2" stays with a
  // placeholder for its blank reason.
  const decision = parseReviewLoopDecision(
    {
      verdict: 'loop',
      rationale: 'Close.',
      address: ['ar 1', 'AR-1', 'AR-9', 4],
      setAside: [{ id: 'AR-1' }, { id: 'AR-2', reason: ' ' }, { id: 'AR-9' }],
    },
    review,
  )!;
  const setAside = [{ id: 'AR-2', reason: '(no reason given)' }];
  expect(decision).toEqual({
    verdict: 'loop',
    rationale: 'Close.',
    steering: { address: ['AR-1'], setAside },
  });
  expect(reviewLoopSummary(review, decision)).toBe(
    '▶ Review round 2: revising again from `expand-spec` — address `AR-1`. Close.\n\nSet aside (to be filed as findings): `AR-2` ((no reason given))',
  );
  // A "loop" that names nothing to address is no decision.
  expect(parseReviewLoopDecision({ verdict: 'loop', rationale: 'Close.' }, review)).toBeUndefined();
});

test('the question about a round holds what the run has made, and the review stays in its block', () => {
  const prompt = buildReviewLoopPrompt(context, history, review);
  expect(prompt).toContain(`\`\`\`\`markdown\n${reviewMarkdown}\n\`\`\`\``);
  // The earlier round has an id but no title for it, so the digest must fill the gap.
  expect(prompt).toContain('- round 1: AR-1 (untitled)');
  expect(prompt).not.toContain('## Run deliverables');
  expect(buildReviewLoopPrompt(context, { ...history, runDigest }, review)).toContain('## Run deliverables');
});
