/** What it takes to put a run that stands still back to work, where it left off. */
import type { ExecutionModel } from '../../../../shared/types/executionModel';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { AgentInvocationStore } from '../agentInvocationStore';
import type { RunExecutor } from '../runExecutor';
import type { RunQueueRegistry } from '../runQueueRegistry';
import { StepResultStore } from '../runs/stepResultStore';

export interface WakeRunDeps {
  db: DatabaseLike;
  runQueues: Pick<RunQueueRegistry, 'getOrCreate'>;
  runExecutor: Pick<
    RunExecutor,
    | 'setPendingNudge'
    | 'setPendingResume'
    | 'setPendingResumeStep'
    | 'setPendingCompletedSteps'
    | 'setStepGuidance'
    | 'execute'
  >;
  logger: LoggerLike;
}

interface StandingRun {
  id: string;
  execution_model: ExecutionModel;
  current_step_id: string | null;
}

/** The agent that leads a run needs the conversation it had. A walk needs nothing but its steps. */
export function canGoOn(db: DatabaseLike, run: StandingRun): boolean {
  if (run.execution_model === 'programmatic') return true;
  return new AgentInvocationStore(db).getLatestTopLevelResumeTarget(run.id) !== null;
}

/** For `redrive`. `text` is what the person says about it, if anything. */
export function stageNextTurn(
  { db, runExecutor }: Pick<WakeRunDeps, 'db' | 'runExecutor'>,
  { id, execution_model, current_step_id: stepId }: StandingRun,
  text?: string,
): void {
  if (execution_model !== 'programmatic') {
    if (text) runExecutor.setPendingNudge(id, text);
    else runExecutor.setPendingResume(id);
    return;
  }
  runExecutor.setPendingCompletedSteps(id, new StepResultStore(db).completedStepIds(id));
  if (!stepId) return;
  runExecutor.setPendingResumeStep(id, stepId);
  if (text) runExecutor.setStepGuidance(id, stepId, text);
}
