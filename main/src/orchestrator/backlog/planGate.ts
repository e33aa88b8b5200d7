/** Epics and tasks of a plan that nobody has approved yet are drafts: they have no `approved_at`. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { runIsPlanGated } from '../../../../shared/workflows/planGate';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';

interface PlanningRun {
  approvedAt: string | null;
  steps: string | null;
  workflowName: string | null;
}

const planningRun = statement<[runId: string], PlanningRun>(`
  SELECT run.plan_approved_at AS approvedAt, run.steps_snapshot_json AS steps, workflows.name AS workflowName
  FROM workflow_runs run LEFT JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.id = ?`);

/** Whether what the run creates now waits for a person to approve its plan. */
export function awaitsPlanApproval(db: DatabaseLike, runId: string): boolean {
  const run = readIfThere(() => planningRun(db).get(runId));
  return run !== undefined && !run.approvedAt && runIsPlanGated(run.steps, run.workflowName ?? '');
}
