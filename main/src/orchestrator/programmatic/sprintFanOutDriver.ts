/*
 * Gives the walk over a sprint its view of the lanes and its way to write to them. The returned
 * methods share one database, one lane store and one batch id, so callers pass only run ids,
 * collection names and lane fields. Reads run their queries when asked and keep nothing here
 * between calls; a collection other than `tasks` gives an empty result. Writes pass through one
 * helper that logs an error and goes on, so a caller never learns that a lane was not stored.
 */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { selectRunTurns } from '../runs/runTurns';
import type { SprintLaneStore } from '../sprintLaneStore';
import { selectLaneRows } from '../sprintLanes/laneTable';
import type { FanOutDriver, LaneWrite } from './controllerTypes';
import { readObjection } from './stepVerdicts';

const OVER_TASKS = 'tasks';

/**
 * The join tests only the waiting task. The task it waits for may lie outside the batch, so an id
 * returned here need not have a lane.
 */
const prerequisites = statement<[batchId: string], { taskId: string; other: string }>(`
  SELECT edge.task_id AS taskId, edge.depends_on_task_id AS other
  FROM task_dependencies edge JOIN sprint_batch_tasks lane ON lane.task_id = edge.task_id
  WHERE lane.batch_id = ? AND edge.kind = 'blocking' ORDER BY edge.id`);

const files = statement<[batchId: string], { taskId: string; other: string }>(`
  SELECT file.task_id AS taskId, file.file_path AS other
  FROM task_files file JOIN sprint_batch_tasks lane ON lane.task_id = file.task_id
  WHERE lane.batch_id = ? ORDER BY file.id`);

/** The lanes of one sprint, for the walk that works on them. */
export function createSprintFanOutDriver(
  { db, lanes, logger }: { db: DatabaseLike; lanes: SprintLaneStore; logger: LoggerLike },
  batchId: string,
): FanOutDriver {
  const rowsOf = (over: string) => (over === OVER_TASKS ? selectLaneRows(db, batchId) : []);
  // A task without rows has no entry at all, not an empty list, so readers must allow for a
  // missing key.
  const othersOf = (select: typeof files, over: string) => {
    const rows = over === OVER_TASKS ? select(db).all(batchId) : [];
    const byTask = groupedBy(rows, ({ taskId }) => taskId);
    return new Map([...byTask].map(([taskId, own]) => [taskId, own.map(({ other }) => other)]));
  };
  const write = ({ runId, itemId: taskId, ...fields }: LaneWrite) => {
    try {
      lanes.updateLane({ runId, batchId, taskId, ...fields });
    } catch (error) {
      const context = { runId, itemId: taskId, error: errorMessage(error) };
      logger.debug('[fanOutDriver] driveLane skipped (fail-soft)', context);
    }
  };
  return {
    resolveItems: (_runId, over) =>
      rowsOf(over).flatMap(({ taskId, status }) => (isSettled(status) ? [] : [taskId])),
    settledItems: (_runId, over) =>
      new Map(rowsOf(over).flatMap(({ taskId, status }) => (isSettled(status) ? [[taskId, status]] : []))),
    cutOffItems: (runId, over) =>
      new Map(
        rowsOf(over).flatMap(({ taskId, status, currentStepId: stepId, attempts }) => {
          if (status !== 'running' || !stepId) return [];
          // A turn that was broken off has no `endedAt`. The search from the back passes over it
          // to the last one that ended.
          const last = selectRunTurns(db, runId, taskId).findLast(({ endedAt }) => endedAt);
          const feedback = last && readObjection(last.stepId, last.text);
          // Attempts count from 1 here: a stored 0 becomes 1, a stored 3 stays 3.
          return [[taskId, withoutAbsent({ stepId, attempt: Math.max(attempts, 1), feedback })]];
        }),
      ),
    dependencies: (_runId, over) => othersOf(prerequisites, over),
    expectedFiles: (_runId, over) => othersOf(files, over),
    driveLane: (lane) => {
      // A lane that begins anew is on its first attempt again, whatever was stored before a restart.
      const begins = lane.status === 'running' && lane.attempt === undefined;
      const stored = begins && rowsOf(OVER_TASKS).find(({ taskId }) => taskId === lane.itemId);
      // With 2 attempts stored, a new beginning writes `attempt: 0`. With 0 stored there is
      // nothing to reset, and the lane goes through as given.
      write(stored && stored.attempts > 0 ? { ...lane, attempt: 0 } : lane);
    },
    reviveLane: ({ runId, itemId }) => write({ runId, itemId, status: 'running', allowedStepIds: [] }),
  };
}

function isSettled(status: string): status is 'integrated' | 'failed' {
  return status === 'integrated' || status === 'failed';
}
