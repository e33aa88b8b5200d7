/** How entities leave the backlog, with everything that hangs on them. */
import {
  type BacklogEntityType,
  type BacklogTaskItem,
  REMOTE_ACTOR,
  TaskChangeError,
} from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import { listRunIdsForEntity } from '../entityRunLinks';
import { selectAnnouncedItem } from './announcements';
import type { DeleteEntity, WrittenChange } from './changes';
import { deleteEntityRow, type EntityRow, findEntity, type StoredEntity } from './entityTable';
import { refuseWhileRunning } from './liveRuns';
import type { BacklogNeighbours } from './neighbours';
import { refuseWhileHeld } from './remoteApply';
import { updateEntity } from './updateEntity';

export interface DeletedEntity {
  type: BacklogEntityType;
  id: string;
  /** As it was. */
  item: BacklogTaskItem;
  /** The runs that have worked on it. */
  runIds: string[];
}

export interface WrittenDeletion {
  /** Children before their parents. */
  deleted: DeletedEntity[];
  /** Children that stay, without a parent. */
  detached: WrittenChange[];
}

/** Part of a transaction. Refuses before the first row goes. */
export function deleteWithFamily(
  db: DatabaseLike,
  neighbours: BacklogNeighbours,
  projectId: number,
  request: DeleteEntity,
  now: string,
): WrittenDeletion {
  const { actor, taskId, entityType, remote } = request;
  const root = findEntity(db, projectId, taskId, entityType);
  if (!root) throw new TaskChangeError('not_found', `${entityType ?? 'entity'} ${taskId} not found`);
  const below = collectBelow(db, taskId);
  const leaving = remote?.detachChildren ? [root] : [...below, root];
  for (const { type, row } of leaving) {
    if (actor === REMOTE_ACTOR) refuseWhileHeld(db, type, row.id);
    else refuseWhileRunning(db, actor, type, row.id);
  }
  const deleted = leaving.map(({ type, row: { id } }) => ({
    type,
    id,
    item: selectAnnouncedItem(db, neighbours, type, id)!,
    runIds: listRunIdsForEntity(db, type, id),
  }));
  const detached = remote?.detachChildren ? detach(db, taskId, below, now) : [];
  for (const { type, id } of deleted) deleteTraces(db, type, id);
  return { deleted, detached };
}

const tasksBelow = statement<[{ id: string }], EntityRow>(`
  SELECT * FROM tasks
  WHERE originating_idea_id = @id OR parent_epic_id = @id
    OR parent_epic_id IN (SELECT id FROM epics WHERE originating_idea_id = @id)
  ORDER BY originating_idea_id IS NOT @id, rowid`);
const epicsBelow = statement<[{ id: string }], EntityRow>(
  'SELECT * FROM epics WHERE originating_idea_id = @id ORDER BY rowid',
);

/** The database would only cut them loose, so they are collected here: the tasks, then the epics. */
export function collectBelow(db: DatabaseLike, id: string): StoredEntity[] {
  const tasks = tasksBelow(db).all({ id });
  const epics = epicsBelow(db).all({ id });
  return [
    ...tasks.map((row): StoredEntity => ({ type: 'task', row })),
    ...epics.map((row): StoredEntity => ({ type: 'epic', row })),
  ];
}

/** Other computers delete child by child, so whatever is still here is work that only this one has. */
function detach(db: DatabaseLike, parentId: string, below: StoredEntity[], now: string): WrittenChange[] {
  return below.map(({ type, row }) => {
    const change = {
      actor: REMOTE_ACTOR,
      entityType: type,
      taskId: row.id,
      ...(row.parent_epic_id === parentId && { parentEpicId: null }),
      ...(row.originating_idea_id === parentId && { originatingIdeaId: null }),
    };
    return updateEntity(db, row.project_id, change, now);
  });
}

const deleteEvents = statement<[type: string, id: string]>(
  'DELETE FROM entity_events WHERE entity_type = ? AND entity_id = ?',
);
const deleteComponents = statement<[ideaId: string]>('DELETE FROM idea_components WHERE idea_id = ?');

function deleteTraces(db: DatabaseLike, type: BacklogEntityType, id: string): void {
  deleteEntityRow(db, type, id);
  deleteEvents(db).run(type, id);
  if (type === 'idea') readIfThere(() => deleteComponents(db).run(id));
}
