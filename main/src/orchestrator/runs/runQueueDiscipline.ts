/**
 * How everybody who changes a run takes their turn: first the guards and the write of the status, as one task of
 * the run's queue, and only when that has ended the new execution, as a task of its own.
 *
 *   const move = await withRunGuard(runQueues, runId, () => moveRun(db, runId, { from: 'paused', to: 'running' }));
 *   if (!move) return { noOp: true, reason: 'race' };
 *   announceRun(db, move);
 *   void redrive(runId, (executor) => executor.setPendingResume(runId), deps);
 */
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import type { RunQueueRegistry } from '../runQueueRegistry';

/** Runs the task when nothing else changes the run. Never call it within such a task. */
export function withRunGuard<Result>(
  runQueues: Pick<RunQueueRegistry, 'getOrCreate'>,
  runId: string,
  task: () => Result | Promise<Result>,
): Promise<Result> {
  return runQueues.getOrCreate(runId).add(async () => task());
}

export interface RedriveDeps<Executor extends { execute(runId: string): Promise<unknown> }> {
  runQueues: Pick<RunQueueRegistry, 'getOrCreate'>;
  runExecutor: Executor;
  logger: LoggerLike;
  /** Begins the line that tells of a failure, such as "[rewindRun] execute() rejected after rewind flip". */
  failureText?: string;
}

/**
 * Drives the run once more, after whatever its queue holds. `stage` tells the executor what the turn is about; it
 * runs directly before the turn, because the end of an execution forgets all that was staged.
 *
 * An execution can last for days, so hardly anybody waits for the answer: whether it went well. It never rejects.
 */
export async function redrive<Executor extends { execute(runId: string): Promise<unknown> }>(
  runId: string,
  stage: (executor: Executor) => void,
  { runQueues, runExecutor, logger, failureText = '[Runs] execute() rejected' }: RedriveDeps<Executor>,
): Promise<boolean> {
  try {
    await runQueues.getOrCreate(runId).add(async () => {
      stage(runExecutor);
      await runExecutor.execute(runId);
    });
    return true;
  } catch (error) {
    logger.error(failureText, { runId, error: errorMessage(error) });
    return false;
  }
}
