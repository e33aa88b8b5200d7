/** Comments on a text, sent together to be worked in. A document has at most one such batch open. */
import { type FeedbackDocument, isDesignFeedbackAtype } from '../../../../shared/types/feedback';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { insertBatch, listBatches, requireBatch } from './batchTable';
import { addressComments, handBackComments, sendComments } from './comments';
import type { Written } from './feedbackChange';
import { FeedbackError, type FeedbackFields } from './feedbackOps';

const draftsOf = statement<[FeedbackDocument], { id: string }>(`
  SELECT id FROM feedback_comments
  WHERE run_id = @runId AND atype = @atype AND source_ref = @sourceRef AND status = 'draft'
  ORDER BY created_at, rowid`);

export function sendBatch(
  db: DatabaseLike,
  projectId: number,
  { runId, atype, sourceRef }: FeedbackFields<'send-batch'>,
  now: string,
): Written<'send-batch'> {
  const document = { runId, atype, sourceRef };
  if (isDesignFeedbackAtype(atype)) {
    throw new FeedbackError('invalid_atype', 'Comments on a prototype go to the session that designs it.');
  }
  if (listBatches(db, runId, atype, sourceRef).some(({ status }) => status === 'pending')) {
    throw new FeedbackError('busy', 'The document is being revised. Wait until that is done.');
  }
  const commentIds = draftsOf(db)
    .all(document)
    .map(({ id }) => id);
  if (commentIds.length === 0) throw new FeedbackError('no_comments', 'There is no comment to send.');
  const batch = insertBatch(db, projectId, document, { status: 'pending', sessionId: null, now });
  sendComments(db, commentIds, batch.batchId, now);
  return { result: { ...batch, commentIds }, changed: document };
}

const settle = statement<
  [{ id: string; status: 'applied' | 'failed'; error: string | null; appliedAt: string | null }]
>(`
  UPDATE feedback_batches SET status = @status, error = @error, applied_at = @appliedAt
  WHERE id = @id AND status = 'pending'`);

export function applyBatch(
  db: DatabaseLike,
  _projectId: number,
  { batchId }: FeedbackFields<'batch-applied'>,
  now: string,
): Written<'batch-applied'> {
  const batch = requireBatch(db, batchId);
  const row = { id: batchId, status: 'applied', error: null, appliedAt: now } as const;
  if (settle(db).run(row).changes === 0) return { result: { batchId, applied: false } };
  addressComments(db).run(now, batchId);
  return { result: { batchId, applied: true }, changed: batch };
}

export function failBatch(
  db: DatabaseLike,
  _projectId: number,
  { batchId, error }: FeedbackFields<'batch-failed'>,
): Written<'batch-failed'> {
  const batch = requireBatch(db, batchId);
  const row = { id: batchId, status: 'failed', error, appliedAt: null } as const;
  if (settle(db).run(row).changes === 0) return { result: { batchId, failed: false } };
  handBackComments(db).run(batchId);
  return { result: { batchId, failed: true }, changed: batch };
}
