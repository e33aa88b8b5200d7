import { EventEmitter } from 'node:events';
import type { ReviewItem, ReviewItemChangedEvent } from '../../../shared/types/reviews';
import type { DatabaseLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';
import { SerialQueues } from '../utils/serialQueues';
import type { StoredEvent } from './entityEvents';
import {
  type CreateReviewItem,
  type ReviewItemChange,
  ReviewItemError,
  type SetSelectedReviewItems,
  type SingleReviewItemChange,
  type WrittenChange,
  writeReviewItemChange,
} from './inbox/reviewItemChanges';
import { type ReviewItemRow, readReviewItemRow, toReviewItem } from './inbox/reviewItemTable';
import { emitGuarded } from './rpc/events';

export type {
  CreateReviewItem,
  DismissReviewItem,
  ResolveReviewItem,
  ReviewItemChange,
  ReviewItemErrorCode,
} from './inbox/reviewItemChanges';
export { ReviewItemError };

/** One channel per project, each with the committed changes of its items in their order. */
export const reviewItemChangeEvents = new EventEmitter().setMaxListeners(0);

export function reviewItemProjectChannel(projectId: number): string {
  return `review-items-project-${projectId}`;
}

/**
 * What a decision brings about elsewhere, stored together with it or not at all. The function it answers tells of that
 * after the commit, before anybody hears of the decision.
 */
export type Alongside = () => () => Promise<void>;

export interface ReviewItemResult {
  reviewItemId: string;
  event: StoredEvent;
}

/**
 * The one writer of inbox items, but for those that share a transaction with something else (see
 * reviewItemListing.ts). The changes of a project run one after the other. It never touches a run: whether one
 * may go on is for the caller to ask next.
 */
export class ReviewItemRouter {
  private static instance: ReviewItemRouter | undefined;
  private readonly queues = new SerialQueues<number>();

  private constructor(private readonly db: DatabaseLike) {}

  static initialize(db: DatabaseLike): ReviewItemRouter {
    ReviewItemRouter.instance = new ReviewItemRouter(db);
    return ReviewItemRouter.instance;
  }

  static getInstance(): ReviewItemRouter {
    if (ReviewItemRouter.instance) return ReviewItemRouter.instance;
    throw new Error('ReviewItemRouter has not been initialized.');
  }

  static shapeRow(row: ReviewItemRow): ReviewItem {
    return toReviewItem(row);
  }

  /** When it resolves, the change is stored and every listener has seen it. */
  applyReviewItem(
    projectId: number,
    change: SingleReviewItemChange,
    alongside?: Alongside,
  ): Promise<ReviewItemResult>;
  applyReviewItem(projectId: number, change: SetSelectedReviewItems): Promise<ReviewItemResult[]>;
  async applyReviewItem(
    projectId: number,
    change: ReviewItemChange,
    alongside?: Alongside,
  ): Promise<ReviewItemResult | ReviewItemResult[]> {
    const { results, told } = await this.inProjectOrder(projectId, () =>
      this.write(projectId, change, alongside),
    );
    await told;
    return change.op === 'set-selected' ? results : results[0]!;
  }

  /** The item that is already open for this source, or a new one. Of two callers at once only one creates. */
  createIfNoPending(
    projectId: number,
    change: CreateReviewItem,
  ): Promise<ReviewItemResult & { created: boolean }> {
    const { source } = change;
    if (!source) {
      const reason = 'createIfNoPending requires a non-empty `source` — it is the dedupe key';
      return Promise.reject(new ReviewItemError('invalid_payload', reason));
    }
    return this.inProjectOrder(projectId, () => {
      const open = pendingOfSource(this.db).get(projectId, source);
      if (open) return { reviewItemId: open.id, created: false, event: { id: 0, seq: 0 } };
      return { ...this.write(projectId, change).results[0]!, created: true };
    });
  }

  /** For readers that must see what others file without waiting. */
  async awaitProjectWritesSettled(projectId: number): Promise<void> {
    await this.inProjectOrder(projectId, () => {});
  }

  private write(projectId: number, change: ReviewItemChange, alongside?: Alongside) {
    const { written, tell } = this.db.transaction(() => ({
      written: writeReviewItemChange(this.db, projectId, change),
      tell: alongside?.(),
    }))();
    const told = tell?.();
    const results = written.map(({ reviewItemId, action, event }: WrittenChange): ReviewItemResult => {
      emitReviewItemChangedById(this.db, reviewItemId, action);
      return { reviewItemId, event };
    });
    return { results, told };
  }

  private inProjectOrder<Result>(projectId: number, task: () => Result): Promise<Result> {
    return this.queues.of(projectId).add(task);
  }
}

const pendingOfSource = statement<[projectId: number, source: string], { id: string }>(`
  SELECT id FROM review_items WHERE project_id = ? AND status = 'pending' AND source = ?
  ORDER BY created_at, id LIMIT 1`);

/** Announces an item as it is now, whoever wrote it. Call it after the commit. */
export function emitReviewItemChangedById(db: DatabaseLike, reviewItemId: string, action: string): void {
  const row = readReviewItemRow(db, reviewItemId);
  if (!row) return;
  const projectId = row.project_id;
  const event: ReviewItemChangedEvent = { projectId, reviewItemId, action, item: toReviewItem(row) };
  emitGuarded(reviewItemChangeEvents, reviewItemProjectChannel(projectId), event);
}
