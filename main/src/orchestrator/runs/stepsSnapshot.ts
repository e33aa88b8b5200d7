import type { DatabaseLike } from '../../../../shared/types/seams';
import type { Workflow } from '../../../../shared/types/workflowRows';
import { flattenSteps, resolveWorkflowDefinition } from '../../../../shared/types/workflows';
import { resolveRunFrozenSpec } from '../specHash';

/** Which agent does each step of the run, as JSON: what the board shows of a run, without its whole definition. */
export function buildStepsSnapshotJson(
  db: DatabaseLike,
  runId: string,
  workflow: Pick<Workflow, 'name' | 'spec_json'>,
): string | null {
  const { workflowName, specJson } = resolveRunFrozenSpec(db, runId) ?? {
    workflowName: workflow.name,
    specJson: workflow.spec_json,
  };
  const definition = resolveWorkflowDefinition(workflowName, specJson);
  const agents = flattenSteps(definition).map(({ id, agent }) => [id, agent] as const);
  return definition && JSON.stringify(Object.fromEntries(agents));
}
