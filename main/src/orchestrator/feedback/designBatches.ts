/** Comments on a page, on their way to the session that designs it. Only its agent can say that they are done. */
import {
  DESIGN_BATCH_INFLIGHT_STATUSES,
  type FeedbackBatchStatus,
  isDesignFeedbackAtype,
} from '../../../../shared/types/feedback';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { insertBatch, requireBatch } from './batchTable';
import { addressComments, handBackComments, requireDraft, sendComments } from './comments';
import type { Written } from './feedbackChange';
import { FeedbackError, type FeedbackFields } from './feedbackOps';

export function createDesignBatch(
  db: DatabaseLike,
  projectId: number,
  { runId, atype, sourceRef, sessionId, commentIds }: FeedbackFields<'create-design-batch'>,
  now: string,
): Written<'create-design-batch'> {
  const document = { runId, atype, sourceRef };
  if (!isDesignFeedbackAtype(atype)) {
    throw new FeedbackError('invalid_atype', 'Comments on a document are sent at the gate of its run.');
  }
  if (commentIds.length === 0) throw new FeedbackError('no_comments', 'There is no comment to send.');
  for (const id of commentIds) {
    const draft = requireDraft(db, projectId, id);
    if (draft.runId !== runId || draft.atype !== atype || draft.sourceRef !== sourceRef) {
      throw new FeedbackError('not_found', `feedback comment ${id} belongs to another document`);
    }
  }
  const { batchId } = insertBatch(db, projectId, document, { status: 'queued', sessionId, now });
  sendComments(db, commentIds, batchId, now);
  return { result: { batchId }, changed: document };
}

const DISPATCHABLE_FROM: readonly FeedbackBatchStatus[] = DESIGN_BATCH_INFLIGHT_STATUSES;

const openAttempt = statement<[attemptId: string, id: string]>(`
  UPDATE feedback_batches SET status = 'dispatching', current_attempt_id = ?, attempt_count = attempt_count + 1
  WHERE id = ?`);

/** Stored before the agent hears anything, so that a crash in between is noticed. */
export function recordDispatchAttempt(
  db: DatabaseLike,
  _projectId: number,
  { batchId, attemptId }: FeedbackFields<'record-dispatch-attempt'>,
): Written<'record-dispatch-attempt'> {
  const batch = requireBatch(db, batchId);
  if (!DISPATCHABLE_FROM.includes(batch.status)) {
    const message = `cannot open a dispatch attempt on a '${batch.status}' feedback batch (${batchId})`;
    throw new FeedbackError('invalid_transition', message);
  }
  openAttempt(db).run(attemptId, batchId);
  return { result: { batchId, attemptId, attemptCount: batch.attemptCount + 1 }, changed: batch };
}

/** Attempts and results have operations of their own. */
const TRANSITIONS: Partial<Record<FeedbackBatchStatus, readonly FeedbackBatchStatus[]>> = {
  queued: ['blocked', 'failed'],
  dispatching: ['dispatched', 'blocked', 'failed'],
  dispatched: ['blocked', 'failed'],
};

const move = statement<[Record<string, string | null>]>(`
  UPDATE feedback_batches SET status = @to, blocked_reason = @blockedReason, error = @error,
    dispatched_at = COALESCE(@dispatchedAt, dispatched_at)
  WHERE id = @batchId`);

export function transitionBatch(
  db: DatabaseLike,
  _projectId: number,
  { batchId, from, to, now, blockedReason = '', error = '' }: FeedbackFields<'transition-batch'>,
): Written<'transition-batch'> {
  const batch = requireBatch(db, batchId);
  if (batch.status !== from || !TRANSITIONS[from]?.includes(to)) {
    const message = `feedback batch ${batchId} is '${batch.status}' and cannot go from '${from}' to '${to}'`;
    throw new FeedbackError('invalid_transition', message);
  }
  move(db).run({
    batchId,
    to,
    blockedReason: to === 'blocked' ? blockedReason : null,
    error: to === 'failed' ? error : null,
    dispatchedAt: to === 'dispatched' ? now : null,
  });
  if (to !== 'dispatched') handBackComments(db).run(batchId);
  return { result: { batchId }, changed: batch };
}

const applyResult = statement<[Record<string, string | number>]>(`
  UPDATE feedback_batches SET status = 'applied', applied_at = @now, current_attempt_id = @attemptId,
    applied_prototype_revision = @prototypeRevision
  WHERE id = @batchId AND status IN ('dispatching', 'dispatched')`);

/** The first result counts, whichever attempt it answers: an agent may be late. */
export function applyBatchResult(
  db: DatabaseLike,
  _projectId: number,
  { batchId, attemptId, prototypeRevision, now: given }: FeedbackFields<'apply-batch-result'>,
  clock: string,
): Written<'apply-batch-result'> {
  const batch = requireBatch(db, batchId);
  const now = given ?? clock;
  const { changes } = applyResult(db).run({ batchId, attemptId, prototypeRevision, now });
  if (changes === 0) return { result: { batchId, applied: false } };
  addressComments(db).run(now, batchId);
  return { result: { batchId, applied: true }, changed: batch };
}
