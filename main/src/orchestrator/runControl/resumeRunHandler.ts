/*
 * Moves a paused run back to 'running' and starts its next turn without any new text. Checks and
 * status change share one guard, and a string coming out of it is a reason to refuse.
 */
import type { NoOp } from '../../../../shared/types/noOp';
import { redrive, withRunGuard } from '../runs/runQueueDiscipline';
import { announceRun, moveRun } from '../runs/transitions';
import { selectRun } from '../workflowStore';
import { canGoOn, stageNextTurn, type WakeRunDeps } from './wakeRun';

export type ResumeRunResult = { delivered: true } | NoOp<'not_found' | 'not_paused' | 'no_session' | 'race'>;

/** Lets a run go on that somebody has put aside. */
export async function resumeRunHandler(runId: string, deps: WakeRunDeps): Promise<ResumeRunResult> {
  const { db } = deps;
  const run = await withRunGuard(deps.runQueues, runId, () => {
    const found = selectRun(db, runId);
    if (!found) return 'not_found';
    if (found.status !== 'paused') return 'not_paused';
    if (!canGoOn(db, found)) return 'no_session';
    const move = moveRun(db, runId, { from: 'paused', to: 'running' });
    announceRun(db, move);
    // This row was read before the move, so its status still says 'paused' when stageNextTurn gets
    // it.
    return move ? found : 'race';
  });
  if (typeof run === 'string') return { noOp: true, reason: run };
  const failureText = '[resumeRun] execute() rejected after the run was resumed';
  void redrive(runId, () => stageNextTurn(deps, run), { ...deps, failureText });
  return { delivered: true };
}
