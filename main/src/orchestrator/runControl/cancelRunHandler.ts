import type { NoOp } from '../../../../shared/types/noOp';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isTerminalStatus, type RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { announceRun, type RunMove, transitionToCanceled } from '../runs/transitions';
import { type StopRunDeps, stopAgents, writeAfterStop } from './stopRun';

export interface CancelRunDeps extends StopRunDeps {
  /** Ends the sprint of the run. */
  markBatchTerminal?: (batchId: string, status: 'canceled') => unknown;
  clearPendingHumanGatesForRun?: (runId: string) => Promise<unknown>;
  /** Ends the servers by which the run has shown its prototype. Never rejects. */
  reapPrototypeServers?: (runId: string) => Promise<unknown> | undefined;
}

interface LiveRun {
  status: RunStatus;
  batchId: string | null;
  outcome: string | null;
}

const runById = statement<[runId: string], LiveRun>(
  'SELECT status, batch_id AS batchId, outcome FROM workflow_runs WHERE id = ?',
);

/** Ends a run for good. Its worktree and its branch stay as they are. */
export async function cancelRunHandler(
  runId: string,
  deps: CancelRunDeps,
): Promise<{ success: true } | NoOp<'not_found' | 'terminal' | 'race'>> {
  const run = runById(deps.db).get(runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  if (isTerminalStatus(run.status)) return { noOp: true, reason: 'terminal' };
  const move = await stopAndCancel(runId, deps, 'cancelRun');
  if (!move) return { noOp: true, reason: 'race' };
  if (run.batchId) {
    try {
      await deps.markBatchTerminal?.(run.batchId, 'canceled');
    } catch (error) {
      const context = { runId, batchId: run.batchId, error: errorMessage(error) };
      deps.logger?.warn('[cancelRun] the sprint of the run could not be closed', context);
    }
  }
  return { success: true };
}

/** Null when the run came to its end while its agent was being stopped. */
export async function stopAndCancel(
  runId: string,
  deps: CancelRunDeps,
  name: string,
  inSameTransaction?: () => void,
): Promise<RunMove | null> {
  await stopAgents(runId, deps, name);
  await deps.clearPendingHumanGatesForRun?.(runId);
  await deps.reapPrototypeServers?.(runId);
  return writeAfterStop(runId, deps, name, () => {
    const move = deps.db.transaction(() => {
      const outcome = outcomeOf(deps.db, runId) ?? 'canceled'; // one that is there already tells more
      const canceled = transitionToCanceled(deps.db, { runId, outcome });
      if (canceled) inSameTransaction?.();
      return canceled;
    })();
    announceRun(deps.db, move);
    return move;
  });
}

function outcomeOf(db: DatabaseLike, runId: string): string | null | undefined {
  return runById(db).get(runId)?.outcome;
}
