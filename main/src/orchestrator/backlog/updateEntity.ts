/*
 * Applies one change to a stored entity and reports what came of it. The row is read once, checked
 * against the caller's version and rights, and handed to small helpers that each return the
 * columns they want set or throw to refuse. Only columns that really differ are written. Files and
 * dependencies are handled after the row, and their differences join the same list. That list
 * decides the action and goes into a single event, so a change without differences leaves no
 * event.
 */
import {
  AGENT_ACTOR_PREFIX,
  ORCHESTRATOR_ACTOR,
  REMOTE_ACTOR,
  type TaskChangeAction,
  TaskChangeError,
  TRACKER_ACTORS,
} from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { appendEntityEvent, type FieldChange } from '../entityEvents';
import type { UpdateEntity, WrittenChange } from './changes';
import { contentColumns, refuseBlankTitle, refuseOfOthers } from './content';
import {
  addBlockingEdge,
  replaceDependencies,
  requireTask,
  selectDependencies,
  validateDependencyEdge,
} from './dependencies';
import { type EntityRow, findEntity, type StoredEntity, updateEntityRow } from './entityTable';
import { guardSandbox } from './experimentSandbox';
import { assertIdeaEpicInvariant, validateOriginatingIdea, validateParentEpic } from './lineage';
import { refuseWhileRunning } from './liveRuns';
import { refuseWhileHeld } from './remoteApply';
import { findStage, requireWritableStage } from './stages';
import { normalizedTaskFiles, selectTaskFiles, writeTaskFiles } from './taskFiles';

/** Part of a transaction, so that a refusal leaves nothing behind. */
export function updateEntity(
  db: DatabaseLike,
  projectId: number,
  change: UpdateEntity,
  now: string,
): WrittenChange {
  const { taskId, actor, runId = null, expectedVersion } = change;
  const before = findEntity(db, projectId, taskId, change.entityType);
  if (!before) throw new TaskChangeError('not_found', `${change.entityType ?? 'entity'} ${taskId} not found`);
  const { type, row } = before;
  // The check is optional: a caller that gives no version overwrites whatever stands. With one, a
  // caller that read version 4 is refused once another write has made it 5.
  if (expectedVersion !== undefined && expectedVersion !== row.version) {
    const versions = `is at version ${row.version}, not ${expectedVersion}`;
    throw new TaskChangeError('concurrency', `${type} ${taskId} ${versions}`);
  }
  guardSandbox(db, runId, type, row);
  refuseOfOthers(type, change);
  refuseBlankTitle(change.fields?.title, actor);

  // Each helper judges the row as stored, not the columns another helper has just asked for. All
  // of them run before the row is written, and where two name the same column the later spread
  // wins.
  const wanted: Partial<EntityRow> = {
    ...contentColumns(type, change.fields ?? {}),
    ...lineageColumns(db, before, change),
    ...stampColumns(before, change, now),
    ...archiveColumns(db, before, change, now),
    ...stageColumns(db, before, change, now),
  };
  const changes = differences(row, wanted);
  const after = { type, row: { ...row, ...wanted } };
  // The check gets the row as it will be, with the wanted columns laid over the stored ones, but
  // runs before the table is updated.
  keepIdeaWithEpic(db, after.row, actor, changes);

  // Resending stored values must not raise the version, or other callers holding that version
  // would be refused for nothing.
  if (changes.length > 0) {
    after.row.version = row.version + 1;
    after.row.updated_at = now;
    updateEntityRow(db, after);
  }
  changes.push(...addDependencies(db, projectId, before, change));
  // Additions have been written by now, so a full list from remote is compared with, and replaces,
  // a state that already includes them.
  if (type === 'task') changes.push(...writeFiles(db, change), ...writeDependencies(db, projectId, change));
  if (changes.length === 0) return { result: { taskId }, action: null, before, after: before };

  const action = actionOf(changes, after.row);
  // A kind given by the caller wins. Otherwise a stage move is recorded as a plain update,
  // although the returned action says stageMoved.
  const kind = change.kind ?? (action === 'decomposed' ? 'decomposed' : 'updated');
  const event = appendEntityEvent(db, type, row.id, { kind, actor, runId, changes, now });
  return { result: { taskId: row.id, event }, action, before, after };
}

/**
 * Values are compared by identity, so columns must hold plain values: an equal but newly built
 * object would count as changed. With title A stored and B wanted, the result is one entry from A
 * to B. A column the row lacks is reported as coming from null.
 */
function differences(row: EntityRow, wanted: Partial<EntityRow>): FieldChange[] {
  const stored: Record<string, unknown> = { ...row };
  return Object.entries(wanted)
    .filter(([column, value]) => value !== stored[column])
    .map(([field, to]) => ({ field, from: stored[field] ?? null, to }));
}

/**
 * One change can touch several columns but has one action, and decomposition outranks a stage
 * move. Clearing the decomposed stamp does not count as decomposing.
 */
function actionOf(changes: readonly FieldChange[], after: EntityRow): TaskChangeAction {
  const hasChanged = (column: keyof EntityRow) => changes.some(({ field }) => field === column);
  if (hasChanged('decomposed_at') && after.decomposed_at) return 'decomposed';
  return hasChanged('stage_id') ? 'stageMoved' : 'updated';
}

/**
 * Undefined leaves a link alone, while null removes it without validation. Validation runs
 * whatever the type is, but a parent epic is stored for tasks only, and an originating idea for
 * anything but an idea.
 */
function lineageColumns(
  db: DatabaseLike,
  { type, row }: StoredEntity,
  { parentEpicId, originatingIdeaId, causedByRunId }: UpdateEntity,
): Partial<EntityRow> {
  if (parentEpicId) validateParentEpic(db, row.project_id, type, row.id, parentEpicId);
  if (originatingIdeaId) validateOriginatingIdea(db, row.project_id, type, originatingIdeaId);
  return {
    ...(type === 'task' && parentEpicId !== undefined && { parent_epic_id: parentEpicId }),
    ...(type !== 'idea' && originatingIdeaId !== undefined && { originating_idea_id: originatingIdeaId }),
    ...(causedByRunId !== undefined && { caused_by_run_id: causedByRunId }),
  };
}

/** A stamp that stands already keeps its time. */
function stampColumns({ type, row }: StoredEntity, change: UpdateEntity, now: string): Partial<EntityRow> {
  const { actor, approved, decomposed, clearExperiment, remote } = change;
  // Agents are known by a prefix of the actor, trackers by a fixed list. Neither may approve or
  // decompose.
  const isOutsider = actor.startsWith(AGENT_ACTOR_PREFIX) || TRACKER_ACTORS.includes(actor);
  if ((approved || decomposed) && isOutsider)
    throw new TaskChangeError('forbidden_stage', `"${actor}" cannot decide about a plan`);
  if (approved && type === 'idea') throw new TaskChangeError('invalid_lineage', 'an idea needs no approval');
  if (decomposed && type !== 'idea')
    throw new TaskChangeError('invalid_lineage', `only ideas are decomposed (got '${type}')`);
  if (clearExperiment && actor !== ORCHESTRATOR_ACTOR)
    throw new TaskChangeError(
      'forbidden_stage',
      `"${actor}" cannot take ${type} ${row.id} out of its experiment`,
    );
  // The remote stamps are spread last, so they win over a local decision in the same change. They
  // are taken as they come, and null clears the stamp.
  return {
    ...(approved && { approved_at: row.approved_at ?? now }),
    ...(decomposed && { decomposed_at: row.decomposed_at ?? now }),
    ...(clearExperiment && { experiment_id: null, experiment_arm: null }),
    ...(type !== 'idea' && remote?.approvedAt !== undefined && { approved_at: remote.approvedAt }),
    ...(type === 'idea' && remote?.decomposedAt !== undefined && { decomposed_at: remote.decomposedAt }),
  };
}

function archiveColumns(
  db: DatabaseLike,
  { type, row }: StoredEntity,
  { actor, archived, remote }: UpdateEntity,
  now: string,
): Partial<EntityRow> {
  // A local wish comes before the remote stamp. Archiving an archived entity yields its old time,
  // which equals the stored one, so the next line returns before any check.
  const archivedAt = archived === undefined ? remote?.archivedAt : archived ? (row.archived_at ?? now) : null;
  if (archivedAt === undefined || archivedAt === row.archived_at) return {};
  // Only setting a stamp can be refused here; restoring passes. Changes from outside are held to a
  // different check than local ones.
  if (archivedAt !== null) {
    const isFromOutside = actor === REMOTE_ACTOR || TRACKER_ACTORS.includes(actor);
    if (isFromOutside) refuseWhileHeld(db, type, row.id);
    else refuseWhileRunning(db, actor, type, row.id);
  }
  return { archived_at: archivedAt };
}

function stageColumns(
  db: DatabaseLike,
  { type, row }: StoredEntity,
  { actor, stageId }: UpdateEntity,
  now: string,
): Partial<EntityRow> {
  // Naming the current stage is no move, so it passes even while a run would forbid one.
  if (stageId === undefined || stageId === row.stage_id) return {};
  const stage = requireWritableStage(db, row.board_id, stageId, actor);
  refuseWhileRunning(db, actor, type, row.id);
  // Only a task that goes from a terminal stage to one that is not terminal is reopened. Moving
  // between two terminal stages sets no stamp.
  const isReopened = type === 'task' && !stage.is_terminal && findStage(db, row.stage_id)?.is_terminal;
  return { stage_id: stageId, ...(isReopened && { reopened_at: now }) };
}

/** Asked only when the change itself has put the task where it stands. */
function keepIdeaWithEpic(
  db: DatabaseLike,
  task: EntityRow,
  actor: string,
  changes: readonly FieldChange[],
): void {
  // Restoring an archived task or taking it out of its epic can put it directly under its idea
  // again, so these columns trigger the check. A new title does not.
  const placing = ['parent_epic_id', 'originating_idea_id', 'archived_at'];
  const isDirect = task.parent_epic_id === null && task.archived_at === null;
  // Two computers that each put a task under one idea have to end up with both.
  if (actor === REMOTE_ACTOR || !isDirect || !task.originating_idea_id) return;
  if (changes.some(({ field }) => placing.includes(field)))
    assertIdeaEpicInvariant(db, task.originating_idea_id, task.id);
}

/**
 * Both lists are compared as JSON, so their order counts, and the new one is normalized first so
 * that spelling alone makes no change. Undefined leaves the files as they are.
 */
function writeFiles(db: DatabaseLike, { taskId, files }: UpdateEntity): FieldChange[] {
  if (files === undefined) return [];
  const from = selectTaskFiles(db, taskId);
  const to = normalizedTaskFiles(files);
  if (JSON.stringify(from) === JSON.stringify(to)) return [];
  writeTaskFiles(db, taskId, to);
  return [{ field: 'files', from, to }];
}

function addDependencies(
  db: DatabaseLike,
  projectId: number,
  { row }: StoredEntity,
  { dependsOn = [], runId = null }: UpdateEntity,
): FieldChange[] {
  // Edges are written one by one, so the validation of the second already sees the first. An edge
  // that adds nothing, such as a repeated identifier, yields no change.
  return dependsOn.flatMap((identifier) => {
    const prerequisite = requireTask(db, projectId, identifier);
    guardSandbox(db, runId, 'task', prerequisite);
    validateDependencyEdge(db, row.id, prerequisite.id);
    if (!addBlockingEdge(db, row.id, prerequisite.id)) return [];
    return { field: 'depends_on_task_id', from: null, to: prerequisite.id };
  });
}

function writeDependencies(
  db: DatabaseLike,
  projectId: number,
  { taskId, remote }: UpdateEntity,
): FieldChange[] {
  if (remote?.dependsOn === undefined) return [];
  // All prerequisites are looked up before the old list is replaced.
  for (const dependency of remote.dependsOn) requireTask(db, projectId, dependency.taskId);
  const from = selectDependencies(db, taskId);
  replaceDependencies(db, taskId, remote.dependsOn);
  // The new list is read back rather than taken from the input, so both sides of the comparison
  // have the same form.
  const to = selectDependencies(db, taskId);
  return JSON.stringify(from) === JSON.stringify(to) ? [] : [{ field: 'depends_on', from, to }];
}
