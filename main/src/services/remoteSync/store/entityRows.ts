/** What this computer last agreed on with the service, and what is still under way in either direction. */
import type { BacklogEntityType } from '../../../../../shared/types/backlog';
import type { PushBatch, PushOp } from '../../../../../shared/types/remoteSyncWire';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { statement } from '../../../database/statement';
import { ENTITY_TABLE } from '../../../orchestrator/backlog/entityTable';

export interface BaseField {
  value: unknown;
  /** The service's version, 0 for none. */
  v: number;
  hlc: string;
}

export interface DirtyField {
  value: unknown;
  hlc: string;
}

/** Why a value that came from the service is not in the backlog yet. */
export type WaitReason = 'pending' | 'deferred' | 'unsupported' | 'error';

export interface InboxField extends BaseField {
  reason: WaitReason;
  detail?: string;
}

export interface PendingDelete {
  reason: WaitReason;
  detail?: string;
}

export interface SyncEntityState {
  entityType: BacklogEntityType;
  entityId: string;
  projectId: number;
  ref: string;
  version: number;
  base: Record<string, BaseField>;
  dirty: Record<string, DirtyField>;
  inbox: Record<string, InboxField>;
  /** Deleted on another computer, and still here. */
  pendingDelete: PendingDelete | null;
}

export interface WaitingEntity extends Pick<SyncEntityState, 'entityType' | 'entityId' | 'projectId'> {
  /** Deleted on another computer. */
  isLeaving: boolean;
}

export interface Tombstone {
  entityType: BacklogEntityType;
  entityId: string;
  ref: string;
  deletedAt: string;
}

export interface RefChange {
  entityType: BacklogEntityType;
  entityId: string;
  newRef: string;
}

interface EntityRow {
  entity_type: BacklogEntityType;
  entity_id: string;
  project_id: number;
  ref: string | null;
  version: number;
  base_json: string;
  dirty_json: string;
  inbox_json: string;
  deleted: number;
}

const READ_AT_ONCE = 200;
/** Stands among the fields of an inbox. */
const DELETE_KEY = '__delete';

const oneEntity = statement<[type: string, id: string], EntityRow>(
  'SELECT * FROM remote_sync_entities WHERE entity_type = ? AND entity_id = ?',
);
const someEntitiesOf = statement<
  [projectId: number, after: number, limit: number],
  EntityRow & { place: number }
>(
  'SELECT rowid AS place, * FROM remote_sync_entities WHERE project_id = ? AND rowid > ? ORDER BY rowid LIMIT ?',
);
const entityCount = statement<[projectId: number], { count: number }>(
  'SELECT count(*) AS count FROM remote_sync_entities WHERE project_id = ?',
);
const refChanges = statement<[{ projectId: number }], RefChange>(
  (['idea', 'epic', 'task'] as const)
    .map(
      (type) => `
        SELECT '${type}' AS entityType, known.entity_id AS entityId, known.ref AS newRef
        FROM remote_sync_entities known JOIN ${ENTITY_TABLE[type]} local ON local.id = known.entity_id
        WHERE known.project_id = :projectId AND known.entity_type = '${type}'
          AND known.ref <> '' AND known.ref <> local.ref`,
    )
    .join(' UNION ALL '),
);
const waitingOf = statement<[projectId: number], Omit<WaitingEntity, 'isLeaving'> & { isLeaving: number }>(`
  SELECT entity_type AS entityType, entity_id AS entityId, project_id AS projectId, deleted AS isLeaving
  FROM remote_sync_entities
  WHERE project_id = ? AND (deleted = 1 OR inbox_json <> '{}') ORDER BY entity_id`);
const upsertEntity = statement<
  [
    type: string,
    id: string,
    projectId: number,
    ref: string,
    version: number,
    base: string,
    dirty: string,
    inbox: string,
    deleted: number,
    at: string,
  ]
>(`
  INSERT INTO remote_sync_entities VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (entity_type, entity_id) DO UPDATE SET
    project_id = excluded.project_id, ref = excluded.ref, version = excluded.version,
    base_json = excluded.base_json, dirty_json = excluded.dirty_json, inbox_json = excluded.inbox_json,
    deleted = excluded.deleted, updated_at = excluded.updated_at`);
const removeEntity = statement<[type: string, id: string]>(
  'DELETE FROM remote_sync_entities WHERE entity_type = ? AND entity_id = ?',
);

export function getEntity(
  db: DatabaseLike,
  entityType: BacklogEntityType,
  entityId: string,
): SyncEntityState | null {
  const row = oneEntity(db).get(entityType, entityId);
  return row ? toEntity(row) : null;
}

/** Read in portions, since a project has thousands. Each keeps its place when it is written meanwhile. */
export function* eachEntity(db: DatabaseLike, projectId: number): Iterable<SyncEntityState> {
  let rows = someEntitiesOf(db).all(projectId, 0, READ_AT_ONCE);
  while (rows.length > 0) {
    for (const row of rows) yield toEntity(row);
    rows = someEntitiesOf(db).all(projectId, rows.at(-1)!.place, READ_AT_ONCE);
  }
}

export function countEntities(db: DatabaseLike, projectId: number): number {
  return entityCount(db).get(projectId)!.count;
}

/** A word of the service on a name that the entity does not have here yet. */
export function listRefChanges(db: DatabaseLike, projectId: number): RefChange[] {
  return refChanges(db).all({ projectId });
}

/** Of which something came in that is not in the backlog yet. */
export function listWaiting(db: DatabaseLike, projectId: number): WaitingEntity[] {
  return waitingOf(db)
    .all(projectId)
    .map((row) => ({ ...row, isLeaving: row.isLeaving === 1 }));
}

export function putEntity(db: DatabaseLike, state: SyncEntityState): void {
  const { entityType, entityId, projectId, ref, version, base, dirty, inbox, pendingDelete } = state;
  const waiting = pendingDelete ? { ...inbox, [DELETE_KEY]: pendingDelete } : inbox;
  const fields = [base, dirty, waiting].map((map) => JSON.stringify(map)) as [string, string, string];
  const deleted = pendingDelete ? 1 : 0;
  const at = new Date().toISOString();
  upsertEntity(db).run(entityType, entityId, projectId, ref, version, ...fields, deleted, at);
}

export function deleteEntity(db: DatabaseLike, entityType: BacklogEntityType, entityId: string): void {
  removeEntity(db).run(entityType, entityId);
}

function toEntity(row: EntityRow): SyncEntityState {
  const { [DELETE_KEY]: deletion, ...inbox } = fieldsIn<InboxField>(row.inbox_json);
  return {
    entityType: row.entity_type,
    entityId: row.entity_id,
    projectId: row.project_id,
    ref: row.ref ?? '',
    version: row.version,
    base: fieldsIn<BaseField>(row.base_json),
    dirty: fieldsIn<DirtyField>(row.dirty_json),
    inbox,
    pendingDelete: row.deleted === 1 ? (deletion ?? { reason: 'pending' }) : null,
  };
}

function fieldsIn<Field>(json: string): Record<string, Field> {
  const fields = parsedJson(json);
  return isRecord(fields) ? (fields as Record<string, Field>) : {};
}

/** A base that holds only what newer programs know has never been applied or sent here. */
export function hasKnownBase({ base }: SyncEntityState, knownFields: readonly string[]): boolean {
  return knownFields.some((field) => field in base);
}

const tombstonesOf = statement<[projectId: number], Tombstone>(`
  SELECT entity_type AS entityType, entity_id AS entityId, ref, deleted_at AS deletedAt
  FROM remote_sync_tombstones WHERE project_id = ? ORDER BY deleted_at, rowid`);
const tombstoneOf = statement<[type: string, id: string]>(
  'SELECT 1 FROM remote_sync_tombstones WHERE entity_type = ? AND entity_id = ?',
);
const removeTombstone = statement<[type: string, id: string]>(
  'DELETE FROM remote_sync_tombstones WHERE entity_type = ? AND entity_id = ?',
);

/** In the order of the deletions, which puts children before their parents. */
export function listTombstones(db: DatabaseLike, projectId: number): Tombstone[] {
  return tombstonesOf(db).all(projectId);
}

export function isDeletedHere(db: DatabaseLike, entityType: BacklogEntityType, entityId: string): boolean {
  return tombstoneOf(db).get(entityType, entityId) !== undefined;
}

export function deleteTombstone(db: DatabaseLike, entityType: BacklogEntityType, entityId: string): void {
  removeTombstone(db).run(entityType, entityId);
}

const frozenBatch = statement<[projectId: number], { batch_id: string; ops_json: string }>(
  'SELECT batch_id, ops_json FROM remote_sync_batches WHERE project_id = ?',
);
const writeBatch = statement<[projectId: number, batchId: string, ops: string, at: string]>(
  'INSERT OR REPLACE INTO remote_sync_batches (project_id, batch_id, ops_json, created_at) VALUES (?, ?, ?, ?)',
);
const removeBatch = statement<[projectId: number]>('DELETE FROM remote_sync_batches WHERE project_id = ?');

export function getFrozenBatch(db: DatabaseLike, projectId: number): PushBatch | null {
  const row = frozenBatch(db).get(projectId);
  const ops = parsedJson(row?.ops_json);
  return row && Array.isArray(ops) ? { batchId: row.batch_id, ops: ops as PushOp[] } : null;
}

export function freezeBatch(db: DatabaseLike, projectId: number, { batchId, ops }: PushBatch): void {
  writeBatch(db).run(projectId, batchId, JSON.stringify(ops), new Date().toISOString());
}

export function deleteFrozenBatch(db: DatabaseLike, projectId: number): void {
  removeBatch(db).run(projectId);
}
