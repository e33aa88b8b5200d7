import type { NoOp } from '../../../../shared/types/noOp';
import { isTerminalStatus } from '../../../../shared/workflows/runStateMachine';
import { errorMessage } from '../../utils/errorMessage';
import { readRunStatus } from '../runs/transitions';
import { type NudgeResult, type NudgeRunDeps, nudgeRunHandler } from './nudgeRunHandler';

export interface InterruptAndSendDeps extends NudgeRunDeps {
  /** One for each agent of the run that is in the middle of a turn. */
  listLiveSpawnKeys: (runId: string) => string[];
  abortRunSpawn: (spawnKey: string) => Promise<unknown>;
  /** Writes into the run's transcript. */
  injectEvent: (runId: string, event: object) => void;
}

/** Ends what the agent does at this moment, and tells it something else. */
export async function interruptAndSendHandler(
  runId: string,
  text: string,
  deps: InterruptAndSendDeps,
): Promise<NudgeResult | NoOp<'terminal'>> {
  const status = readRunStatus(deps.db, runId);
  if (!status) return { noOp: true, reason: 'not_found' };
  if (isTerminalStatus(status)) return { noOp: true, reason: 'terminal' };
  const live = deps.listLiveSpawnKeys(runId);
  for (const spawnKey of live) await deps.abortRunSpawn(spawnKey);
  if (live.length > 0) recordInterruptedMarker(runId, deps);
  return nudgeRunHandler(runId, text, deps);
}

function recordInterruptedMarker(runId: string, { injectEvent, logger }: InterruptAndSendDeps): void {
  try {
    injectEvent(runId, { type: 'system', subtype: 'assistant_interrupted' });
  } catch (error) {
    const context = { runId, error: errorMessage(error) };
    logger.warn('[interruptAndSend] the "Interrupted" transcript marker could not be written', context);
  }
}
