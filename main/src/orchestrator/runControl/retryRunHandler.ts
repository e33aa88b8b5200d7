import type { NoOp } from '../../../../shared/types/noOp';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { flattenSteps } from '../../../../shared/types/workflows';
import type { RunExecutor } from '../runExecutor';
import type { RunQueueRegistry } from '../runQueueRegistry';
import { redrive, withRunGuard } from '../runs/runQueueDiscipline';
import { type StepResult, StepResultStore } from '../runs/stepResultStore';
import { announceRun, moveRun } from '../runs/transitions';
import { readRunDefinition } from '../specHash';
import { selectRun } from '../workflowStore';

export interface RetryRunDeps {
  db: DatabaseLike;
  runQueues: Pick<RunQueueRegistry, 'getOrCreate'>;
  runExecutor: Pick<
    RunExecutor,
    'setPendingResumeStep' | 'setPendingCompletedSteps' | 'hasActiveExecution' | 'execute'
  >;
  /** Of a sprint; both are part of the transaction. */
  reopenBatch?: (batchId: string) => unknown;
  resetFailedLanes?: (batchId: string) => unknown;
  logger: LoggerLike;
}

export type RetryResult =
  | { delivered: true; stepId: string }
  | NoOp<'not_found' | 'not_programmatic' | 'not_retryable' | 'no_target_step' | 'unknown_step' | 'race'>;

/**
 * Goes on with a run at the step that has failed, or at another one. What is done stays done, except for that step.
 * It answers as soon as the run is on its way, which can take days.
 */
export async function retryRunHandler(
  runId: string,
  stepId: string | undefined,
  deps: RetryRunDeps,
): Promise<RetryResult> {
  const { db, runQueues, runExecutor } = deps;
  const run = selectRun(db, runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  if (run.execution_model !== 'programmatic') return { noOp: true, reason: 'not_programmatic' };
  // One that waits at a gate is still being led through its steps. Answering the gate is what helps it.
  const isResting = run.status === 'awaiting_review' && !runExecutor.hasActiveExecution(runId);
  if (run.status !== 'failed' && !isResting) return { noOp: true, reason: 'not_retryable' };

  const results = new StepResultStore(db);
  const target = stepId ?? failedStepOf(run, results.listByRun(runId));
  if (!target) return { noOp: true, reason: 'no_target_step' };
  const steps = flattenSteps(readRunDefinition(db, runId));
  const index = steps.findIndex(({ id }) => id === target);
  if (index < 0) return { noOp: true, reason: 'unknown_step' };
  const completed = results.completedStepIds(runId).filter((id) => id !== target);
  const isSprintRedone = steps.slice(index).some(({ id, fanOut }) => fanOut && !completed.includes(id));

  const revive = db.transaction(() => {
    const move = moveRun(db, runId, { from: run.status, to: 'starting', isRevival: true });
    if (!move) return null;
    results.deleteForSteps(runId, [target]);
    if (run.batch_id) {
      deps.reopenBatch?.(run.batch_id); // or its end could not be written again
      if (isSprintRedone) deps.resetFailedLanes?.(run.batch_id);
    }
    return move;
  });
  const move = await withRunGuard(runQueues, runId, () => revive());
  if (!move) return { noOp: true, reason: 'race' };
  announceRun(db, move);
  const stage = () => {
    runExecutor.setPendingResumeStep(runId, target);
    runExecutor.setPendingCompletedSteps(runId, completed);
  };
  void redrive(runId, stage, { ...deps, failureText: '[retryRun] execute() rejected after the retry' });
  return { delivered: true, stepId: target };
}

/** A run that failed between two steps has only its position to tell. */
function failedStepOf(run: WorkflowRunRow, results: readonly StepResult[]): string | null {
  const failed = results.findLast(({ outcome }) => outcome === 'failed');
  return failed?.stepId ?? (run.status === 'failed' ? run.current_step_id : null);
}
