import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { errorMessage } from '../../utils/errorMessage';
import type { RunQueueRegistry } from '../runQueueRegistry';
import { withRunGuard } from '../runs/runQueueDiscipline';

export interface StopRunDeps {
  db: DatabaseLike;
  runQueues: Pick<RunQueueRegistry, 'getOrCreate'>;
  /** Ends the agents of the run, and the walk through its steps. */
  stopLiveRun: (runId: string) => Promise<unknown>;
  clearPendingApprovalsForRun: (runId: string) => void;
  clearPendingQuestionsForRun: (runId: string) => void;
  /** Whether the run does something that nobody has stopped. */
  isGoingOn?: (runId: string) => boolean;
  logger?: LoggerLike;
}

/**
 * Stops what the run does at this moment. It does not wait for the run's queue, which an execution holds to its end.
 * An agent that cannot be stopped is logged: the run gets its new status all the same. `name` stands in the log.
 */
export async function stopAgents(runId: string, deps: StopRunDeps, name: string): Promise<void> {
  // First, or the agent hangs on an answer that never comes.
  deps.clearPendingApprovalsForRun(runId);
  deps.clearPendingQuestionsForRun(runId);
  try {
    await deps.stopLiveRun(runId);
  } catch (error) {
    const context = { runId, error: errorMessage(error) };
    deps.logger?.error(`[${name}] the agent of the run could not be stopped`, context);
  }
}

/**
 * Writes what becomes of a run whose agents were stopped. Somebody else may have set it going again since. That is
 * stopped, too: the write would wait for its end, which can be days away. That leaves the run in a status of its own,
 * from which `write` has to take it along, or nobody would ever drive it again.
 */
export async function writeAfterStop<Result>(
  runId: string,
  deps: StopRunDeps,
  name: string,
  write: (alsoFrom: readonly RunStatus[]) => Result,
): Promise<Result> {
  const wasSetGoing = deps.isGoingOn?.(runId) ?? false;
  const written = withRunGuard(deps.runQueues, runId, () => write(wasSetGoing ? ['starting'] : []));
  if (wasSetGoing) await stopAgents(runId, deps, name);
  return written;
}
