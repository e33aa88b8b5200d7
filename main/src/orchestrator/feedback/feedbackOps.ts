import type {
  DesignFeedbackAtype,
  FeedbackAnchor,
  FeedbackBatchStatus,
  FeedbackDocument,
} from '../../../../shared/types/feedback';

/** What can be asked of the comments, and what each answers. */
export interface FeedbackOps {
  'create-comment': [FeedbackDocument & { anchor: FeedbackAnchor; body: string }, { commentId: string }];
  'update-comment': [{ commentId: string; body?: string; anchor?: FeedbackAnchor }, { commentId: string }];
  'delete-comment': [{ commentId: string }, { commentId: string }];

  'send-batch': [FeedbackDocument, { batchId: string; round: number; commentIds: string[] }];
  'batch-applied': [{ batchId: string }, { batchId: string; applied: boolean }];
  'batch-failed': [{ batchId: string; error: string }, { batchId: string; failed: boolean }];

  'create-design-batch': [CreateDesignBatch, { batchId: string }];
  'record-dispatch-attempt': [DispatchAttempt, DispatchAttempt & { attemptCount: number }];
  'transition-batch': [TransitionBatch, { batchId: string }];
  'apply-batch-result': [BatchResult, { batchId: string; applied: boolean }];
}

export type FeedbackOpName = keyof FeedbackOps;
export type FeedbackFields<Name extends FeedbackOpName> = FeedbackOps[Name][0];
export type FeedbackResult<Name extends FeedbackOpName> = FeedbackOps[Name][1];

export interface CreateDesignBatch extends FeedbackDocument {
  atype: DesignFeedbackAtype;
  sessionId: string;
  commentIds: readonly string[];
}

export interface DispatchAttempt {
  batchId: string;
  attemptId: string;
}

export interface TransitionBatch {
  batchId: string;
  from: FeedbackBatchStatus;
  to: FeedbackBatchStatus;
  /** ISO 8601. */
  now: string;
  /** For a batch that cannot be delivered; a person reads it. */
  blockedReason?: string;
  /** Why the delivery failed. */
  error?: string;
}

export interface BatchResult extends DispatchAttempt {
  /** Of the prototype, with the comments worked in. */
  prototypeRevision: number;
  now?: string;
}

export type FeedbackErrorCode =
  | 'not_found'
  | 'invalid_atype'
  | 'invalid_body'
  | 'invalid_anchor'
  | 'not_draft'
  | 'busy'
  | 'no_comments'
  | 'invalid_transition'
  | 'invalid_op';

/** A change that is refused. Nothing of it is written. */
export class FeedbackError extends Error {
  override readonly name = 'FeedbackError';

  constructor(
    readonly code: FeedbackErrorCode,
    message: string,
  ) {
    super(message);
  }
}
