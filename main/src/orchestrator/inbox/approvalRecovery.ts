import type { DatabaseLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { resolvePermissionReviewItem } from '../reviewItemListing';
import { announceRun, moveRun, type RunMove } from '../runs/transitions';
import { decideApproval, pendingApprovalsOfRun } from './approvalTable';
import { resumeFromApproval } from './gateRunStatus';

interface InterruptedRun {
  id: string;
  status: RunStatus;
  outcome: string | null;
  workflow: string | null;
  execution_model: 'orchestrated' | 'programmatic';
  /** Whether it is an arm of an experiment that is still under way. */
  isLiveArm: 0 | 1;
}

/**
 * What becomes of a run whose agent was waiting for a person when the program ended. A programmatic run is
 * walked again from the same step and asks again. A chat that is an arm of an experiment goes on, because the
 * experiment would take a failure for the arm's result.
 */
function judgeInterruptedRun(run: InterruptedRun): 'fail' | 'resume' | 'leave' {
  const isStopped = run.status === 'awaiting_review' || run.status === 'stuck';
  if (!isStopped || run.execution_model === 'programmatic') return 'leave';
  return run.workflow === QUICK_WORKFLOW_NAME && run.isLiveArm ? 'resume' : 'fail';
}

const runsWithOpenApprovals = statement<[], InterruptedRun>(`
  SELECT runs.id, runs.status, runs.outcome, runs.execution_model, workflows.name AS workflow,
    COALESCE(experiments.status = 'running', 0) AS isLiveArm
  FROM workflow_runs runs
    LEFT JOIN workflows ON workflows.id = runs.workflow_id
    LEFT JOIN experiments ON experiments.id = runs.experiment_id
  WHERE runs.id IN (SELECT run_id FROM approvals WHERE status = 'pending')`);

/** Settles every approval that the last process left open. Answers how many runs have failed over it. */
export function recoverApprovals(db: DatabaseLike): number {
  const now = new Date().toISOString();
  const recover = (run: InterruptedRun): RunMove | null => {
    const approvals = pendingApprovalsOfRun(db, run.id);
    for (const { id } of approvals) {
      decideApproval(db, id, 'timed_out', 'system', now);
      resolvePermissionReviewItem(db, id, 'system', 'app_restart', now, run.id);
    }
    // Where the agent had stopped waiting, the run did not stand still for the approval.
    const verdict = approvals.some(({ awaited }) => awaited) ? judgeInterruptedRun(run) : 'leave';
    if (verdict === 'resume') return resumeFromApproval(db, run.id);
    if (verdict === 'leave') return null;
    const columns = { error_message: 'app_restart', outcome: run.outcome ?? 'interrupted' };
    return moveRun(db, run.id, { from: run.status, to: 'failed', columns });
  };
  const moves = db.transaction(() => runsWithOpenApprovals(db).all().map(recover))();
  for (const move of moves) announceRun(db, move);
  return moves.filter((move) => move?.to === 'failed').length;
}
