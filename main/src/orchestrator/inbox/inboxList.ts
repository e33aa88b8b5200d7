import type { ReviewItem, ReviewItemKind, ReviewItemStatus } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { TERMINAL_RUN_STATUSES_SQL_IN } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { HUMAN_AUDIENCE_CLAUSE, type ReviewItemRow, toReviewItem } from './reviewItemTable';

export interface InboxFilter {
  projectId: number;
  status?: ReviewItemStatus;
  kind?: ReviewItemKind;
  blocking?: boolean;
  /** Also the findings of runs whose work was delivered: they speak of code that is there now. */
  requireDeliveredSession?: boolean;
}

/**
 * Nobody can act any more on what a run left open when it ended, but for findings: those that a person wants
 * done outlive it.
 */
const IS_ORPHAN = `
  items.status = 'pending' AND runs.status IN ${TERMINAL_RUN_STATUSES_SQL_IN}
  AND NOT (items.kind = 'finding' AND (items.staged_at IS NOT NULL OR (
    ? = 1 AND runs.session_id IS NOT NULL AND runs.outcome IN ('merged', 'pr_open', 'completed'))))`;

/** One statement for each set of filters, so that the index on the status serves where one is given. */
const lists = new Map<string, ReturnType<typeof listWith>>();

function listWith(conditions: string) {
  return statement<unknown[], ReviewItemRow>(`
    SELECT items.* FROM review_items items LEFT JOIN workflow_runs runs ON runs.id = items.run_id
    WHERE items.project_id = ? ${conditions} AND ${HUMAN_AUDIENCE_CLAUSE} AND NOT COALESCE(${IS_ORPHAN}, 0)
    ORDER BY items.created_at, items.id`);
}

/** What a person finds in a project's inbox, oldest first. */
export function selectInbox(db: DatabaseLike, filter: InboxFilter): ReviewItem[] {
  const { projectId, status, kind, blocking, requireDeliveredSession = false } = filter;
  const given = Object.entries({ status, kind, blocking }).filter(([, value]) => value !== undefined);
  const conditions = given.map(([column]) => `AND items.${column} = ?`).join(' ');
  const list = lists.get(conditions) ?? listWith(conditions);
  lists.set(conditions, list);
  const values = given.map(([, value]) => (typeof value === 'boolean' ? Number(value) : value));
  return list(db)
    .all(projectId, ...values, requireDeliveredSession ? 1 : 0)
    .map(toReviewItem);
}
