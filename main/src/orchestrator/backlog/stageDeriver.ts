/**
 * The stage that follows from the runs of a task: "In development" while one is at work, "Done" once one is merged,
 * and else back to where the task came from. An epic follows its tasks. Every move is an ordinary change of the
 * backlog, so it shows in the history and on the page.
 */
import {
  DONE_POSITION,
  ORCHESTRATOR_ACTOR,
  STAGE_POSITIONS,
  TaskChangeError,
} from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { TERMINAL_RUN_STATUSES } from '../../../../shared/workflows/runStateMachine';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import type { UpdateEntity } from './changes';
import { findEntityById, type StoredEntity } from './entityTable';
import { hasLiveRunSql } from './liveRuns';
import { findStage, stageAt, stageToReturnTo } from './stages';

export interface StageWriter {
  db: DatabaseLike;
  logger: LoggerLike;
  applyChange: (projectId: number, change: UpdateEntity) => Promise<unknown>;
}

export interface TaskRun {
  status: string;
  outcome: string | null;
  /** Null for a run of the task alone. A run that is linked in both ways counts as the lane. */
  laneStatus: string | null;
}

/** Null leaves the task where it is. */
export function deriveStage(runs: readonly TaskRun[]): 'done' | 'inDevelopment' | 'entry' | null {
  if (runs.length === 0) return null;
  const isMerged = ({ outcome, laneStatus }: TaskRun) =>
    outcome === 'merged' && (laneStatus === null || laneStatus === 'integrated');
  if (runs.some(isMerged)) return 'done';
  const hasEnded = ({ status }: TaskRun) => TERMINAL_RUN_STATUSES.some((terminal) => terminal === status);
  return runs.every(hasEnded) ? 'entry' : 'inDevelopment';
}

// Runs store their time in another form than the router, and a run may begin in the second of the reopening.
const runsOfTask = statement<[{ taskId: string }], TaskRun>(`
  SELECT run.status, run.outcome, lane.status AS laneStatus
  FROM tasks task
  JOIN workflow_runs run ON run.task_id = task.id
    OR run.batch_id IN (SELECT batch_id FROM sprint_batch_tasks WHERE task_id = task.id)
  LEFT JOIN sprint_batch_tasks lane ON lane.batch_id = run.batch_id AND lane.task_id = task.id
  WHERE task.id = @taskId
    AND (task.reopened_at IS NULL OR datetime(run.created_at) >= datetime(task.reopened_at))`);

export async function recomputeStage(writer: StageWriter, entityId: string): Promise<void> {
  const entity = findEntityById(writer.db, entityId);
  if (!entity) throw new TaskChangeError('not_found', `task ${entityId} not found`);
  if (findStage(writer.db, entity.row.stage_id)?.is_terminal) return; // only a person takes it from there
  if (entity.type !== 'task') {
    if (hasMergedRun(writer.db, entityId)) await moveTo(writer, entity, 'done');
    return;
  }
  const target = deriveStage(runsOfTask(writer.db).all({ taskId: entityId }));
  if (target) await moveTo(writer, entity, target);
}

const mergedRun = statement<[entityId: string]>(
  `SELECT 1 FROM workflow_runs WHERE task_id = ? AND outcome = 'merged' LIMIT 1`,
);

function hasMergedRun(db: DatabaseLike, entityId: string): boolean {
  return mergedRun(db).get(entityId) !== undefined;
}

async function moveTo(
  writer: StageWriter,
  { type, row }: StoredEntity,
  target: keyof typeof STAGE_POSITIONS | 'entry',
): Promise<void> {
  const stage =
    target === 'entry'
      ? stageToReturnTo(writer.db, row)
      : stageAt(writer.db, row.board_id, STAGE_POSITIONS[target]);
  if (!stage || stage.id === row.stage_id) return;
  await writer.applyChange(row.project_id, {
    actor: ORCHESTRATOR_ACTOR,
    entityType: type,
    taskId: row.id,
    stageId: stage.id,
    kind: 'execution-stage',
  });
}

/** Remembers where the task stood before its first run, so that it can return. */
export async function captureEntryStage(writer: StageWriter, taskId: string, runId?: string): Promise<void> {
  const task = findEntityById(writer.db, taskId, 'task')?.row;
  const stage = task && findStage(writer.db, task.stage_id);
  if (!stage || task.entry_stage_id || stage.is_terminal || stage.write_policy === 'derived') return;
  await writer.applyChange(task.project_id, {
    actor: ORCHESTRATOR_ACTOR,
    taskId,
    runId: runId ?? null,
    kind: 'entry-stage-capture',
    fields: { entryStageId: stage.id },
  });
}

const lanes = statement<[batchId: string], { taskId: string }>(
  'SELECT task_id AS taskId FROM sprint_batch_tasks WHERE batch_id = ? ORDER BY id',
);
const firstRun = statement<[batchId: string], { id: string }>(
  'SELECT id FROM workflow_runs WHERE batch_id = ? ORDER BY datetime(created_at), id LIMIT 1',
);

export async function recomputeBatch(writer: StageWriter, batchId: string): Promise<void> {
  const tasks = readIfThere(() => lanes(writer.db).all(batchId)) ?? [];
  const runId = tasks.length > 0 ? firstRun(writer.db).get(batchId)?.id : undefined;
  for (const { taskId } of tasks) {
    await recomputeOrLog(writer, taskId, `recomputeTasksForBatch: task ${taskId} (batch ${batchId})`, runId);
  }
}

const strayTasks = statement<[], { taskId: string }>(
  (db) => `
    SELECT task.id AS taskId FROM tasks task JOIN board_stages stage ON stage.id = task.stage_id
    WHERE stage.write_policy = 'derived' OR (stage.is_terminal = 0 AND ${hasLiveRunSql(db, 'task.id')})`,
);

/** After a start: runs may have ended, or begun, without anybody looking at their tasks. */
export async function sweepStages(writer: StageWriter): Promise<void> {
  for (const { taskId } of strayTasks(writer.db).all()) {
    await recomputeOrLog(writer, taskId, `sweepStaleDerivedStageTasks: task ${taskId}`);
  }
}

async function recomputeOrLog(
  writer: StageWriter,
  taskId: string,
  what: string,
  runId?: string,
): Promise<void> {
  try {
    await captureEntryStage(writer, taskId, runId);
    await recomputeStage(writer, taskId);
  } catch (error) {
    writer.logger.warn(`[TaskChangeRouter] ${what} failed (continuing): ${(error as Error).message}`);
  }
}

interface EpicProgress {
  tasks: number;
  done: number;
}

// Drafts, archived tasks and the copies of an experiment say nothing about an epic on the board. The "+" keeps SQLite
// from an index by which it would go through every task that is in no experiment.
const epicProgress = statement<[epicId: string], EpicProgress>(`
  SELECT COUNT(*) AS tasks, COUNT(CASE WHEN stage.position = ${DONE_POSITION} THEN 1 END) AS done
  FROM epics epic
  JOIN tasks task ON task.parent_epic_id = epic.id AND +task.experiment_id IS epic.experiment_id
  JOIN board_stages stage ON stage.id = task.stage_id
  WHERE epic.id = ? AND task.archived_at IS NULL AND task.approved_at IS NOT NULL`);

export async function recomputeEpic(writer: StageWriter, epicId: string): Promise<void> {
  const epic = findEntityById(writer.db, epicId, 'epic');
  const position = epic && findStage(writer.db, epic.row.stage_id)?.position;
  const { tasks, done } = epicProgress(writer.db).get(epicId)!;
  if (!epic || position === STAGE_POSITIONS.wontDo || tasks === 0) return;
  if (tasks === done) await moveTo(writer, epic, 'done');
  else if (position === DONE_POSITION) await moveTo(writer, epic, 'readyForDevelopment');
}
