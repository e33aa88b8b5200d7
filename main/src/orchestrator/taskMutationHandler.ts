/**
 * Changes that a person asks the monitor of a run for while its sprint is under way. What an agent has begun is not
 * changed under its hands. A refusal is an answer; only what nobody expects is thrown.
 */
import {
  BACKLOG_PRIORITIES,
  type BacklogPriority,
  ORCHESTRATOR_ACTOR,
  STAGE_POSITIONS,
} from '../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { withoutAbsent } from '../../../shared/utils/withoutAbsent';
import { statement } from '../database/statement';
import { errorMessage } from '../utils/errorMessage';
import { resolveTaskByRefOrId } from './backlog/dependencies';
import type { EntityRow } from './backlog/entityTable';
import { findStage, stageAt, stageToReturnTo } from './backlog/stages';
import { SprintLaneError, type SprintLaneStore } from './sprintLaneStore';
import { selectLaneRows } from './sprintLanes/laneTable';
import type { TaskChangeRouter } from './taskChangeRouter';

/**
 * The only statement prepared in this module is a SELECT: changes to tasks go through the two
 * router functions, changes to lanes through the store.
 */
export interface TaskMutationDeps {
  db: DatabaseLike;
  applyTaskChange: TaskChangeRouter['applyChange'];
  applyTaskDelete: TaskChangeRouter['applyDelete'];
  laneStore: Pick<SprintLaneStore, 'addLane' | 'removeLane'>;
  logger: LoggerLike;
}

export type TaskMutationRefusal =
  | 'not_found'
  | 'not_programmatic'
  | 'no_batch'
  | 'task_not_found'
  | 'not_in_sprint'
  | 'already_started'
  | 'nothing_to_change'
  | 'not_eligible'
  | 'duplicate'
  | 'lane_error';

export type TaskMutationResult =
  | { ok: true; taskId: string; taskRef: string; message: string }
  | { ok: false; reason: TaskMutationRefusal; detail?: string };

/** For the person who asked for the change. */
export function describeTaskFailure({ reason, detail }: Refusal): string {
  // What detail holds depends on the reason: the reference that was asked for, or the text of an
  // error for lane_error. The empty string only fills the sentence when there is none.
  const told = detail ?? '';
  // Typed as a Record over the whole union, so a new refusal does not compile until it has a
  // sentence here.
  const sentences: Record<TaskMutationRefusal, string> = {
    not_found: 'Run not found.',
    not_programmatic: 'Only programmatic sprint runs support backlog edits.',
    no_batch: detail ?? 'This run has no active sprint batch to edit.',
    task_not_found: `No task matching '${told}' in this run's project.`,
    not_eligible: "The task couldn't be made sprint-eligible.",
    already_started: 'That task has already started — too late to change it.',
    not_in_sprint: `Task ${told} isn't in this sprint — I can only edit tasks still queued in this run's batch.`,
    duplicate: 'That task is already in the sprint.',
    nothing_to_change: 'Nothing to change — give a new title, body, or priority.',
    lane_error: detail ? `Sprint update failed: ${detail}` : 'Sprint update failed unexpectedly.',
  };
  return sentences[reason];
}

export interface TaskText {
  title?: string;
  body?: string;
  priority?: string;
}

/**
 * Checks run, task, lane, lane status and fields in that order and answers with the first that
 * fails, so nothing is written before all have passed. A started task with an unusable priority is
 * therefore told already_started, not nothing_to_change.
 */
export async function editRunTask(
  runId: string,
  { taskRef, title, body, priority }: TaskText & { taskRef: string },
  deps: TaskMutationDeps,
): Promise<TaskMutationResult> {
  const found = findLaneTask(deps.db, runId, taskRef);
  if ('reason' in found) return found;
  if (found.laneStatus !== 'queued') return refusal('already_started', taskRef);
  // An unknown priority has become undefined by now and drops out. With priority 'urgent' alone no
  // field is left and the edit is refused; with a title beside it, the title is still applied.
  const fields = withoutAbsent({ title, body, priority: toPriority(priority) });
  if (Object.keys(fields).length === 0) return refusal('nothing_to_change');
  await editAsOperator(runId, found.task, fields, deps);
  const named = title ? ` (now '${title}')` : '';
  // The row was read before the edit, so the new title in the message has to come from the
  // request; the reference is not among the fields that can change.
  return success(found.task, `Updated task ${found.task.ref || taskRef}${named}.`);
}

/** What a lane is to do on its next attempt. */
export async function adjustRunTaskForLaneTriage(
  runId: string,
  { taskRef, body }: { taskRef: string; body: string },
  deps: TaskMutationDeps,
): Promise<TaskMutationResult> {
  const found = findLaneTask(deps.db, runId, taskRef);
  if ('reason' in found) return found;
  // Wider than editRunTask, which wants a queued lane: a lane under way may have its body changed
  // for the next attempt, and only an integrated one has no next attempt to change.
  if (found.laneStatus === 'integrated') return refusal('already_started', taskRef);
  await editAsOperator(runId, found.task, { body }, deps);
  return success(found.task, `Updated task ${found.task.ref || taskRef}.`);
}

/**
 * Shared by both kinds of edit, so that they are recorded alike. The promise is handed back for
 * the callers to await, and a failure in the router reaches them as a throw, not as a refusal.
 */
function editAsOperator(
  runId: string,
  task: EntityRow,
  fields: { title?: string; body?: string; priority?: BacklogPriority },
  deps: TaskMutationDeps,
): Promise<unknown> {
  return deps.applyTaskChange(task.project_id, {
    actor: ORCHESTRATOR_ACTOR,
    runId,
    entityType: 'task',
    taskId: task.id,
    fields,
    kind: 'operator-edited',
  });
}

/** A new task for the sprint. Either it gets a lane, or nothing of it remains. */
export async function addTaskToRun(
  runId: string,
  { title, body, priority }: TaskText & { title: string },
  deps: TaskMutationDeps,
): Promise<TaskMutationResult> {
  const run = findSprintRun(deps.db, runId);
  if ('reason' in run) return run;
  const { projectId, batchId } = run;
  // Given a title and no taskId, this change creates the task; the id it returns carries all the
  // later steps.
  const { taskId } = await deps.applyTaskChange(projectId, {
    actor: ORCHESTRATOR_ACTOR,
    runId,
    entityType: 'task',
    title,
    body,
    priority: toPriority(priority),
    originatingIdeaId: null, // it may be about anything
  });
  // Cannot be null in the normal course, as the id was returned a moment ago for this same
  // project. The row is needed for its board, which the stages are looked up on, and for its
  // reference.
  const task = resolveTaskByRefOrId(deps.db, projectId, taskId)!;
  const ready = stageAt(deps.db, task.board_id, STAGE_POSITIONS.readyForDevelopment);
  const actor = ORCHESTRATOR_ACTOR;
  // Approval and the ready stage come before the lane is asked for, since addLane can turn a task
  // down as not_eligible.
  await deps.applyTaskChange(projectId, { actor, taskId, approved: true, stageId: ready?.id });
  try {
    deps.laneStore.addLane(batchId, taskId);
  } catch (error) {
    // The task was already written by two separate changes, so it is deleted again before any
    // refusal is returned.
    await deps.applyTaskDelete(projectId, { actor, taskId });
    // Only this code has a refusal of its own, with no detail or log entry. Whatever else addLane
    // throws is logged and becomes lane_error with its message, for example 'this sprint is not
    // under way'.
    if (error instanceof SprintLaneError && error.code === 'not_eligible') return refusal('not_eligible');
    const detail = errorMessage(error);
    deps.logger.warn('[taskMutationHandler] a new task got no lane', { runId, error: detail });
    return refusal('lane_error', detail);
  }
  const development = stageAt(deps.db, task.board_id, STAGE_POSITIONS.inDevelopment);
  // Done only once the lane exists, and outside the try: a failure here is thrown and does not
  // delete the task. entryStageId records the ready stage that the task is leaving.
  await deps.applyTaskChange(projectId, {
    actor,
    taskId,
    stageId: development?.id,
    fields: { entryStageId: ready?.id },
    kind: 'execution-stage',
  });
  return success(task, `Added task ${task.ref} to this sprint.`);
}

/** The task itself stays, back where it came from. */
export async function removeTaskFromRun(
  runId: string,
  { taskRef }: { taskRef: string },
  deps: TaskMutationDeps,
): Promise<TaskMutationResult> {
  const found = findLaneTask(deps.db, runId, taskRef);
  if ('reason' in found) return found;
  const { task, batchId } = found;
  // The lane status that findLaneTask read is not consulted here. The store decides at the moment
  // of removal, and a lane it does not remove is answered as already started.
  if (!deps.laneStore.removeLane(batchId, task.id).removed) return refusal('already_started', taskRef);
  // Only a card in the development stage is moved back; one that stands elsewhere, or whose stage
  // is not found, stays put. The lane goes first, so a refused removal leaves the card alone.
  if (findStage(deps.db, task.stage_id)?.position === STAGE_POSITIONS.inDevelopment) {
    await deps.applyTaskChange(task.project_id, {
      actor: ORCHESTRATOR_ACTOR,
      taskId: task.id,
      stageId: stageToReturnTo(deps.db, task)?.id,
      kind: 'execution-stage',
    });
  }
  return success(task, `Removed task ${task.ref || taskRef} from this sprint.`);
}

/**
 * Takes a reference or an id, as the mutations do, but the project comes from the caller and not
 * from a run. No match gives null.
 */
export function resolveTaskId(db: DatabaseLike, projectId: number, identifier: string): string | null {
  return resolveTaskByRefOrId(db, projectId, identifier)?.id ?? null;
}

interface SprintRun {
  projectId: number;
  batchId: string;
}

interface RunRow {
  projectId: number;
  batchId: string | null;
  executionModel: string;
}

const runById = statement<[runId: string], RunRow>(`
  SELECT project_id AS projectId, batch_id AS batchId, execution_model AS executionModel
  FROM workflow_runs WHERE id = ?`);

/**
 * The order decides the answer: an orchestrated run without a batch is told not_programmatic, not
 * no_batch. Callers tell the two results apart by the reason key, so SprintRun must never get a
 * field of that name.
 */
function findSprintRun(db: DatabaseLike, runId: string): SprintRun | Refusal {
  const run = runById(db).get(runId);
  if (!run) return refusal('not_found');
  if (run.executionModel !== 'programmatic') return refusal('not_programmatic');
  return run.batchId ? { projectId: run.projectId, batchId: run.batchId } : refusal('no_batch');
}

function findLaneTask(
  db: DatabaseLike,
  runId: string,
  taskRef: string,
): { task: EntityRow; batchId: string; laneStatus: string } | Refusal {
  const run = findSprintRun(db, runId);
  if ('reason' in run) return run;
  // Looks only in the run's own project, so a task of another project counts as not found.
  const task = resolveTaskByRefOrId(db, run.projectId, taskRef);
  if (!task) return refusal('task_not_found', taskRef);
  // Lanes are compared by the resolved id, because the caller may have given either a reference or
  // an id. The status returned is the one at this moment and is not read again later.
  const lane = selectLaneRows(db, run.batchId).find(({ taskId }) => taskId === task.id);
  if (!lane) return refusal('not_in_sprint', taskRef);
  return { task, batchId: run.batchId, laneStatus: lane.status };
}

type Refusal = Extract<TaskMutationResult, { ok: false }>;

function refusal(reason: TaskMutationRefusal, detail?: string): Refusal {
  // Spreading false adds nothing, so without a detail the key is absent, not present and
  // undefined.
  return { ok: false, reason, ...(detail !== undefined && { detail }) };
}

function success({ id, ref }: EntityRow, message: string): TaskMutationResult {
  return { ok: true, taskId: id, taskRef: ref, message };
}

/** Undefined for anything that is no priority. */
function toPriority(given: string | undefined): BacklogPriority | undefined {
  // ' p1 ' becomes 'P1' before it is compared, so case and outer blanks do not matter.
  const wanted = given?.trim().toUpperCase();
  return BACKLOG_PRIORITIES.find((priority) => priority === wanted);
}
