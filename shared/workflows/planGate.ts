/** The gate at which a person accepts a whole plan: until then its epics and tasks are drafts nobody sees. */
import { isRecord } from '../utils/isRecord';
import { parsedJson } from '../utils/parsedJson';

export const APPROVE_PLAN_STEP_ID = 'approve-plan';

/** For runs that recorded no steps. */
export const PLAN_GATED_WORKFLOW_NAMES: readonly string[] = ['planner', 'ship'];

/** `stepsSnapshotJson` holds the steps that the run started with, as an object by step id. */
export function runIsPlanGated(stepsSnapshotJson: string | null | undefined, workflowName: string): boolean {
  const steps = parsedJson(stepsSnapshotJson);
  return isRecord(steps)
    ? Object.hasOwn(steps, APPROVE_PLAN_STEP_ID)
    : PLAN_GATED_WORKFLOW_NAMES.includes(workflowName);
}
