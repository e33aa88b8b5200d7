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
  const overlays = readOverlays(db);
  const dependencies = loadProjectDependencyOverlays(db, projectId);
  const items = list(db)
    .all({ projectId, includeExperimentTagged: includeExperimentTagged ? 1 : 0 })
    .map(({ json }) => {
      const item = toItem(JSON.parse(json), overlays);
      return item.type === 'task'
        ? Object.assign(item, dependencies.get(item.id) ?? foldDependencyRows([]))
        : item;
    });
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
  const item = completeRow(db, row);
  if (row.type !== 'epic') return item;
  const tasks = tasksOfEpic(db)
    .all({ id })
    .map((task) => completeRow(db, task));
  return withTasks(item, tasks);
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
  const family = ideaWithFamily(db)
    .all({ id: ideaId })
    .map((row) => completeRow(db, row));
  const items = groupedBy(family, ({ type }) => type);
  const [idea] = items.get('idea') ?? [];
  if (!idea) return null;
  const tasksOf = groupedBy(items.get('task') ?? [], (task) => task.parent_epic_id);
  const epics = (items.get('epic') ?? []).map((epic) => withTasks(epic, tasksOf.get(epic.id)));
  const children = [...epics, ...(tasksOf.get(null) ?? [])];
  return { ...idea, children, childCount: children.length };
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

/** For a few rows: each is looked up alone, so the rest of the project costs nothing. */
function completeRow(db: DatabaseLike, row: ItemRow): BacklogTaskItem {
  const item = toItem(row, readOverlays(db, row));
  return row.type === 'task' ? Object.assign(item, loadTaskDependencyOverlay(db, row.id)) : item;
}

function withTasks(epic: BacklogTaskItem, tasks: BacklogTaskItem[] = []): BacklogTaskItem {
  const isPending = (task: BacklogTaskItem) =>
    task.archived_at === null && task.stage_position < STAGE_POSITIONS.done;
  const pendingTasks = tasks.filter(isPending).length;
  return Object.assign(epic, { children: tasks, childCount: tasks.length, pendingTasks });
}
