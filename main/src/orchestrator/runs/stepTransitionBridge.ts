/** The one way in which a run's timeline moves, whoever walks through the steps. */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  flattenStepIds,
  isHalvoranWorkflowName,
  resolveWorkflowDefinition,
} from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { makeLoggerLike } from '../loggerLike';
import type { StepStatus } from '../programmatic';
import { emitGuarded, stepTransitionEvents } from '../rpc/events';
import { resolveRunFrozenSpec } from '../specHash';
import { writeCurrentStep } from '../workflowStore';

/** As it is stored and told. */
export interface StepTransition {
  runId: string;
  stepId: string;
  status: StepStatus;
  /** ISO 8601. */
  timestamp: string;
}

/** What comes into being with the steps of a run. One that fails changes nothing about the step. */
export interface StepArtifactHooks {
  handleRunStart(db: DatabaseLike, runId: string): unknown;
  handleStepCompletion(db: DatabaseLike, runId: string, stepId: string): unknown;
}

let hooks: Partial<StepArtifactHooks> = {};

export function setStepArtifactHooks(given: Partial<StepArtifactHooks>): void {
  hooks = given;
}

/** Where a workflow of ours begins; null for any other. */
export function resolveInitialStepId(workflowName: string): string | null {
  if (!isHalvoranWorkflowName(workflowName)) return null;
  return flattenStepIds(WORKFLOW_DEFINITIONS[workflowName])[0] ?? null;
}

/** The step that a message about the whole run is about. A run that is driven anew stays where it was. */
export function resolveRunLevelStepId(currentStepId: string | null, workflowName: string): string | null {
  return currentStepId || resolveInitialStepId(workflowName);
}

const insertTransition = statement<[runId: string, payloadJson: string, createdAt: string]>(`
  INSERT INTO raw_events (run_id, event_type, payload_json, created_at) VALUES (?, 'step_transition', ?, ?)`);

/** Null when there is no such run, or no such step in it. Never throws for either. */
export function buildStepTransitionEvent(
  runId: string,
  stepId: string,
  status: StepStatus,
  db: DatabaseLike,
  logger: LoggerLike = makeLoggerLike(),
): StepTransition | null {
  const spec = resolveRunFrozenSpec(db, runId);
  if (!spec) {
    logger.warn(`[Runs] run ${runId} is gone; its step "${stepId}" is not recorded`);
    return null;
  }
  const { workflowName, specJson } = spec;
  const definition = resolveWorkflowDefinition(workflowName, specJson);
  if (definition && !flattenStepIds(definition).includes(stepId)) {
    logger.warn(`[Runs] run ${runId} has no step "${stepId}"`);
    return null;
  }
  const transition = { runId, stepId, status, timestamp: new Date().toISOString() };
  db.transaction(() => {
    writeCurrentStep(db, runId, stepId);
    insertTransition(db).run(runId, JSON.stringify(transition), transition.timestamp);
  })();
  emitGuarded(stepTransitionEvents, 'transition', transition);
  makeArtifacts(db, transition, workflowName, logger);
  return transition;
}

function makeArtifacts(
  db: DatabaseLike,
  { runId, stepId, status }: StepTransition,
  workflowName: string,
  logger: LoggerLike,
): void {
  const attempt = async (make: () => unknown) => {
    try {
      await make();
    } catch (error) {
      logger.warn('[Runs] an artifact of a step was not made', { runId, stepId, error: errorMessage(error) });
    }
  };
  if (status === 'running' && stepId === resolveInitialStepId(workflowName)) {
    void attempt(() => hooks.handleRunStart?.(db, runId));
  }
  if (status === 'done') void attempt(() => hooks.handleStepCompletion?.(db, runId, stepId));
}
