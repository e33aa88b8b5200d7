/** Which steps the lanes of a run go through. Everybody who needs to know asks here. */
import type { DatabaseLike } from '../../../shared/types/seams';
import { SPRINT_VISUAL_VERIFY_STEP } from '../../../shared/types/sprintBatch';
import { type FanOutInnerStep, flattenSteps, type WorkflowDefinition } from '../../../shared/types/workflows';
import { readRunDefinition } from './specHash';

/** Null when there is no such run, or it does not work on several tasks at once. */
export function resolveRunFanOutInner(db: DatabaseLike, runId: string): FanOutInnerStep[] | null {
  return fanOutInnerOf(readRunDefinition(db, runId));
}

/** Whether we have the work of each lane looked at ourselves. Its agents must then not ask for it as well. */
export function definitionHasControllerVisualVerify(definition: WorkflowDefinition): boolean {
  return fanOutInnerOf(definition)?.some(({ id }) => id === SPRINT_VISUAL_VERIFY_STEP) ?? false;
}

/** True also when nobody can tell: an agent that is refused hears why, and one too many would disturb a sprint. */
export function runHasControllerVisualVerify(db: DatabaseLike, runId: string): boolean {
  const definition = readRunDefinition(db, runId);
  return definition === null || definitionHasControllerVisualVerify(definition);
}

function fanOutInnerOf(definition: WorkflowDefinition | null): FanOutInnerStep[] | null {
  return flattenSteps(definition).find((step) => step.fanOut)?.fanOut?.inner ?? null;
}
