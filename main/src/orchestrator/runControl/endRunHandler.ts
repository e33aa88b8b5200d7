import { announceRun, moveRun, type RunMove, transitionToCanceled } from '../runs/transitions';
import type { CancelRunDeps } from './cancelRunHandler';
import { stopAgents, writeAfterStop } from './stopRun';

/** Ends a run because its work has been delivered. Whatever it still waited for, nothing goes on afterwards. */
export async function endRunHandler(
  runId: string,
  outcome: 'merged' | 'completed',
  deps: Omit<CancelRunDeps, 'markBatchTerminal'>,
): Promise<RunMove | null> {
  const { db } = deps;
  await stopAgents(runId, deps, 'endRun');
  await deps.clearPendingHumanGatesForRun?.(runId);
  return writeAfterStop(runId, deps, 'endRun', () => {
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
