import { isTuningLevel, type TuningLevel } from '../../../../../../shared/tuning/tuningLevels';
import type { FanOutDispatch } from '../../../../../../shared/types/executionModel';
import type { DatabaseLike } from '../../../../../../shared/types/seams';
import { resolveWorkflowDefinition, type WorkflowDefinition } from '../../../../../../shared/types/workflows';
import { statement } from '../../../../database/statement';
import { buildFanOutAppend } from '../../../../orchestrator/prompts/fanOutInstructions';
import { buildStepReportingAppend } from '../../../../orchestrator/prompts/stepReporting';
import { resolveRunFrozenSpec } from '../../../../orchestrator/specHash';

/**
 * Puts before the first prompt of a run what its agent has to know about the workflow: a terminal has no other way
 * to tell it. A chat's prompt stays as it is.
 */
export function composePromptBody(
  db: DatabaseLike,
  runId: string,
  prompt: string,
  dispatch?: FanOutDispatch,
): string {
  const { definition, workflowName } = workflowOfRun(db, runId);
  const tuningLevel = resolveRunTuningLevel(db, runId);
  const instructions = [
    buildStepReportingAppend(definition),
    buildFanOutAppend(definition, { dispatch, workflowName, tuningLevel }),
  ];
  return [...instructions.filter(Boolean), prompt].join('\n\n');
}

/** As the run began with it, so that the prompt fits the scripts in its worktree. */
function workflowOfRun(
  db: DatabaseLike,
  runId: string,
): { definition: WorkflowDefinition | null; workflowName: string } {
  try {
    const frozen = resolveRunFrozenSpec(db, runId);
    const definition = frozen && resolveWorkflowDefinition(frozen.workflowName, frozen.specJson);
    return { definition, workflowName: frozen?.workflowName || definition?.id || '' };
  } catch {
    return { definition: null, workflowName: '' }; // the agent works without instructions, too
  }
}

const tuningLevelOf = statement<[runId: string], { tuning_level: unknown }>(
  'SELECT tuning_level FROM workflow_runs WHERE id = ?',
);

/** Undefined also in older databases, whose runs have none. */
export function resolveRunTuningLevel(db: DatabaseLike, runId: string): TuningLevel | undefined {
  try {
    const level = tuningLevelOf(db).get(runId)?.tuning_level;
    return isTuningLevel(level) ? level : undefined;
  } catch {
    return undefined;
  }
}
