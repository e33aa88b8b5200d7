/*
 * Stops a run's agents and moves the run to 'paused', or answers with the reason why it could not.
 * The refusals are decided from one reading of the row, before anything is touched. Then the walk
 * is aborted, the agents are stopped, and the new status is written last.
 */
import type { CliSubstrate } from '../../../../shared/types/executionModel';
import type { NoOp } from '../../../../shared/types/noOp';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { allowedSourcesFor } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { announceRun, moveRun } from '../runs/transitions';
import { type StopRunDeps, stopAgents, writeAfterStop } from './stopRun';

export interface PauseRunDeps extends StopRunDeps {
  /** Ends the walk through the steps before its agent, which would otherwise seem to have finished. */
  abortProgrammaticWalk?: (runId: string) => boolean;
}

export const PAUSABLE_STATUSES: readonly RunStatus[] = allowedSourcesFor('paused');

const runById = statement<[runId: string], { status: RunStatus; substrate: CliSubstrate }>(
  'SELECT status, substrate FROM workflow_runs WHERE id = ?',
);

/** Puts a run aside with all that it takes to go on: its conversation and its step. */
export async function pauseRunHandler(
  runId: string,
  deps: PauseRunDeps,
): Promise<{ success: true } | NoOp<'not_found' | 'not_pausable' | 'not_sdk' | 'race'>> {
  const run = runById(deps.db).get(runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  if (!PAUSABLE_STATUSES.includes(run.status)) return { noOp: true, reason: 'not_pausable' };
  // Refused before anything is stopped, so a run on another substrate keeps its agents at work.
  if (run.substrate !== 'sdk') return { noOp: true, reason: 'not_sdk' };
  deps.abortProgrammaticWalk?.(runId);
  await stopAgents(runId, deps, 'pauseRun');
  // The callback may be handed further source states in alsoFrom. Only when there are some does
  // the move count as a revival.
  const move = await writeAfterStop(runId, deps, 'pauseRun', (alsoFrom) => {
    const paused = moveRun(deps.db, runId, {
      from: [...PAUSABLE_STATUSES, ...alsoFrom],
      to: 'paused',
      isRevival: alsoFrom.length > 0,
    });
    announceRun(deps.db, paused);
    return paused;
  });
  return move ? { success: true } : { noOp: true, reason: 'race' };
}
