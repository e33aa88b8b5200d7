import type { NoOp } from '../../../../shared/types/noOp';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import type { StepOutcome } from '../programmatic';
import { selectPendingBlockingItemRows } from '../reviewItemListing';
import type { RunExecutor } from '../runExecutor';
import { redrive, withRunGuard } from '../runs/runQueueDiscipline';
import { StepResultStore } from '../runs/stepResultStore';
import { announceRun, moveRun } from '../runs/transitions';
import { selectRun } from '../workflowStore';
import { canGoOn, stageNextTurn, type WakeRunDeps } from './wakeRun';

export interface NudgeRunDeps extends WakeRunDeps {
  runExecutor: WakeRunDeps['runExecutor'] & Pick<RunExecutor, 'hasActiveExecution'>;
  awaitTurnStart?: (runId: string) => { started: Promise<void>; cancel: () => void };
}

export interface NudgeRunOptions {
  /** They are about to be settled, so they hold nobody up. */
  ignoreBlockingReviewItemId?: readonly string[];
  /** "turn-start" answers as soon as the agent has the text, else the answer comes at the end of its turn. */
  deliveredAt?: 'turn-start';
}

export type NudgeResult =
  { delivered: true } | NoOp<'not_found' | 'no_session' | 'not_idle' | 'race' | 'execute_failed' | 'blocked'>;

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
  const run = await withRunGuard(deps.runQueues, runId, () => wake(runId, deps, options));
  if (typeof run === 'string') return { noOp: true, reason: run };
  const turn = options.deliveredAt === 'turn-start' ? deps.awaitTurnStart?.(runId) : undefined;
  const failureText = '[nudgeRun] execute() rejected after the nudge';
  const ended = redrive(runId, () => stageNextTurn(deps, run, text), { ...deps, failureText });
  try {
    // Some agents never tell that a turn has begun. Its end tells it at the latest.
    const isDelivered = await Promise.race([ended, ...(turn ? [turn.started.then(() => true)] : [])]);
    return isDelivered ? { delivered: true } : { noOp: true, reason: 'execute_failed' };
  } finally {
    turn?.cancel();
  }
}

/** Answers the run when it is to go on, else why not. */
function wake(
  runId: string,
  { db, runExecutor }: NudgeRunDeps,
  { ignoreBlockingReviewItemId = [] }: NudgeRunOptions,
): WorkflowRunRow | Extract<NudgeResult, NoOp>['reason'] {
  const run = selectRun(db, runId);
  if (!run) return 'not_found';
  const isIdle =
    run.status === 'awaiting_review' || (run.status === 'running' && !runExecutor.hasActiveExecution(runId));
  if (!isIdle) return 'not_idle';
  const open = selectPendingBlockingItemRows(db, runId).filter(
    ({ id }) => !ignoreBlockingReviewItemId.includes(id),
  );
  if (open.length > 0) return 'blocked';
  if (!canGoOn(db, run) || hasEnded(db, run)) return 'no_session';
  if (run.status === 'awaiting_review') {
    // First, or its next tool call would wait for ever for an approval.
    const move = moveRun(db, runId, { from: 'awaiting_review', to: 'running' });
    if (!move) return 'race';
    announceRun(db, move);
  }
  return run;
}

/** Whether a walk has come to its end, whose last step would be done again. One that failed there can try again. */
function hasEnded(
  db: DatabaseLike,
  { id, execution_model, current_step_id: stepId }: WorkflowRunRow,
): boolean {
  if (execution_model !== 'programmatic') return false;
  const result = new StepResultStore(db).listByRun(id).find((step) => step.stepId === stepId);
  return !stepId || (result !== undefined && SETTLED.includes(result.outcome));
}

const SETTLED: readonly StepOutcome[] = ['done', 'skipped', 'rejected'];
