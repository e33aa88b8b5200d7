import { withRunGuard } from '../runs/runQueueDiscipline';
import { announceRun, moveRun, type RunMove, transitionToCanceled } from '../runs/transitions';
import type { CancelRunDeps } from './cancelRunHandler';
import { stopAgents } from './stopRun';

/** Ends a run because its work has been delivered. Whatever it still waited for, nothing goes on afterwards. */
export async function endRunHandler(
  runId: string,
  outcome: 'merged' | 'completed',
  deps: Omit<CancelRunDeps, 'markBatchTerminal'>,
): Promise<RunMove | null> {
  const { db, runQueues } = deps;
  await stopAgents(runId, deps, 'endRun');
  await deps.clearPendingHumanGatesForRun?.(runId);
  return withRunGuard(runQueues, runId, () => {
    const move =
      moveRun(db, runId, {
        from: ['running', 'awaiting_review', 'stuck'],
        to: 'completed',
        columns: { outcome },
      }) ?? transitionToCanceled(db, { runId, outcome });
    announceRun(db, move);
    return move;
  });
}
