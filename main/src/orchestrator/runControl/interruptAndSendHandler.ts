import type { NoOp } from '../../../../shared/types/noOp';
import { isTerminalStatus } from '../../../../shared/workflows/runStateMachine';
import { errorMessage } from '../../utils/errorMessage';
import type { RunExecutor } from '../runExecutor';
import { selectRun } from '../workflowStore';
import { type NudgeResult, type NudgeRunDeps, nudgeRunHandler } from './nudgeRunHandler';

export interface InterruptAndSendDeps extends NudgeRunDeps {
  runExecutor: NudgeRunDeps['runExecutor'] & Pick<RunExecutor, 'requestProgrammaticCancel'>;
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
  const { db, runExecutor, listLiveSpawnKeys, abortRunSpawn } = deps;
  const run = selectRun(db, runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  if (isTerminalStatus(run.status)) return { noOp: true, reason: 'terminal' };
  const live = listLiveSpawnKeys(runId);
  if (live.length > 0) {
    runExecutor.requestProgrammaticCancel(runId); // or the step would count as failed
    for (const spawnKey of live) await abortRunSpawn(spawnKey);
    recordInterruptedMarker(runId, deps);
  } else if (run.execution_model === 'programmatic' && runExecutor.hasActiveExecution(runId)) {
    // It waits for a person, perhaps for days, and the words would wait behind it.
    return { noOp: true, reason: 'not_idle' };
  }
  return nudgeRunHandler(runId, text, deps, { deliveredAt: 'turn-start' }); // its end may be days away
}

function recordInterruptedMarker(runId: string, { injectEvent, logger }: InterruptAndSendDeps): void {
  try {
    injectEvent(runId, { type: 'system', subtype: 'assistant_interrupted' });
  } catch (error) {
    const context = { runId, error: errorMessage(error) };
    logger.warn('[interruptAndSend] the "Interrupted" transcript marker could not be written', context);
  }
}
