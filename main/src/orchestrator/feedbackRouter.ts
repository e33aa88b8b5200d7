/*
 * Takes changes to comments and batches, runs each as one transaction in the queue of its project,
 * and tells listeners about it afterwards. Apply picks the writer for the operation from a table;
 * the methods for design batches are thin ways into it, and three of them first look up the
 * project from the batch. Reads go straight to the database and do not wait for the queue. The
 * sweep at the start settles the batches that were still pending, through the same path.
 */
import type {
  FeedbackBatch,
  FeedbackChangedEvent,
  FeedbackComment,
  FeedbackDocument,
} from '../../../shared/types/feedback';
import type { DatabaseLike } from '../../../shared/types/seams';
import { SerialQueues } from '../utils/serialQueues';
import { hasRevision, listBatches, requireBatch, selectPendingBatches } from './feedback/batchTable';
import { createComment, deleteComment, listComments, updateComment } from './feedback/comments';
import {
  applyBatchResult,
  createDesignBatch,
  recordDispatchAttempt,
  transitionBatch,
} from './feedback/designBatches';
import { applyBatch, failBatch, sendBatch } from './feedback/documentBatches';
import type { Written } from './feedback/feedbackChange';
import {
  type BatchResult,
  type CreateDesignBatch,
  type DispatchAttempt,
  FeedbackError,
  type FeedbackFields,
  type FeedbackOpName,
  type FeedbackResult,
  type TransitionBatch,
} from './feedback/feedbackOps';
import { emitGuarded, feedbackEvents, feedbackProjectChannel } from './rpc/events';

export type { FeedbackErrorCode } from './feedback/feedbackOps';
export { FeedbackError };

/**
 * Keyed by operation name, so a name added to FeedbackOpName does not compile until it has a
 * writer here. Each writer returns its result and, if something changed, the document concerned.
 */
const WRITES: {
  [Name in FeedbackOpName]: (
    db: DatabaseLike,
    projectId: number,
    fields: FeedbackFields<Name>,
    now: string,
  ) => Written<Name>;
} = {
  'create-comment': createComment,
  'update-comment': updateComment,
  'delete-comment': deleteComment,
  'send-batch': sendBatch,
  'batch-applied': applyBatch,
  'batch-failed': failBatch,
  'create-design-batch': createDesignBatch,
  'record-dispatch-attempt': recordDispatchAttempt,
  'transition-batch': transitionBatch,
  'apply-batch-result': applyBatchResult,
};

/** The one writer of comments and of what becomes of them. The changes of a project run one after the other. */
export class FeedbackRouter {
  private static instance: FeedbackRouter | undefined;
  private readonly queues = new SerialQueues<number>();

  private constructor(private readonly db: DatabaseLike) {}

  static initialize(db: DatabaseLike): FeedbackRouter {
    // A second call replaces the instance, and the new one has queues of its own. References taken
    // earlier keep the old router.
    FeedbackRouter.instance = new FeedbackRouter(db);
    return FeedbackRouter.instance;
  }

  static getInstance(): FeedbackRouter {
    if (FeedbackRouter.instance) return FeedbackRouter.instance;
    throw new Error('FeedbackRouter has not been initialized.');
  }

  apply<Name extends FeedbackOpName>(
    projectId: number,
    change: { op: Name } & FeedbackFields<Name>,
  ): Promise<FeedbackResult<Name>> {
    return this.queues.of(projectId).add(() => {
      // The types do not hold at runtime. Looking only at own keys also keeps out inherited names
      // such as "toString", which a plain lookup would find.
      if (!Object.hasOwn(WRITES, change.op)) {
        throw new FeedbackError('invalid_op', `Comments know no operation "${change.op}".`);
      }
      // Taken when the change gets its turn, not when it was queued, so the times follow the order
      // of the writes.
      const now = new Date().toISOString();
      const write = WRITES[change.op];
      // A throw in the writer rolls back all it wrote, rejects the promise and skips the event.
      const { result, changed } = this.db.transaction(() => write(this.db, projectId, change, now))();
      // Only after the commit, so that listeners are sent what is really stored. A change without
      // effect, such as a failure for a batch already applied, emits nothing.
      if (changed) this.emitChange(projectId, changed);
      return result;
    });
  }

  createDesignBatch({ projectId, ...batch }: CreateDesignBatch & { projectId: number }) {
    return this.apply(projectId, { op: 'create-design-batch', ...batch });
  }

  /**
   * Being async turns a throw from the project lookup into a rejected promise, so callers have one
   * way to handle errors.
   */
  async recordDispatchAttempt(attempt: DispatchAttempt) {
    return this.apply(this.requireBatchProjectId(attempt), { op: 'record-dispatch-attempt', ...attempt });
  }

  async transitionBatch(transition: TransitionBatch) {
    return this.apply(this.requireBatchProjectId(transition), { op: 'transition-batch', ...transition });
  }

  async applyBatchResult(result: BatchResult) {
    return this.apply(this.requireBatchProjectId(result), { op: 'apply-batch-result', ...result });
  }

  listComments(runId: string, atype?: string, sourceRef?: string): FeedbackComment[] {
    return listComments(this.db, runId, atype, sourceRef);
  }

  listBatches(runId: string, atype?: string, sourceRef?: string): FeedbackBatch[] {
    return listBatches(this.db, runId, atype, sourceRef);
  }

  /** Once at the start: nobody revises these documents any more. Answers how many rounds have to be sent again. */
  async sweepInterruptedBatches(): Promise<number> {
    const error = 'interrupted by app restart — resend to retry';
    let swept = 0;
    // The whole list is read before the first change, because the loop settles the very rows that
    // the query selects.
    for (const batch of selectPendingBatches(this.db).all()) {
      const { id: batchId, projectId } = batch;
      // The revision is there and only the closing step is missing, so the batch counts as applied
      // and nobody has to send it again.
      if (hasRevision(this.db, batch)) {
        await this.apply(projectId, { op: 'batch-applied', batchId });
        continue;
      }
      const { failed } = await this.apply(projectId, { op: 'batch-failed', batchId, error });
      // False when the batch was settled by other means before its turn came, and then there is
      // nothing to send again.
      if (failed) swept += 1;
    }
    return swept;
  }

  private requireBatchProjectId({ batchId }: { batchId: string }): number {
    return requireBatch(this.db, batchId).projectId;
  }

  private emitChange(projectId: number, { runId, atype, sourceRef }: FeedbackDocument): void {
    // Carries the full lists of the document rather than the single change, so a listener can
    // replace what it holds.
    const event: FeedbackChangedEvent = {
      ...{ projectId, runId, atype, sourceRef },
      comments: this.listComments(runId, atype, sourceRef),
      batches: this.listBatches(runId, atype, sourceRef),
    };
    emitGuarded(feedbackEvents, feedbackProjectChannel(projectId), event);
  }
}
