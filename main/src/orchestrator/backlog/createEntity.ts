/*
 * Turns a request into one new idea, epic or task. Refusals over fields, lineage, board place,
 * files and prerequisites come first, while no entity row exists yet. The row is then assembled
 * from layers and inserted, and the task's files and edges follow because they carry its id. The
 * history event comes last, built from the same row, and the caller gets both back as a change
 * whose state before is null.
 */
import { randomBytes } from 'node:crypto';
import { type BacklogEntityType, REMOTE_ACTOR, STAGE_POSITIONS } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { appendEntityEvent, type FieldChange } from '../entityEvents';
import type { CreateEntity, WrittenChange } from './changes';
import { contentColumns, refuseBlankTitle, refuseOfOthers } from './content';
import { addBlockingEdge, requireTask } from './dependencies';
import { type EntityRow, insertEntityRow } from './entityTable';
import { experimentTagOfRun, guardSandbox } from './experimentSandbox';
import {
  assertIdeaEpicInvariant,
  onlySeedIdeaOf,
  validateOriginatingIdea,
  validateParentEpic,
} from './lineage';
import { awaitsPlanApproval } from './planGate';
import { mintRef } from './refs';
import { defaultBoardId, requireWritableStage, stageAt } from './stages';
import { normalizedTaskFiles, writeTaskFiles } from './taskFiles';

/**
 * Ten random bytes make twenty hex digits, so a task's id is "tsk_" and twenty characters. A
 * remote entity keeps the id it came with.
 */
const ID_PREFIX: Record<BacklogEntityType, string> = { idea: 'ide_', epic: 'epc_', task: 'tsk_' };

/** Part of a transaction, so that a refusal leaves nothing behind. */
export function createEntity(
  db: DatabaseLike,
  projectId: number,
  change: CreateEntity,
  now: string,
): WrittenChange {
  const { entityType: type, actor, remote } = change;
  const runId = change.runId ?? null;
  refuseOfOthers(type, change);
  // The change is spread last, so a title given on it directly wins over one in its fields: "A" in
  // fields and "B" on the change store "B".
  const content = contentColumns(type, { ...withoutAbsent(change.fields ?? {}), ...withoutAbsent(change) });
  refuseBlankTitle(content.title, actor);
  const lineage = lineageOf(db, projectId, change);
  const place = placeOf(db, projectId, change);
  const files = normalizedTaskFiles(change.files ?? []);
  // Ids and refs are turned into rows before the insert. An unknown one throws not_found here, and
  // the new task cannot find itself.
  const prerequisites = (change.dependsOn ?? []).map((task) => requireTask(db, projectId, task));
  for (const task of prerequisites) guardSandbox(db, runId, 'task', task);

  // Later spreads win. The defaults of the type have to come first, or they would wipe out the
  // content. An experiment named by the change takes the place of the tag that its run would give.
  const row: EntityRow = {
    ...EMPTY_COLUMNS[type],
    ...content,
    title: content.title!, // the table refuses an entity without one
    ...lineage,
    ...place,
    ...(type !== 'idea' && { approved_at: approvalOf(db, change, now) }),
    ...(remote?.archivedAt && { archived_at: remote.archivedAt }),
    ...(type === 'idea' && remote?.decomposedAt && { decomposed_at: remote.decomposedAt }),
    ...(change.experimentId
      ? { experiment_id: change.experimentId, experiment_arm: change.experimentArm ?? null }
      : experimentTagOfRun(db, runId)),
    caused_by_run_id: change.causedByRunId ?? null,
    project_id: projectId,
    id: remote?.id ?? ID_PREFIX[type] + randomBytes(10).toString('hex'),
    ref: remote?.ref ?? mintRef(db, projectId, type),
    version: 1,
    created_at: remote?.createdAt ?? now,
    updated_at: now,
  };
  insertEntityRow(db, { type, row });
  if (type === 'task') {
    writeTaskFiles(db, row.id, files);
    // A prerequisite named twice, say by ref and by id, still gives one edge, because the second
    // insert meets the conflict clause and changes nothing.
    for (const { id } of prerequisites) addBlockingEdge(db, row.id, id);
  }
  remote?.alongside?.();
  // Which run made an entity is found by this word alone.
  const kind = runId ? 'created' : (change.kind ?? 'created');
  const event = appendEntityEvent(db, type, row.id, { kind, actor, runId, changes: firstValues(row), now });
  return { result: { taskId: row.id, event }, action: 'created', before: null, after: { type, row } };
}

const COMMON_COLUMNS = {
  summary: null,
  body: null,
  priority: 'P2',
  category: 'feature',
  repo: null,
  archived_at: null,
  sort_order: null,
} as const;

/**
 * The satisfies clause makes the compiler ask for an entry here as soon as there is another entity
 * type.
 */
const EMPTY_COLUMNS = {
  idea: { ...COMMON_COLUMNS, scope: null, attachments: null, decomposed_at: null },
  epic: COMMON_COLUMNS,
  task: { ...COMMON_COLUMNS, executor: 'agent', entry_stage_id: null, reopened_at: null },
} as const satisfies Record<BacklogEntityType, Partial<EntityRow>>;

/**
 * Checks the parents for whatever type is given, even for an idea, which then stores neither. An
 * epic keeps its idea alone.
 */
function lineageOf(db: DatabaseLike, projectId: number, change: CreateEntity): Partial<EntityRow> {
  const { entityType: type, actor, runId, parentEpicId = null, originatingIdeaId } = change;
  if (parentEpicId) validateParentEpic(db, projectId, type, null, parentEpicId);
  if (originatingIdeaId) validateOriginatingIdea(db, projectId, type, originatingIdeaId);
  if (type === 'idea') return {};

  // Undefined and null differ here. In a run, an absent idea becomes the run's seed idea, while
  // null stays null. Outside a run both end as null.
  const isOfRun = originatingIdeaId === undefined && runId;
  const ideaId = isOfRun ? onlySeedIdeaOf(db, projectId, runId) : (originatingIdeaId ?? null);
  if (type === 'epic') return { originating_idea_id: ideaId };
  // Two computers that each put a task under one idea have to end up with both.
  if (ideaId && !parentEpicId && actor !== REMOTE_ACTOR) assertIdeaEpicInvariant(db, ideaId, null);
  return { parent_epic_id: parentEpicId, originating_idea_id: ideaId };
}

function placeOf(
  db: DatabaseLike,
  projectId: number,
  { entityType, initialStageId, actor }: CreateEntity,
): Pick<EntityRow, 'board_id' | 'stage_id'> {
  const board_id = defaultBoardId(db, projectId);
  // Without a stage of its own, an idea starts at the idea position and epics and tasks start at
  // ready for development. A requested stage has to be writable for the actor.
  const position = entityType === 'idea' ? STAGE_POSITIONS.idea : STAGE_POSITIONS.readyForDevelopment;
  const stage = initialStageId
    ? requireWritableStage(db, board_id, initialStageId, actor)
    : stageAt(db, board_id, position);
  return { board_id, stage_id: stage!.id };
}

function approvalOf(db: DatabaseLike, { runId, remote }: CreateEntity, now: string): string | null {
  // A remote entity without an approval time stays a draft, whatever its run. A local one is a
  // draft while its run awaits plan approval, and otherwise is approved at the moment of creation.
  if (remote) return remote.approvedAt ?? null;
  return runId && awaitsPlanApproval(db, runId) ? null : now;
}

const BOOKKEEPING = ['id', 'project_id', 'ref', 'board_id', 'version', 'created_at', 'updated_at'];

/** Experiments tell by them what has been written into a copy since. */
function firstValues(row: EntityRow): FieldChange[] {
  // Defaults are recorded too: a task with just a title "A" yields title from null to "A" and
  // priority from null to "P2", but nothing for its null body or its version.
  return Object.entries(row)
    .filter(([column, value]) => value !== null && !BOOKKEEPING.includes(column))
    .map(([field, to]) => ({ field, from: null, to }));
}
