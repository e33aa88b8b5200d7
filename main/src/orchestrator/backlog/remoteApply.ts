/**
 * What holds for changes that another computer of the user, or an issue tracker, has made. They must not pull an
 * entity away from work that this computer has under way.
 */
import { type BacklogEntityType, REMOTE_ACTOR, TaskChangeError } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import { appendEntityEvent } from '../entityEvents';
import { listRunIdsForEntity } from '../entityRunLinks';
import { isChatRun } from '../inbox/gateRunStatus';
import type { DeleteEntity, TaskChange, WrittenChange } from './changes';
import { findEntity, updateEntityRow } from './entityTable';
import { hasLiveRun, isRunLive } from './liveRuns';
import { idOfRef } from './refs';

/** Comes before anything is read or written. */
export function refuseMalformedRemoteChange(change: TaskChange): void {
  const problem = change.actor === REMOTE_ACTOR ? malformationOf(change) : envelopeMisuse(change);
  if (problem) throw new TaskChangeError('remote_only', problem);
}

function envelopeMisuse({ actor, remote }: TaskChange | DeleteEntity): string | null {
  return remote ? `"${actor}" cannot write what belongs to the sync between computers` : null;
}

function malformationOf(change: TaskChange): string | null {
  if (change.runId) return 'a change from another computer belongs to no run';
  if (change.taskId === undefined) {
    const { id, ref, createdAt } = change.remote ?? {};
    return id && ref && createdAt
      ? null
      : 'an entity from another computer keeps its id, ref and creation time';
  }
  if (change.dependsOnTaskId !== undefined)
    return 'dependencies from another computer come as the whole list of a task';
  if (change.expectedVersion === undefined)
    return 'an update from another computer names the version that it was built on';
  if (change.archived !== undefined || change.approved !== undefined)
    return 'archiving and approval come from another computer with their time';
  if (change.remote?.ref !== undefined) return 'a ref changes only together with the others of its batch';
  return null;
}

export function refuseMalformedRemoteDelete(request: DeleteEntity): void {
  const isRemote = request.actor === REMOTE_ACTOR;
  const problem = isRemote
    ? !request.remote && 'a deletion from another computer says what becomes of the children'
    : envelopeMisuse(request);
  if (problem) throw new TaskChangeError('remote_only', problem);
}

const blockingItem = statement<[type: string, id: string]>(`
  SELECT 1 FROM review_items
  WHERE blocking = 1 AND status = 'pending' AND entity_type = ? AND entity_id = ? LIMIT 1`);

const writers = statement<[type: string, id: string], { id: string }>(`
  SELECT DISTINCT run_id AS id FROM entity_events
  WHERE entity_type = ? AND entity_id = ? AND run_id IS NOT NULL`);

const turnInFlight = statement<[runId: string]>(
  `SELECT 1 FROM sessions WHERE chat_run_id = ? AND status IN ('pending', 'running') LIMIT 1`,
);

/** A chat's run never ends while the chat exists, so there only a turn is work. */
function isAtWork(db: DatabaseLike, runId: string): boolean {
  return isRunLive(db, runId) && (!isChatRun(db, runId) || turnInFlight(db).get(runId) !== undefined);
}

/** Why archiving or deleting the entity has to wait, or null. */
export function remoteRetireBlocker(db: DatabaseLike, type: BacklogEntityType, id: string): string | null {
  const isLive = (runId: string) => isAtWork(db, runId);
  // Settling the item along with its entity would let the run go on that it holds up.
  if (readIfThere(() => blockingItem(db).get(type, id)))
    return `${type} ${id} has a pending blocking review item`;
  if (type === 'task' && hasLiveRun(db, id)) return `task ${id} has an active run`;
  if (listRunIdsForEntity(db, type, id).some(isLive)) return `${type} ${id} is tied to an active run`;
  const writing = writers(db).all(type, id);
  if (writing.some((run) => isLive(run.id))) return `${type} ${id} was written by an active run`;
  return null;
}

export function refuseWhileHeld(db: DatabaseLike, type: BacklogEntityType, id: string): void {
  const reason = remoteRetireBlocker(db, type, id);
  if (reason) throw new TaskChangeError('active_runs', reason);
}

export interface RefRename {
  entityType: BacklogEntityType;
  entityId: string;
  newRef: string;
}

const insertAlias = statement<[ref: string, entityId: string, renamedTo: string]>(
  'INSERT INTO entity_ref_aliases (ref, entity_id, renamed_to) VALUES (?, ?, ?)',
);

/** All of them or none; two entities may swap their refs. */
export function renameRefs(
  db: DatabaseLike,
  projectId: number,
  renames: readonly RefRename[],
  recordAliases: boolean,
  now: string,
): WrittenChange[] {
  const entities = renames.map(({ entityType, entityId, newRef }) => {
    const entity = findEntity(db, projectId, entityId, entityType);
    if (!entity) throw new TaskChangeError('not_found', `${entityType} ${entityId} not found`);
    const holder = idOfRef(db, projectId, entityType, newRef);
    if (holder && !renames.some((other) => other.entityId === holder))
      throw new TaskChangeError('ref_conflict', `${newRef} belongs to ${entityType} ${holder}`);
    return { before: entity, newRef };
  });
  // No two of a project may share a ref, not even for the moment of a swap.
  for (const { before } of entities) {
    updateEntityRow(db, { ...before, row: { ...before.row, ref: `renamed ${before.row.id}` } });
  }
  return entities.map(({ before, newRef }) => {
    const { type, row } = before;
    const after = { type, row: { ...row, ref: newRef, version: row.version + 1, updated_at: now } };
    updateEntityRow(db, after);
    if (recordAliases) insertAlias(db).run(row.ref, row.id, newRef);
    const changes = [{ field: 'ref', from: row.ref, to: newRef }];
    const renaming = { kind: 'renamed', actor: REMOTE_ACTOR, runId: null, changes, now };
    const event = appendEntityEvent(db, type, row.id, renaming);
    return { result: { taskId: row.id, event }, action: 'updated', before, after };
  });
}
