/** The backlog as the page, the agents' tools and the prompts of runs read it. Nothing here writes. */
import {
  BACKLOG_ENTITY_TYPES,
  type BacklogTaskItem,
  type IdeaAttachment,
  STAGE_POSITIONS,
} from '../../../shared/types/backlog';
import type { DatabaseLike } from '../../../shared/types/seams';
import { groupedBy } from '../../../shared/utils/groupedBy';
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { readIfThere } from '../database/olderSchema';
import { statement } from '../database/statement';
import {
  foldDependencyRows,
  loadProjectDependencyOverlays,
  loadTaskDependencyOverlay,
} from './backlog/dependencyOverlay';
import { findEntity } from './backlog/entityTable';
import { entityUnionSql, ITEM_JSON, type ItemRow, itemSql, readOverlays, toItem } from './backlog/items';
import { idOfRef } from './backlog/refs';
import { listRunOwnedOrBatchIdeaIds } from './runEntityOwnership';

/** What a person has placed by hand comes first, the rest follows by age. Times are stored in two forms. */
const BOARD_ORDER = 'sort_order IS NULL, sort_order, julianday(created_at), ref';
const CREATION_ORDER = 'julianday(created_at), ref';

type Listed = [{ projectId: number | null; includeExperimentTagged: 0 | 1 }];

function listOf(scope: string) {
  return statement<Listed, { json: string }>(
    (db) => `SELECT ${ITEM_JSON} AS json FROM (${entityUnionSql(db, scope)}) ORDER BY ${BOARD_ORDER}`,
  );
}

const UNTAGGED = '(entity.experiment_id IS NULL OR @includeExperimentTagged)';
const ofProject = listOf(`entity.project_id = @projectId AND ${UNTAGGED}`);
const ofAllProjects = listOf(`entity.project_id IS NOT @projectId AND ${UNTAGGED}`);

/**
 * The board: ideas, epics with their tasks, and the tasks of no epic. Archived entities, retired ideas and drafts are
 * among them, each with its stamp. `projectId` is null for the board of all projects.
 */
export function selectProjectBacklog(
  db: DatabaseLike,
  projectId: number | null,
  { includeExperimentTagged = false } = {},
): BacklogTaskItem[] {
  const list = projectId === null ? ofAllProjects : ofProject;
  const complete = itemCompleter(db, projectId);
  const items = list(db)
    .all({ projectId, includeExperimentTagged: includeExperimentTagged ? 1 : 0 })
    .map(({ json }) => complete(JSON.parse(json)));
  const epicIds = new Set(items.filter(({ type }) => type === 'epic').map(({ id }) => id));
  const tasksOf = groupedBy(items, ({ parent_epic_id: id }) => (id !== null && epicIds.has(id) ? id : null));
  const topLevel = tasksOf.get(null) ?? [];
  return topLevel.map((item) => (item.type === 'epic' ? withTasks(item, tasksOf.get(item.id)) : item));
}

const entityById = statement<[{ id: string }], ItemRow>((db) => entityUnionSql(db, 'entity.id = @id'));
const tasksOfEpic = statement<[{ id: string }], ItemRow>(
  (db) => `SELECT * FROM (${itemSql(db, 'task', 'entity.parent_epic_id = @id')}) ORDER BY ${BOARD_ORDER}`,
);

/** An entity of any type. */
export function selectTaskById(db: DatabaseLike, id: string): BacklogTaskItem | null {
  const row = entityById(db).get({ id });
  if (!row) return null;
  if (row.type === 'epic') {
    const complete = itemCompleter(db, row.project_id);
    return withTasks(complete(row), tasksOfEpic(db).all({ id }).map(complete));
  }
  const item = toItem(row, readOverlays(db, row));
  return row.type === 'task' ? { ...item, ...loadTaskDependencyOverlay(db, id) } : item;
}

const ideaWithFamily = statement<[{ id: string }], ItemRow>(
  (db) => `
    SELECT * FROM (
      ${itemSql(db, 'idea', 'entity.id = @id')}
      UNION ALL ${itemSql(db, 'epic', 'entity.originating_idea_id = @id')}
      UNION ALL ${itemSql(
        db,
        'task',
        `entity.parent_epic_id IN (SELECT id FROM epics WHERE originating_idea_id = @id)
         OR (entity.parent_epic_id IS NULL AND entity.originating_idea_id = @id)`,
      )}
    ) ORDER BY ${CREATION_ORDER}`,
);

/** What has become of an idea: its epics with their tasks, then the tasks that stand directly under it. */
export function selectIdeaDecomposition(db: DatabaseLike, ideaId: string): BacklogTaskItem | null {
  const rows = ideaWithFamily(db).all({ id: ideaId });
  const ideaRow = rows.find(({ type }) => type === 'idea');
  if (!ideaRow) return null;
  const items = groupedBy(rows.map(itemCompleter(db, ideaRow.project_id)), ({ type }) => type);
  const tasksOf = groupedBy(items.get('task') ?? [], (task) => task.parent_epic_id);
  const epics = (items.get('epic') ?? []).map((epic) => withTasks(epic, tasksOf.get(epic.id)));
  const children = [...epics, ...(tasksOf.get(null) ?? [])];
  return { ...items.get('idea')![0]!, children, childCount: children.length };
}

/** One decomposition for each idea of the run, in the order in which the run has them. */
export function selectRunDecomposition(db: DatabaseLike, runId: string): BacklogTaskItem[] {
  return listRunOwnedOrBatchIdeaIds(db, runId).flatMap((id) => selectIdeaDecomposition(db, id) ?? []);
}

const renamedEntities = statement<[ref: string], { id: string }>(
  'SELECT entity_id AS id FROM entity_ref_aliases WHERE ref = ? ORDER BY rowid DESC',
);

/** The id behind a ref of the project, also one that the entity had before it was renamed. */
export function resolveBacklogRef(db: DatabaseLike, projectId: number, ref: string): string | null {
  for (const type of BACKLOG_ENTITY_TYPES) {
    const id = idOfRef(db, projectId, type, ref);
    if (id) return id;
  }
  const renamed = readIfThere(() => renamedEntities(db).all(ref)) ?? [];
  return renamed.find(({ id }) => findEntity(db, projectId, id))?.id ?? null;
}

const attachmentsOf = statement<[ideaId: string], { attachments: string | null }>(
  'SELECT attachments FROM ideas WHERE id = ?',
);

export function selectIdeaAttachments(db: DatabaseLike, ideaId: string): IdeaAttachment[] {
  const attachments = parsedJson(attachmentsOf(db).get(ideaId)?.attachments);
  return Array.isArray(attachments) ? attachments.filter(isIdeaAttachment) : [];
}

function isIdeaAttachment(value: unknown): value is IdeaAttachment {
  return (
    isRecord(value) &&
    ['id', 'name', 'path', 'type'].every((field) => typeof value[field] === 'string') &&
    typeof value.size === 'number'
  );
}

/** Reads all that other tables say about the project's entities, and answers how to make an item of a row. */
function itemCompleter(db: DatabaseLike, projectId: number | null): (row: ItemRow) => BacklogTaskItem {
  const overlays = readOverlays(db);
  const dependencies = loadProjectDependencyOverlays(db, projectId);
  return (row) => {
    const item = toItem(row, overlays);
    if (row.type === 'task') Object.assign(item, dependencies.get(row.id) ?? foldDependencyRows([]));
    return item;
  };
}

function withTasks(epic: BacklogTaskItem, tasks: BacklogTaskItem[] = []): BacklogTaskItem {
  const isPending = (task: BacklogTaskItem) =>
    task.archived_at === null && task.stage_position < STAGE_POSITIONS.done;
  const pendingTasks = tasks.filter(isPending).length;
  return Object.assign(epic, { children: tasks, childCount: tasks.length, pendingTasks });
}
