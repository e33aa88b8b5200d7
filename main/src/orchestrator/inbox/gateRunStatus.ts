/** The status of a run while one of its agents waits for a person. Every write names the status it expects. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { assertTransitionAllowed, type RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { countPendingBlockingReviewItems, hasReviewItemsTable } from '../reviewItemListing';
import { emitRunStatusChanged } from '../rpc/events';
import { selectRunWorkflowName } from '../workflowStore';

const statusOf = statement<[runId: string], { status: RunStatus }>(
  'SELECT status FROM workflow_runs WHERE id = ?',
);

export function readRunStatus(db: DatabaseLike, runId: string): RunStatus | undefined {
  return statusOf(db).get(runId)?.status;
}

const move = statement<[to: RunStatus, now: string, runId: string, from: RunStatus]>(`
  UPDATE workflow_runs SET status = ?, updated_at = ?, stuck_reason = NULL, stuck_detected_at = NULL
  WHERE id = ? AND status = ?`);

/** False when the run has another status by now, which then stays. */
export function moveRun(
  db: DatabaseLike,
  runId: string,
  from: RunStatus,
  to: RunStatus,
  now: string,
): boolean {
  assertTransitionAllowed(from, to, runId);
  return move(db).run(to, now, runId, from).changes === 1;
}

/** Lets the run go on from where a tool call had stopped it, also when it has been reported as stuck since. */
export function resumeFromApproval(db: DatabaseLike, runId: string, now: string): boolean {
  return moveRun(db, runId, 'awaiting_review', 'running', now) || moveRun(db, runId, 'stuck', 'running', now);
}

/** The run behind a session's chat. It idles at "running", and nothing but the chat ever resumes it. */
export function isChatRun(db: DatabaseLike, runId: string): boolean {
  return selectRunWorkflowName(db, runId) === QUICK_WORKFLOW_NAME;
}

const complete = statement<[endedAt: string, now: string, runId: string]>(`
  UPDATE workflow_runs SET status = 'completed', ended_at = ?, updated_at = ? WHERE id = ? AND status = 'running'`);

export function completeRun(db: DatabaseLike, runId: string, now: string): boolean {
  assertTransitionAllowed('running', 'completed', runId);
  return complete(db).run(now, now, runId).changes === 1;
}

/** Lets a run go on once nothing in the inbox holds it up any longer. Answers whether it does. */
export function maybeResumeRun(db: DatabaseLike, runId: string): boolean {
  if (!hasReviewItemsTable(db) || countPendingBlockingReviewItems(db, runId) > 0) return false;
  const isResumed = moveRun(db, runId, 'awaiting_review', 'running', new Date().toISOString());
  if (isResumed) emitRunStatusChanged(runId, 'running');
  return isResumed;
}
