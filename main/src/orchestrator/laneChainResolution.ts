/** Which steps the lanes of a run go through. Everybody who needs to know asks here. */
import type { DatabaseLike } from '../../../shared/types/seams';
import {
  type FanOutInnerStep,
  flattenSteps,
  resolveWorkflowDefinition,
} from '../../../shared/types/workflows';
import { resolveRunFrozenSpec } from './specHash';

/** Null when there is no such run, or it does not work on several tasks at once. */
export function resolveRunFanOutInner(db: DatabaseLike, runId: string): FanOutInnerStep[] | null {
  const spec = resolveRunFrozenSpec(db, runId);
  const definition = spec && resolveWorkflowDefinition(spec.workflowName, spec.specJson);
  return flattenSteps(definition).find((step) => step.fanOut)?.fanOut?.inner ?? null;
}
