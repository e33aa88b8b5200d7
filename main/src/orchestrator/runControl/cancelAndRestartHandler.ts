import type { NoOp } from '../../../../shared/types/noOp';
import { isTerminalStatus } from '../../../../shared/workflows/runStateMachine';
import { readRunStatus } from '../runs/transitions';
import { type CancelRunDeps, stopAndCancel } from './cancelRunHandler';
import { insertRunCopy } from './runCopy';

export interface CancelAndRestartDeps extends Omit<CancelRunDeps, 'markBatchTerminal'> {
  /** Removes what the old run has drafted and nobody has approved. */
  deletePendingDraftsForRun: (runId: string) => Promise<unknown>;
  /** Starts the copy as a launch does. */
  startRun?: (newRunId: string) => unknown;
}

/** Begins a run anew, in the same worktree. */
export async function cancelAndRestartHandler(
  runId: string,
  deps: CancelAndRestartDeps,
): Promise<{ newRunId: string } | NoOp<'not_found' | 'terminal' | 'race'>> {
  const status = readRunStatus(deps.db, runId);
  if (!status) return { noOp: true, reason: 'not_found' };
  if (isTerminalStatus(status)) return { noOp: true, reason: 'terminal' };
  let newRunId = '';
  const move = await stopAndCancel(runId, deps, 'cancelAndRestart', () => {
    newRunId = insertRunCopy(deps.db, runId);
  });
  if (!move) return { noOp: true, reason: 'race' };
  await deps.deletePendingDraftsForRun(runId); // before the copy drafts its own
  deps.logger?.debug('[cancelAndRestart] the run begins anew', { runId, newRunId });
  await deps.startRun?.(newRunId);
  return { newRunId };
}
