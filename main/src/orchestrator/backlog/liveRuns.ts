/** Whether somebody is at work on a task right now. A run is live until it has ended. */
import {
  type BacklogEntityType,
  ORCHESTRATOR_ACTOR,
  TaskChangeError,
} from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { TERMINAL_RUN_STATUSES_SQL_IN } from '../../../../shared/workflows/runStateMachine';
import { hasColumn } from '../../database/shape';
import { statement } from '../../database/statement';

/**
 * An SQL condition about the task whose id is the expression `task`: a live run works on it directly, or as a lane of
 * its sprint.
 */
export function hasLiveRunSql(db: DatabaseLike, task: string): string {
  const isLive = `status NOT IN ${TERMINAL_RUN_STATUSES_SQL_IN}`;
  const direct = `EXISTS (SELECT 1 FROM workflow_runs WHERE task_id = ${task} AND ${isLive})`;
  if (!hasColumn(db, 'workflow_runs', 'batch_id')) return direct;
  const asLane = `EXISTS (
    SELECT 1 FROM sprint_batch_tasks lane JOIN workflow_runs run ON run.batch_id = lane.batch_id
    WHERE lane.task_id = ${task} AND run.${isLive})`;
  return `(${direct} OR ${asLane})`;
}

const taskIsHeld = statement<[{ taskId: string }], { isHeld: 0 | 1 }>(
  (db) => `SELECT ${hasLiveRunSql(db, '@taskId')} AS isHeld`,
);

export function hasLiveRun(db: DatabaseLike, taskId: string): boolean {
  return taskIsHeld(db).get({ taskId })?.isHeld === 1;
}

/** Only the system itself moves, archives or deletes a task under the hands of its agent. */
export function refuseWhileRunning(
  db: DatabaseLike,
  actor: string,
  type: BacklogEntityType,
  id: string,
): void {
  if (actor === ORCHESTRATOR_ACTOR || type !== 'task' || !hasLiveRun(db, id)) return;
  throw new TaskChangeError('active_runs', `task ${id} has an active run`);
}

const runIsLive = statement<[runId: string]>(
  `SELECT 1 FROM workflow_runs WHERE id = ? AND status NOT IN ${TERMINAL_RUN_STATUSES_SQL_IN}`,
);

/** Never throws: a run that cannot be read holds nothing up. */
export function isRunLive(db: DatabaseLike, runId: string): boolean {
  try {
    return runIsLive(db).get(runId) !== undefined;
  } catch {
    return false;
  }
}
