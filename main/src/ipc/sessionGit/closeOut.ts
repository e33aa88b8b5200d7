/** What the backlog and the runs of a session learn once its branch is on the main branch. */
import { DONE_POSITION, ORCHESTRATOR_ACTOR } from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { SprintLane } from '../../../../shared/types/sprintBatch';
import type { DatabaseService } from '../../database';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import { findStage, stageAt, stageToReturnTo } from '../../orchestrator/backlog/stages';
import { DynamicWorkflowTracker } from '../../orchestrator/dynamicWorkflows';
import {
  selectSessionBatchIds,
  selectSessionsOfCompletedSprints,
  stampSessionRunsMerged,
} from '../../orchestrator/runs/sessionRunOutcomes';
import { SprintLaneStore } from '../../orchestrator/sprintLaneStore';
import { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import { isRepositoryRoot } from '../../services/git';
import type { WorktreeManager } from '../../services/worktreeManager';
import { errorMessage } from '../../utils/errorMessage';

/**
 * Sprints that were marked as complete before this moment, in SQLite's form, may have landed all the same: nobody
 * looked then.
 */
export const LANDED_CLOSE_OUT_BACKFILL_CUTOFF = '2026-09-21 00:00:00';

export interface CloseOut {
  stampedRuns: number;
  tasksMovedToDone: number;
  /** Tasks that are not where they belong, since moving them has failed. */
  tasksLeft: number;
}

/** A task that cannot be moved keeps no other from its place. Runs that began after `until` are left alone. */
export async function closeOutSessionAfterLanding(
  databaseService: Pick<DatabaseService, 'getDb'>,
  sessionId: string,
  mergeSha: string | null,
  logger: LoggerLike,
  until?: string,
): Promise<CloseOut> {
  const db = databaseService.getDb();
  const stampedRuns = stampSessionRunsMerged(db, sessionId, mergeSha || null, until);
  let tasksMovedToDone = 0;
  let tasksLeft = 0;
  for (const batchId of selectSessionBatchIds(db, sessionId, until)) {
    for (const lane of SprintLaneStore.getInstance().listLanes(batchId)) {
      try {
        const hasMoved = await settleLaneTask(db, lane);
        if (hasMoved && lane.status === 'integrated') tasksMovedToDone += 1;
      } catch (error) {
        tasksLeft += 1;
        logger.warn(`[IPC:git] Task ${lane.taskId} of session ${sessionId} could not be moved`, {
          error: errorMessage(error),
        });
      }
    }
    SprintLaneStore.getInstance().markBatchTerminal(batchId, 'completed');
  }
  await DynamicWorkflowTracker.tryGetInstance()?.resolveReviewItemsForSession(sessionId, ORCHESTRATOR_ACTOR);
  return { stampedRuns, tasksMovedToDone, tasksLeft };
}

async function settleLaneTask(db: DatabaseLike, { taskId, status }: SprintLane): Promise<boolean> {
  const task = findEntityById(db, taskId, 'task')?.row;
  if (!task) return false;
  const isSettled = findStage(db, task.stage_id)?.is_terminal; // by hand
  const stage =
    status === 'integrated'
      ? stageAt(db, task.board_id, DONE_POSITION)
      : status === 'failed' && !isSettled
        ? stageToReturnTo(db, task)
        : null;
  if (!stage || stage.id === task.stage_id) return false;
  await TaskChangeRouter.getInstance().applyChange(task.project_id, {
    actor: ORCHESTRATOR_ACTOR,
    entityType: 'task',
    taskId,
    stageId: stage.id,
    kind: 'execution-stage',
  });
  return true;
}

/** The finished tasks of the session's sprints that the board still shows as open. */
export function countIntegratedLaneTasksNotYetDone(
  databaseService: Pick<DatabaseService, 'getDb'>,
  sessionId: string,
  logger: LoggerLike,
): number {
  try {
    const db = databaseService.getDb();
    const lanes = selectSessionBatchIds(db, sessionId).flatMap((batchId) =>
      SprintLaneStore.getInstance().listLanes(batchId),
    );
    return lanes.filter(({ status, taskId }) => {
      const task = status === 'integrated' && findEntityById(db, taskId, 'task')?.row;
      const done = task && stageAt(db, task.board_id, DONE_POSITION);
      return task && done && done.id !== task.stage_id;
    }).length;
  } catch (error) {
    logger.warn(`[IPC:git] failed to count integrated lane tasks for session ${sessionId}:`, {
      error: errorMessage(error),
    });
    return 0;
  }
}

export interface BackfillDeps {
  databaseService: DatabaseService;
  worktreeManager: Pick<WorktreeManager, 'getProjectMainBranch' | 'getBranchLandingState' | 'getHeadCommit'>;
  logger: LoggerLike;
}

/** Runs at each start. What has landed is settled for good; a session whose worktree is gone tells nothing any more. */
export async function backfillLandedSprintCloseOuts(deps: BackfillDeps): Promise<void> {
  const { databaseService, worktreeManager, logger } = deps;
  const candidates = selectSessionsOfCompletedSprints(
    databaseService.getDb(),
    LANDED_CLOSE_OUT_BACKFILL_CUTOFF,
  );
  for (const sessionId of candidates) {
    const session = databaseService.getSession(sessionId);
    const project = session && databaseService.getProject(session.project_id);
    if (!project || !(await isRepositoryRoot(session.worktree_path))) continue;
    try {
      const mainBranch = await worktreeManager.getProjectMainBranch(project.path);
      const { landed } = await worktreeManager.getBranchLandingState(session.worktree_path, mainBranch);
      if (!landed) continue;
      const openTasks = countIntegratedLaneTasksNotYetDone(databaseService, sessionId, logger);
      const mergeSha = await worktreeManager.getHeadCommit(project.path);
      await closeOutSessionAfterLanding(databaseService, sessionId, mergeSha, logger);
      logger.info(`[Main] Session ${sessionId} had landed; ${openTasks} finished task(s) were still open`);
    } catch (error) {
      logger.warn(`[Main] Could not settle the landing of session ${sessionId}`, {
        error: errorMessage(error),
      });
    }
  }
}
