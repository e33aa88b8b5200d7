/** The sprints and their lanes as they are stored, and as everybody else sees them. */

import type { CliSubstrate } from '../../../../shared/types/executionModel';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { SprintBatchEnd, SprintLane, SprintLaneStatus } from '../../../../shared/types/sprintBatch';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { statement } from '../../database/statement';
import { selectLaneVerifications } from './laneVerification';

/**
 * A lane joined with its task. The ref and title are null when the task row no longer exists,
 * because the left join keeps the lane all the same.
 */
export interface LaneRow {
  taskId: string;
  status: SprintLaneStatus;
  currentStepId: string | null;
  attempts: number;
  updatedAt: string;
  ref: string | null;
  title: string | null;
}

const rowsOf = statement<[batchId: string], LaneRow>(`
  SELECT lane.task_id AS taskId, lane.status, lane.current_step_id AS currentStepId, lane.attempts,
    lane.updated_at AS updatedAt, task.ref, task.title
  FROM sprint_batch_tasks lane LEFT JOIN tasks task ON task.id = lane.task_id
  WHERE lane.batch_id = ?
  ORDER BY lane.id`);

export function selectLaneRows(db: DatabaseLike, batchId: string): LaneRow[] {
  return rowsOf(db).all(batchId);
}

/** What is not stored of a lane is worked out for the whole sprint at once. */
export function selectLanes(db: DatabaseLike, batchId: string): SprintLane[] {
  const rows = selectLaneRows(db, batchId);
  const blockedBy = selectBlockedByRefs(db, batchId);
  const verifications = selectLaneVerifications(db, batchId, rows);
  // The rows set the order and number of lanes; the two maps only add to them. A task without an
  // entry gets an empty list or null, so readers never meet undefined.
  return rows.map((row) => ({
    batchId,
    ...row,
    blockedByRefs: blockedBy.get(row.taskId) ?? [],
    visualVerification: verifications.get(row.taskId) ?? null,
  }));
}

/**
 * An edge counts only while both tasks have lanes in this sprint and the prerequisite is not
 * integrated. If B depends on A and A is running or failed, B is blocked by A's ref; once A is
 * integrated, the row drops out. The id stands in for a ref that is missing.
 */
const unmetPrerequisites = statement<[batchId: string], { taskId: string; ref: string }>(`
  SELECT edge.task_id AS taskId, COALESCE(task.ref, edge.depends_on_task_id) AS ref
  FROM sprint_batch_tasks waiting
  JOIN task_dependencies edge ON edge.task_id = waiting.task_id AND edge.kind = 'blocking'
  JOIN sprint_batch_tasks unmet ON unmet.batch_id = waiting.batch_id
    AND unmet.task_id = edge.depends_on_task_id AND unmet.status <> 'integrated'
  LEFT JOIN tasks task ON task.id = edge.depends_on_task_id
  WHERE waiting.batch_id = ?
  ORDER BY edge.id`);

/** By the task that waits. What lies outside the sprint holds up no lane of it. */
export function selectBlockedByRefs(db: DatabaseLike, batchId: string): Map<string, string[]> {
  // Only waiting tasks become keys, so a lookup for an unblocked lane finds nothing and the caller
  // needs its own default.
  const byTask = groupedBy(unmetPrerequisites(db).all(batchId), ({ taskId }) => taskId);
  return new Map([...byTask].map(([taskId, edges]) => [taskId, edges.map(({ ref }) => ref)]));
}

/**
 * Failed lanes count as open, just like queued and running ones.
 */
const openLanes = statement<[batchId: string], { count: number }>(`
  SELECT COUNT(*) AS count FROM sprint_batch_tasks WHERE batch_id = ? AND status <> 'integrated'`);

export function countOpenLanes(db: DatabaseLike, batchId: string): number {
  // COUNT yields a row even when nothing matches, so an unknown sprint gives 0 and the assertion
  // holds.
  return openLanes(db).get(batchId)!.count;
}

export interface SprintBatch {
  id: string;
  project_id: number;
  status: string;
}

const batchById = statement<[batchId: string], SprintBatch>(
  'SELECT id, project_id, status FROM sprint_batches WHERE id = ?',
);

export function findBatch(db: DatabaseLike, batchId: string): SprintBatch | undefined {
  return batchById(db).get(batchId);
}

const insertBatchRow = statement<[id: string, projectId: number, substrate: string, branch: string]>(`
  INSERT INTO sprint_batches (id, project_id, substrate, status, integration_branch)
  VALUES (?, ?, ?, 'running', ?)`);

export function insertBatch(db: DatabaseLike, id: string, projectId: number, substrate: CliSubstrate): void {
  // The branch takes the first eight characters of the id: 3f9a1c2e77b0 would give
  // sprint/3f9a1c2e.
  insertBatchRow(db).run(id, projectId, substrate, `sprint/${id.slice(0, 8)}`);
}

/**
 * Only the two keys are given; the other columns take the defaults of the table.
 */
const insertLaneRow = statement<[batchId: string, taskId: string]>(
  'INSERT INTO sprint_batch_tasks (batch_id, task_id) VALUES (?, ?)',
);

export function insertLane(db: DatabaseLike, batchId: string, taskId: string): void {
  insertLaneRow(db).run(batchId, taskId);
}

/**
 * A field left out keeps its stored value. The attempt replaces the stored number and is not added
 * to it.
 */
export interface LaneFields {
  status?: SprintLaneStatus;
  currentStepId?: string;
  attempt?: number;
}

// Two drivers write the same lane, so each touches only what it names.
const updateLaneRow = statement<[Record<string, string | number | null>]>(`
  UPDATE sprint_batch_tasks SET
    status = COALESCE(@status, status),
    current_step_id = COALESCE(@currentStepId, current_step_id),
    attempts = COALESCE(@attempt, attempts),
    integrated_at = CASE @status WHEN 'integrated' THEN @now ELSE integrated_at END,
    updated_at = @now
  WHERE batch_id = @batchId AND task_id = @taskId`);

export function writeLane(db: DatabaseLike, batchId: string, taskId: string, fields: LaneFields): void {
  // Null means "keep" to the COALESCE calls above, so a lane at attempt 2 that gets only a status
  // keeps its step and its 2. An attempt of 0 is still written, as only null is skipped. For the
  // same reason a step cannot be cleared here; requeueFailedLanes does that.
  const { status = null, currentStepId = null, attempt = null } = fields;
  const now = new Date().toISOString();
  updateLaneRow(db).run({ batchId, taskId, status, currentStepId, attempt, now });
}

/**
 * The status is tested inside the DELETE itself, so a lane cannot start between a check and its
 * removal.
 */
const deleteQueuedLane = statement<[batchId: string, taskId: string]>(
  `DELETE FROM sprint_batch_tasks WHERE batch_id = ? AND task_id = ? AND status = 'queued'`,
);

/** False when its task is under way already. */
export function deleteLane(db: DatabaseLike, batchId: string, taskId: string): boolean {
  // Also false for a lane that has failed or is integrated, and for a task without a lane here.
  return deleteQueuedLane(db).run(batchId, taskId).changes === 1;
}

/**
 * RETURNING names exactly the lanes that this statement changed, so no second query has to guess
 * them. Integrated lanes never match and keep their work.
 */
const requeue = statement<[now: string, batchId: string, alsoFrom: SprintLaneStatus], { taskId: string }>(`
  UPDATE sprint_batch_tasks SET status = 'queued', current_step_id = NULL, attempts = 0, updated_at = ?
  WHERE batch_id = ? AND status IN ('failed', ?)
  RETURNING task_id AS taskId`);

/** Answers their tasks. The lanes begin anew, at the first step and attempt; those at work too, if need be. */
export function requeueFailedLanes(db: DatabaseLike, batchId: string, alsoAtWork = false): string[] {
  const now = new Date().toISOString();
  // The last parameter fills the second place in the IN list. With one lane failed, one running
  // and one integrated, 'running' requeues the first two; repeating 'failed' adds nothing and
  // requeues only the first.
  return requeue(db)
    .all(now, batchId, alsoAtWork ? 'running' : 'failed')
    .map(({ taskId }) => taskId);
}

/**
 * The status test lets only the first end through: after 'failed', a later 'completed' changes no
 * row and the first completion time stays.
 */
const end = statement<[{ status: SprintBatchEnd; now: string; batchId: string }]>(`
  UPDATE sprint_batches SET status = @status, completed_at = @now, updated_at = @now
  WHERE id = @batchId AND status NOT IN ('completed', 'failed', 'canceled')`);

/** False when it has ended already, or was never there. */
export function endBatch(db: DatabaseLike, batchId: string, status: SprintBatchEnd): boolean {
  return end(db).run({ status, now: new Date().toISOString(), batchId }).changes === 1;
}

/**
 * Completed and canceled sprints stay ended. Back at 'running', the sprint can take new lanes and
 * be ended once more by endBatch. Its lanes are not touched here; requeueFailedLanes resets those.
 */
const revive = statement<[now: string, batchId: string]>(`
  UPDATE sprint_batches SET status = 'running', completed_at = NULL, updated_at = ?
  WHERE id = ? AND status = 'failed'`);

export function reviveBatch(db: DatabaseLike, batchId: string): boolean {
  return revive(db).run(new Date().toISOString(), batchId).changes === 1;
}

/**
 * datetime() brings the stored times into one form before they are compared, and the id settles
 * ties, so the order is stable.
 */
const runsOfBatch = statement<[batchId: string], { id: string }>(
  'SELECT id FROM workflow_runs WHERE batch_id = ? ORDER BY datetime(created_at), id',
);

/** Usually one. */
export function selectRunIdsOfBatch(db: DatabaseLike, batchId: string): string[] {
  return runsOfBatch(db)
    .all(batchId)
    .map(({ id }) => id);
}
