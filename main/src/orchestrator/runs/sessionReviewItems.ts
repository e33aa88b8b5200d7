/** What waits in the inbox for a session that is put away. Nobody can act on it any more. */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { makeLoggerLike } from '../loggerLike';
import { ReviewItemRouter } from '../reviewItemRouter';
import { DELIVERED_OUTCOMES_SQL_IN } from './sessionRunOutcomes';

/**
 * The two add up to the items that were found. Both are also 0 when the query of the backfill
 * fails, so zeros do not prove that nothing waits.
 */
export interface DismissedItems {
  itemsDismissed: number;
  itemsFailed: number;
}

interface OpenItem {
  id: string;
  projectId: number;
}

/** What was found in work that is in the tree now still counts, and a later run can be given it. */
export const DELIVERED_SESSION_FINDING_CARVE_OUT = `
  NOT (item.kind = 'finding' AND run.outcome IN ${DELIVERED_OUTCOMES_SQL_IN})`;

/**
 * `sessions` becomes part of the SQL text, so it has to be a fixed condition; values are bound to
 * its placeholders. The join follows both links between session and run, so one run can match two
 * sessions, and DISTINCT keeps its items from coming twice.
 */
function openItemsOf(sessions: string) {
  return `
    SELECT DISTINCT item.id, item.project_id AS projectId, item.created_at
    FROM review_items item
      JOIN workflow_runs run ON run.id = item.run_id
      JOIN sessions session ON session.id = run.session_id OR session.run_id = run.id
    WHERE item.status = 'pending' AND ${sessions} AND ${DELIVERED_SESSION_FINDING_CARVE_OUT}
    ORDER BY item.created_at, item.id`;
}

const ofSession = statement<[sessionId: string], OpenItem>(openItemsOf('session.id = ?'));
const ofArchivedSessions = statement<[], OpenItem>(openItemsOf('session.archived = 1'));

export function dismissPendingReviewItemsForSession(
  db: DatabaseLike,
  sessionId: string,
  logger?: LoggerLike,
): Promise<DismissedItems> {
  // The lookup runs before there is a promise, so a failing query throws at the caller directly. A
  // failing dismissal only shows in the log and in `itemsFailed`.
  return dismissAll(ofSession(db).all(sessionId), 'user', 'session dismissed', logger);
}

/** At start-up, for what earlier releases have left behind. Never fails. */
export async function backfillArchivedSessionReviewItems(
  db: DatabaseLike,
  logger: LoggerLike = makeLoggerLike(),
): Promise<DismissedItems> {
  try {
    const items = ofArchivedSessions(db).all();
    // The `await` keeps a rejection inside this try; a bare return would let it past the catch.
    return await dismissAll(items, 'orchestrator', 'archived session boot backfill', logger);
  } catch (error) {
    const context = { error: errorMessage(error) };
    logger.warn('[runRecovery] archived-session review-item backfill query failed', context);
    return { itemsDismissed: 0, itemsFailed: 0 };
  }
}

async function dismissAll(
  items: readonly OpenItem[],
  actor: 'user' | 'orchestrator',
  resolution: string,
  logger: LoggerLike = makeLoggerLike(),
): Promise<DismissedItems> {
  let itemsFailed = 0;
  for (const { id: reviewItemId, projectId } of items) {
    // Caught for each item, so that one failure does not keep the later ones from being dismissed.
    try {
      const change = { op: 'dismiss', actor, reviewItemId, resolution } as const;
      await ReviewItemRouter.getInstance().applyReviewItem(projectId, change);
    } catch (error) {
      itemsFailed += 1;
      const context = { reviewItemId, error: errorMessage(error) };
      logger.warn('[runRecovery] failed to dismiss archived-session review item', context);
    }
  }
  // Three items with one failure give 2 and 1.
  return { itemsDismissed: items.length - itemsFailed, itemsFailed };
}
