/*
 * Drives the feedback router against a migrated database and follows comments from draft to sent,
 * and from there to addressed or back to draft. Comments on a text travel by send-batch and end
 * with batch-applied or batch-failed, while those on a page travel in design batches with dispatch
 * attempts. Before each test the database, its one run and the router are set up anew. Outcomes
 * are mostly compared as short strings of body or round and status.
 */
import type Database from 'better-sqlite3';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { FeedbackAnchor, FeedbackAtype, FeedbackChangedEvent } from '../../../shared/types/feedback';
import { insertRun, migratedDatabase } from '../../../test/builders';
import { FeedbackRouter } from './feedbackRouter';
import { feedbackEvents, feedbackProjectChannel } from './rpc/events';

let db: Database.Database;
let router: FeedbackRouter;
beforeEach(() => {
  db = migratedDatabase();
  insertRun(db, { id: 'run' });
  router = FeedbackRouter.initialize(db);
});

const quote: FeedbackAnchor = { quote: 'Export', occurrence: 0, bodyHash: 'h' };
const rung = { tag: 'button', designId: 'export', label: null };
const element: FeedbackAnchor = {
  kind: 'element',
  designId: 'export',
  ancestorStack: [rung],
  pickedIndex: 0,
};
const spec = { runId: 'run', atype: 'idea-spec', sourceRef: 'ide' } as const;
const page = { runId: 'run', atype: 'ui-prototype', sourceRef: 'ide' } as const;

async function comment(body: string, document: typeof spec | typeof page = spec): Promise<string> {
  // Compared by identity: only the spec constant itself gets the quote. A copy of it would get the
  // element, which a text refuses.
  const anchor = document === spec ? quote : element;
  return (await router.apply(1, { op: 'create-comment', ...document, anchor, body })).commentId;
}
/**
 * Comments come first and batches after them, as in "one draft" and then "1 failed". The filter is
 * run and atype, not sourceRef.
 */
const states = (document: { runId: string; atype: string } = spec) => [
  ...router.listComments('run', document.atype).map(({ body, status }) => `${body} ${status}`),
  ...router.listBatches('run', document.atype).map(({ round, status }) => `${round} ${status}`),
];

test('comments on a text are sent in rounds, and come back from a round that failed', async () => {
  const heard: FeedbackChangedEvent[] = [];
  const keep = (event: FeedbackChangedEvent) => void heard.push(event);
  feedbackEvents.on(feedbackProjectChannel(1), keep);
  // The emitter is shared by the whole module, so a listener left on it would go on hearing the
  // tests that follow.
  onTestFinished(() => void feedbackEvents.off(feedbackProjectChannel(1), keep));

  // The blanks around the word are there to be trimmed: the states below expect "one".
  const one = await comment('  one ');
  const first = await router.apply(1, { op: 'send-batch', ...spec });
  expect(first).toMatchObject({ round: 1, commentIds: [one] });
  const two = await comment('two');
  await expect(router.apply(1, { op: 'send-batch', ...spec })).rejects.toMatchObject({ code: 'busy' });
  // This comment belongs to the pending round 1 and is locked with it. "two" was written after the
  // sending, so it is still a draft, but it cannot be sent while round 1 is open.
  const edit = router.apply(1, { op: 'update-comment', commentId: one, body: 'x' });
  await expect(edit).rejects.toMatchObject({ code: 'not_draft' });

  await router.apply(1, { op: 'batch-failed', batchId: first.batchId, error: 'no answer' });
  expect(states()).toEqual(['one draft', 'two draft', '1 failed']);
  await router.apply(1, { op: 'update-comment', commentId: one, body: 'ONE' });
  await router.apply(1, { op: 'delete-comment', commentId: two });
  const { batchId } = await router.apply(1, { op: 'send-batch', ...spec });
  expect(await router.apply(1, { op: 'batch-applied', batchId })).toEqual({ batchId, applied: true });
  // The batch is already applied, so a late failure answers false instead of throwing, and the
  // comment stays addressed.
  const late = await router.apply(1, { op: 'batch-failed', batchId, error: 'late' });
  expect(late).toEqual({ batchId, failed: false });
  expect(states()).toEqual(['ONE addressed', '1 failed', '2 applied']);
  await expect(router.apply(1, { op: 'send-batch', ...spec })).rejects.toMatchObject({ code: 'no_comments' });
  // Eight changes took effect: two creations, two sendings, one failure, one edit, one deletion
  // and one application. The three refused calls and the late failure emit nothing.
  expect(heard).toHaveLength(8);
  expect(heard.at(-1)).toMatchObject({ ...spec, projectId: 1, comments: [{ status: 'addressed' }] });
});

// The ancestor stack of the element holds one entry, so 0 is its only valid pickedIndex and 1
// points past the end. An occurrence has to be a whole number, which 0.5 is not.
test.each<[string, FeedbackAtype, FeedbackAnchor, string, string]>([
  ['no words', 'idea-spec', quote, '  ', 'invalid_body'],
  ['words on a page', 'ui-prototype', quote, 'x', 'invalid_anchor'],
  ['an element in a text', 'idea-spec', element, 'x', 'invalid_anchor'],
  ['an element out of reach', 'ui-prototype', { ...element, pickedIndex: 1 }, 'x', 'invalid_anchor'],
  ['half a word', 'idea-spec', { ...quote, occurrence: 0.5 }, 'x', 'invalid_anchor'],
  ['another kind of document', 'generic' as FeedbackAtype, quote, 'x', 'invalid_atype'],
])('a comment on %s is refused', async (_, atype, anchor, body, code) => {
  const change = { op: 'create-comment', runId: 'run', atype, sourceRef: 'ide', anchor, body } as const;
  await expect(router.apply(1, change)).rejects.toMatchObject({ code });
  expect(router.listComments('run')).toEqual([]);
});

test('a damaged comment hides no other', async () => {
  const damaged = await comment('one');
  await comment('two');
  // A lone brace is not valid JSON. The listing has to skip that row and still return the other,
  // not throw.
  db.prepare('UPDATE feedback_comments SET anchor_json = ? WHERE id = ?').run('{', damaged);
  expect(states()).toEqual(['two draft']);
});

test('comments on a page are done when its agent says so, whichever attempt it answers', async () => {
  const commentIds = [await comment('bigger', page)];
  const { batchId } = await router.createDesignBatch({ projectId: 1, sessionId: 's', ...page, commentIds });
  const result = { batchId, attemptId: 'a1', prototypeRevision: 9 };
  // No attempt has been recorded yet, so a result naming a1 matches nothing and is not applied.
  expect(await router.applyBatchResult(result)).toMatchObject({ applied: false });
  await router.recordDispatchAttempt({ batchId, attemptId: 'a1' });
  const accepted = {
    batchId,
    from: 'dispatching',
    to: 'dispatched',
    now: '2027-01-01T00:00:00.000Z',
  } as const;
  await router.transitionBatch(accepted);
  // The batch has already left dispatching, so the same step no longer starts from the state it
  // names.
  await expect(router.transitionBatch(accepted)).rejects.toMatchObject({ code: 'invalid_transition' });
  // A second attempt is now the latest, yet the result of a1 below still settles the batch.
  // Afterwards the count stays at 2 and the current attempt is a1, the one that answered.
  await router.recordDispatchAttempt({ batchId, attemptId: 'a2' });
  expect(await router.applyBatchResult(result)).toMatchObject({ applied: true });
  expect(await router.applyBatchResult(result)).toMatchObject({ applied: false });
  expect(router.listBatches('run')).toMatchObject([
    { status: 'applied', attemptCount: 2, currentAttemptId: 'a1', appliedPrototypeRevision: 9 },
  ]);
  expect(states(page)).toEqual(['bigger addressed', '1 applied']);
});

test('comments on a page come back when they cannot be delivered', async () => {
  const commentIds = [await comment('bigger', page)];
  const batch = { projectId: 1, sessionId: 's', ...page };
  const { batchId } = await router.createDesignBatch({ ...batch, commentIds });
  await expect(router.createDesignBatch({ ...batch, commentIds })).rejects.toMatchObject({
    code: 'not_draft',
  });
  // The comment exists and is a draft, but it belongs to the text, so for a batch of the page it
  // is not found.
  const foreign = [await comment('on the text')];
  await expect(router.createDesignBatch({ ...batch, commentIds: foreign })).rejects.toMatchObject({
    code: 'not_found',
  });
  const blocked = { batchId, from: 'queued', to: 'blocked', now: '', blockedReason: 'closed' } as const;
  await router.transitionBatch(blocked);
  expect(states(page)).toEqual(['bigger draft', '1 blocked']);
});

test('a start gives back the comments of revisions that were cut off, and of no others', async () => {
  await comment('text');
  await router.apply(1, { op: 'send-batch', ...spec });
  const commentIds = [await comment('bigger', page)];
  await router.createDesignBatch({ projectId: 1, sessionId: 's', ...page, commentIds });
  // Only the round of the text is pending in the sense of the sweep. The queued design batch keeps
  // its comment as sent and adds nothing to the count.
  expect(await router.sweepInterruptedBatches()).toBe(1);
  expect(states()).toEqual(['text draft', '1 failed']);
  expect(states(page)).toEqual(['bigger sent', '1 queued']);
});
