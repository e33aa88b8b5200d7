/*
 * Moves a failed run back to 'running' and gives it a text for its next turn. The checks and the
 * status change share one guard, which yields either the row or a reason as a string. The turn is
 * staged after the guard and only for a row.
 */
import type { NoOp } from '../../../../shared/types/noOp';
import { redrive, withRunGuard } from '../runs/runQueueDiscipline';
import { announceRun, moveRun } from '../runs/transitions';
import { selectRun } from '../workflowStore';
import { canGoOn, stageNextTurn, type WakeRunDeps } from './wakeRun';

export type ReopenRunResult =
  { delivered: true } | NoOp<'not_found' | 'not_failed' | 'not_sdk' | 'no_session' | 'race'>;

/** Brings a failed run back into its conversation with what a person says about it. */
export async function reopenRunHandler(
  runId: string,
  text: string,
  deps: WakeRunDeps,
): Promise<ReopenRunResult> {
  const { db } = deps;
  const run = await withRunGuard(deps.runQueues, runId, () => {
    const found = selectRun(db, runId);
    if (!found) return 'not_found';
    if (found.status !== 'failed') return 'not_failed';
    if (found.substrate !== 'sdk') return 'not_sdk';
    if (!canGoOn(db, found)) return 'no_session';
    const move = moveRun(db, runId, { from: 'failed', to: 'running', isRevival: true });
    announceRun(db, move);
    return move ? found : 'race';
  });
  if (typeof run === 'string') return { noOp: true, reason: run };
  const failureText = '[reopenRun] execute() rejected after the run was brought back';
  // Not awaited, so 'delivered' tells that the status has changed and the turn was handed on, not
  // that the turn went well.
  void redrive(runId, () => stageNextTurn(deps, run, text), { ...deps, failureText });
  return { delivered: true };
}
