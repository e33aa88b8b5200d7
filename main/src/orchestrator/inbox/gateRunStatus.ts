/** How a run goes on after one of its agents has waited for a person. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { countPendingBlockingReviewItems, hasReviewItemsTable } from '../reviewItemListing';
import { announceRun, moveRun, type RunMove } from '../runs/transitions';
import { selectRunWorkflowName } from '../workflowStore';

/** Lets the run go on from where a tool call had stopped it, also when it has been reported as stuck since. */
export function resumeFromApproval(db: DatabaseLike, runId: string): RunMove | null {
  return moveRun(db, runId, { from: ['awaiting_review', 'stuck'], to: 'running' });
}

/** The run behind a session's chat. It idles at "running", and nothing but the chat ever resumes it. */
export function isChatRun(db: DatabaseLike, runId: string): boolean {
  return selectRunWorkflowName(db, runId) === QUICK_WORKFLOW_NAME;
}

/** Lets a run go on once nothing in the inbox holds it up any longer. */
export function resumeUnlessBlocked(db: DatabaseLike, runId: string): RunMove | null {
  if (!hasReviewItemsTable(db) || countPendingBlockingReviewItems(db, runId) > 0) return null;
  return moveRun(db, runId, { from: 'awaiting_review', to: 'running' });
}

/** Answers whether it goes on. */
export function maybeResumeRun(db: DatabaseLike, runId: string): boolean {
  const move = resumeUnlessBlocked(db, runId);
  announceRun(db, move);
  return move !== null;
}
