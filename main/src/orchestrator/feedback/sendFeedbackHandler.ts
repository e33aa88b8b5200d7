/*
 * Sends the draft comments on a document off as one batch and starts a revision for it, while the
 * run waits at a gate. The run, its open decisions and the idea are checked in turn, and each
 * check can refuse before anything is written. The router then records the batch, and the caller
 * gets its id and round without waiting for the revision. A launch that fails later reaches the
 * router as a failed batch, not the caller.
 */
import type { FeatureAnswer, FeatureRefusal } from '../../../../shared/types/featureAnswer';
import {
  type DocumentFeedbackAtype,
  FEEDBACK_PARKED_RUN_STATUSES,
  type FeedbackDocument,
} from '../../../../shared/types/feedback';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { FeedbackError, type FeedbackErrorCode, type FeedbackRouter } from '../feedbackRouter';
import { selectPendingBlockingReviewItems } from '../reviewItemListing';
import { listRunOwnedOrBatchIdeaIds } from '../runEntityOwnership';
import { selectRun } from '../workflowStore';

export interface DocumentRevision extends FeedbackDocument {
  atype: DocumentFeedbackAtype;
  projectId: number;
  batchId: string;
  round: number;
  /** What was open when the comments were sent. Once all of it is settled, nobody wants the revision any more. */
  gateReviewItemIds: string[];
}

export interface SendFeedbackDeps {
  db: DatabaseLike;
  feedbackRouter: Pick<FeedbackRouter, 'apply'>;
  launchRevision: (revision: DocumentRevision) => unknown;
}

export type SendFeedbackRefusal = 'not_found' | 'not_parked' | FeedbackErrorCode;

export type SendFeedbackAnswer = FeatureAnswer<
  { sent: true; batchId: string; round: number },
  SendFeedbackRefusal
>;

/**
 * Asks for changes to a document while its run waits at a gate. The gate stays open: the person reads the revised
 * text there, and decides then.
 */
export async function sendFeedbackHandler(
  document: FeedbackDocument & { atype: DocumentFeedbackAtype },
  { db, feedbackRouter, launchRevision }: SendFeedbackDeps,
): Promise<SendFeedbackAnswer> {
  const { runId, atype, sourceRef } = document;
  const run = selectRun(db, runId);
  if (!run) return refuse('not_found', 'The run is no longer there.');
  const { project_id: projectId, status } = run;
  const isParked = (FEEDBACK_PARKED_RUN_STATUSES as readonly string[]).includes(status);
  // Only decisions count. A parked run whose blocking items are all of another kind gives an empty
  // list and is refused as not_parked, just like a run that is not parked.
  const gateReviewItemIds = isParked
    ? selectPendingBlockingReviewItems(db, runId)
        .filter(({ kind }) => kind === 'decision')
        .map(({ id }) => id)
    : [];
  if (gateReviewItemIds.length === 0) {
    return refuse('not_parked', 'Changes can be asked for while the run waits for your decision.');
  }
  if (!listRunOwnedOrBatchIdeaIds(db, runId).includes(sourceRef)) {
    return refuse('not_found', 'The run does not work on that idea.');
  }
  try {
    const sent = await feedbackRouter.apply(projectId, { op: 'send-batch', runId, atype, sourceRef });
    const { batchId, round } = sent;
    const revision = { projectId, runId, batchId, atype, sourceRef, round, gateReviewItemIds };
    // Not awaited, so the answer does not wait for the revision. The launch is passed as a
    // function so that a throw at the call itself lands in the same catch as a rejected promise.
    void start(() => launchRevision(revision), { feedbackRouter, projectId, batchId });
    return { ok: true, sent: true, batchId, round };
  } catch (error) {
    // What the router refuses, such as busy or no_comments, becomes an answer with the same code.
    // Other errors stay exceptions for the caller.
    if (error instanceof FeedbackError) return refuse(error.code, error.message);
    throw error;
  }
}

/** A revision that never began would keep the document busy. */
async function start(
  launch: () => unknown,
  sent: { feedbackRouter: Pick<FeedbackRouter, 'apply'>; projectId: number; batchId: string },
): Promise<void> {
  const { feedbackRouter, projectId, batchId } = sent;
  try {
    await launch();
  } catch (error) {
    // Failing the batch puts its comments back to draft, so they can go out in a later round. If
    // the batch was applied in the meantime, the router leaves it as it is.
    await feedbackRouter.apply(projectId, { op: 'batch-failed', batchId, error: errorMessage(error) });
  }
}

function refuse(error: SendFeedbackRefusal, message: string): FeatureRefusal<SendFeedbackRefusal> {
  return { ok: false, error, message };
}
