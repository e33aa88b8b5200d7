import type { NoOp } from '../../../../shared/types/noOp';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { AWAITING_VERIFY_STEP, SPRINT_VISUAL_VERIFY_STEP } from '../../../../shared/types/sprintBatch';
import type { FanOutInnerStep } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { errorMessage } from '../../utils/errorMessage';
import { resolveTaskByRefOrId } from '../backlog/dependencies';
import { resolveRunFanOutInner } from '../laneChainResolution';
import type { RunExecutor } from '../runExecutor';
import { selectLaneRows } from '../sprintLanes/laneTable';
import { selectRun } from '../workflowStore';

export interface LaneRewindDeps {
  db: DatabaseLike;
  hasActiveExecution: (runId: string) => boolean;
  requestLaneRewind: RunExecutor['requestLaneRewind'];
  /** One for each agent of the run that is in the middle of a turn. */
  listLiveSpawnKeys: (runId: string) => string[];
  abortLaneSpawn: (spawnKey: string) => Promise<unknown>;
  logger?: LoggerLike;
}

export type LaneRewindResult =
  | { delivered: true; taskId: string; stepId: string }
  | NoOp<
      | 'not_found'
      | 'not_programmatic'
      | 'not_live'
      | 'no_batch'
      | 'no_chain'
      | 'unknown_step'
      | 'task_not_found'
      | 'integrated'
      | 'target_not_prior'
    >;

/** The question of one lane makes the whole run wait, while the others work on. */
const LIVE_STATUSES: readonly RunStatus[] = ['running', 'awaiting_review', 'awaiting_input'];

/** Sends one task of a sprint back to an earlier step. Its lane does that itself; the others hear nothing of it. */
export async function laneRewindHandler(
  runId: string,
  taskRef: string,
  stepId: string,
  deps: LaneRewindDeps,
): Promise<LaneRewindResult> {
  const { db, logger } = deps;
  const run = selectRun(db, runId);
  if (!run) return { noOp: true, reason: 'not_found' };
  if (run.execution_model !== 'programmatic') return { noOp: true, reason: 'not_programmatic' };
  // Without its walk nobody would read the request, and the next walk would take it for a new one.
  const isLive = LIVE_STATUSES.includes(run.status) && deps.hasActiveExecution(runId);
  if (!isLive) return { noOp: true, reason: 'not_live' };
  if (!run.batch_id) return { noOp: true, reason: 'no_batch' };
  const chain = resolveRunFanOutInner(db, runId);
  if (!chain) return { noOp: true, reason: 'no_chain' };
  const target = chain.findIndex(({ id }) => id === stepId);
  if (target < 0) return { noOp: true, reason: 'unknown_step' };
  const taskId = resolveTaskByRefOrId(db, run.project_id, taskRef)?.id;
  const lane = selectLaneRows(db, run.batch_id).find((row) => row.taskId === taskId);
  if (!lane) return { noOp: true, reason: 'task_not_found' };
  if (lane.status === 'integrated') return { noOp: true, reason: 'integrated' };
  if (lane.status !== 'running') return { noOp: true, reason: 'not_live' };
  const position = laneChainIndex(chain, lane.currentStepId);
  if (position >= 0 && target > position) return { noOp: true, reason: 'target_not_prior' };

  deps.requestLaneRewind(runId, lane.taskId, stepId); // first, or the lane takes the end of its agent for a failure
  const spawnKey = `${runId}:${lane.taskId}`;
  try {
    if (deps.listLiveSpawnKeys(runId).includes(spawnKey)) await deps.abortLaneSpawn(spawnKey);
  } catch (error) {
    // The lane goes back all the same, when its agent is done.
    logger?.warn('[laneRewind] the agent of the lane could not be stopped', {
      spawnKey,
      error: errorMessage(error),
    });
  }
  return { delivered: true, taskId: lane.taskId, stepId };
}

/** -1 for a lane that has not said where it is; it may go anywhere. */
function laneChainIndex(chain: readonly FanOutInnerStep[], currentStepId: string | null): number {
  const indexOf = (stepId: string | null) => chain.findIndex(({ id }) => id === stepId);
  if (currentStepId !== AWAITING_VERIFY_STEP) return indexOf(currentStepId);
  const verification = indexOf(SPRINT_VISUAL_VERIFY_STEP);
  return verification < 0 ? chain.length - 1 : verification;
}
