import type { ExecutionModel } from '../../../../shared/types/executionModel';
import type { NoOp } from '../../../../shared/types/noOp';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { AgentInvocationStore } from '../agentInvocationStore';
import { selectPendingBlockingItemRows } from '../reviewItemListing';
import type { RunExecutor } from '../runExecutor';
import type { RunQueueRegistry } from '../runQueueRegistry';
import { redrive, withRunGuard } from '../runs/runQueueDiscipline';
import { announceRun, moveRun } from '../runs/transitions';

export interface NudgeRunDeps {
  db: DatabaseLike;
  runQueues: Pick<RunQueueRegistry, 'getOrCreate'>;
  runExecutor: Pick<
    RunExecutor,
    'setPendingNudge' | 'setPendingResumeStep' | 'setStepGuidance' | 'hasActiveExecution' | 'execute'
  >;
  awaitTurnStart?: (runId: string) => { started: Promise<void>; cancel: () => void };
  /** Whether the walk has done this step. */
  isStepFinished?: (runId: string, stepId: string) => boolean;
  logger: LoggerLike;
}

export interface NudgeRunOptions {
  /** They are about to be settled, so they hold nobody up. */
  ignoreBlockingReviewItemId?: readonly string[];
  /** "turn-start" answers as soon as the agent has the text, else the answer comes at the end of its turn. */
  deliveredAt?: 'turn-start';
}

export type NudgeResult =
  { delivered: true } | NoOp<'not_found' | 'no_session' | 'not_idle' | 'race' | 'execute_failed' | 'blocked'>;

interface NudgedRun {
  status: RunStatus;
  executionModel: ExecutionModel;
  stepId: string | null;
}

const runById = statement<[runId: string], NudgedRun>(`
  SELECT status, execution_model AS executionModel, current_step_id AS stepId FROM workflow_runs WHERE id = ?`);

/**
 * Says something to a run that rests, as the next turn of its agent. Where we lead the run ourselves, the step that was
 * interrupted begins again and is told.
 */
export async function nudgeRunHandler(
  runId: string,
  text: string,
  deps: NudgeRunDeps,
  options: NudgeRunOptions = {},
): Promise<NudgeResult> {
  const { runExecutor } = deps;
  const target = await withRunGuard(deps.runQueues, runId, () => wake(runId, deps, options));
  if ('noOp' in target) return target;
  const stage = () => {
    if (!target.stepId) return runExecutor.setPendingNudge(runId, text);
    runExecutor.setPendingResumeStep(runId, target.stepId);
    runExecutor.setStepGuidance(runId, target.stepId, text);
  };
  const turn = options.deliveredAt === 'turn-start' ? deps.awaitTurnStart?.(runId) : undefined;
  const failureText = '[nudgeRun] execute() rejected after the nudge';
  const ended = redrive(runId, stage, { ...deps, failureText });
  try {
    // Some agents never tell that a turn has begun. Its end tells it at the latest.
    const isDelivered = await Promise.race([ended, ...(turn ? [turn.started.then(() => true)] : [])]);
    return isDelivered ? { delivered: true } : { noOp: true, reason: 'execute_failed' };
  } finally {
    turn?.cancel();
  }
}

/** Answers the step to go on with, or none where an agent leads the run. */
function wake(
  runId: string,
  { db, runExecutor, isStepFinished }: NudgeRunDeps,
  { ignoreBlockingReviewItemId = [] }: NudgeRunOptions,
): { stepId?: string } | Exclude<NudgeResult, { delivered: true }> {
  const run = runById(db).get(runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  const isIdle =
    run.status === 'awaiting_review' || (run.status === 'running' && !runExecutor.hasActiveExecution(runId));
  if (!isIdle) return { noOp: true, reason: 'not_idle' };
  const open = selectPendingBlockingItemRows(db, runId).filter(
    ({ id }) => !ignoreBlockingReviewItemId.includes(id),
  );
  if (open.length > 0) return { noOp: true, reason: 'blocked' };

  const stepId = run.executionModel === 'programmatic' ? run.stepId : null;
  const canGoOn =
    run.executionModel === 'programmatic'
      ? stepId !== null && !isStepFinished?.(runId, stepId)
      : new AgentInvocationStore(db).getLatestTopLevelResumeTarget(runId) !== null;
  if (!canGoOn) return { noOp: true, reason: 'no_session' };
  if (run.status === 'awaiting_review') {
    // First, or its next tool call would wait for ever for an approval.
    const move = moveRun(db, runId, { from: 'awaiting_review', to: 'running' });
    if (!move) return { noOp: true, reason: 'race' };
    announceRun(db, move);
  }
  return stepId ? { stepId } : {};
}
