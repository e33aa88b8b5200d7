import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { statement } from '../database/statement';
import { errorMessage } from '../utils/errorMessage';
import type { ResolveReviewItem } from './reviewItemRouter';

export interface IdleReviewDrainDeps {
  db: DatabaseLike;
  applyReviewItem: (projectId: number, change: ResolveReviewItem) => Promise<unknown>;
  logger: LoggerLike;
}

/** Followed by the id of a session. */
export const IDLE_REVIEW_SOURCE_PREFIX = 'idle-session:';

const pendingIdleItems = statement<[prefix: string], { id: string; project_id: number }>(`
  SELECT id, project_id FROM review_items
  WHERE kind = 'human_task' AND status = 'pending' AND instr(source, ?) = 1`);

/**
 * Earlier releases put every quiet session into the inbox, where nobody took it out again. Today the board of quick
 * sessions shows them as they are. Answers how many items have gone, and never rejects.
 */
export async function drainLegacyIdleReviewItems(deps: IdleReviewDrainDeps): Promise<number> {
  const { db, applyReviewItem, logger } = deps;
  const log = (level: 'debug' | 'info' | 'warn', message: string, context: Record<string, unknown>) =>
    logger[level](`[drainLegacyIdleReviewItems] ${message}`, context);

  let items: { id: string; project_id: number }[];
  try {
    items = pendingIdleItems(db).all(IDLE_REVIEW_SOURCE_PREFIX);
  } catch (error) {
    log('debug', 'skipped (no review_items table?)', { error: errorMessage(error) });
    return 0;
  }
  let count = 0;
  for (const { id: reviewItemId, project_id } of items) {
    const resolution = 'idle-session-superseded-by-board';
    try {
      await applyReviewItem(project_id, { op: 'resolve', actor: 'orchestrator', reviewItemId, resolution });
      count += 1;
    } catch (error) {
      log('warn', 'failed to resolve a legacy idle item', { reviewItemId, error: errorMessage(error) });
    }
  }
  if (count > 0) log('info', 'drained legacy idle-session review items', { count });
  return count;
}
