/** What was changed on two computers at once, until somebody has decided. */
import type { BacklogEntityType } from '../../../../../shared/types/backlog';
import type { ConflictRecord } from '../../../../../shared/types/remoteSyncWire';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';

export interface ConflictRow {
  record: ConflictRecord;
  resolvedAt: number | null;
  /** What somebody has decided here, and the service has not confirmed. */
  pendingResolution: string | null;
  entityType: BacklogEntityType | null;
}

/**
 * The two views share one function. The open one takes no time, the other needs the earliest
 * moment of deciding that is still of interest.
 */
export type ConflictView = { open: true } | { open: false; resolvedSince: number };

interface StoredRow {
  record_json: string;
  resolved_at: number | null;
  pending_resolution: string | null;
  entity_type: BacklogEntityType | null;
}

/** Of an entity that is gone, its state or tombstone still tells the type. */
const TYPE_OF_ENTITY = `coalesce(
  (SELECT 'idea' FROM ideas WHERE id = :entityId),
  (SELECT 'epic' FROM epics WHERE id = :entityId),
  (SELECT 'task' FROM tasks WHERE id = :entityId),
  (SELECT entity_type FROM remote_sync_entities WHERE entity_id = :entityId),
  (SELECT entity_type FROM remote_sync_tombstones WHERE entity_id = :entityId))`;

/**
 * The named parameters of both inserts. A seq of null says that the service has not numbered the
 * conflict yet, and other statements rely on that.
 */
interface Written {
  id: string;
  projectId: number;
  entityId: string;
  kind: string;
  record: string;
  seq: number | null;
  resolvedAt: number | null;
}

/**
 * The order counts: both inserts list their values in it, with pending_upload given as a bare 0 or
 * 1 before the type.
 */
const COLUMNS = `id, project_id, entity_id, kind, record_json, seq, resolved_at, pending_upload, entity_type`;
/**
 * The WHERE compares the stored seq with the incoming one. With 5 stored, another 5 changes
 * nothing and a 6 replaces the record. A row filed here has no seq, so the first word of the
 * service takes it over and ends its wait for upload. A type that was found once is kept, since
 * the entity may be gone by the time of a later update. A pending resolution isn't touched.
 */
const upsertFromService = statement<[Written]>(`
  INSERT INTO remote_sync_conflicts (${COLUMNS})
  VALUES (:id, :projectId, :entityId, :kind, :record, :seq, :resolvedAt, 0, ${TYPE_OF_ENTITY})
  ON CONFLICT (id) DO UPDATE SET
    record_json = excluded.record_json, seq = excluded.seq, resolved_at = excluded.resolved_at,
    pending_upload = 0, entity_type = coalesce(entity_type, excluded.entity_type)
  WHERE seq IS NULL OR seq < excluded.seq`);
/**
 * The 1 marks the row for upload. If the id is there already, from either side, the stored row
 * stays as it was.
 */
const insertOwn = statement<[Written]>(`
  INSERT OR IGNORE INTO remote_sync_conflicts (${COLUMNS})
  VALUES (:id, :projectId, :entityId, :kind, :record, :seq, :resolvedAt, 1, ${TYPE_OF_ENTITY})`);

const FIELDS = 'record_json, resolved_at, pending_resolution, entity_type';
/**
 * The highest change number comes first. Conflicts without one count as 0 and end up behind the
 * numbered ones, where the id keeps their order stable.
 */
const open = statement<[projectId: number], StoredRow>(`
  SELECT ${FIELDS} FROM remote_sync_conflicts
  WHERE project_id = ? AND resolved_at IS NULL ORDER BY coalesce(seq, 0) DESC, id`);
/**
 * The given moment itself is included. Open conflicts drop out without a condition of their own,
 * because comparing NULL with a number is never true in SQL.
 */
const resolved = statement<[projectId: number, since: number], StoredRow>(`
  SELECT ${FIELDS} FROM remote_sync_conflicts
  WHERE project_id = ? AND resolved_at >= ? ORDER BY resolved_at DESC, id`);
const uploads = statement<[projectId: number], StoredRow>(`
  SELECT ${FIELDS} FROM remote_sync_conflicts WHERE project_id = ? AND pending_upload = 1 ORDER BY id`);
const resolutions = statement<[projectId: number], { id: string; resolution: string }>(`
  SELECT id, pending_resolution AS resolution FROM remote_sync_conflicts
  WHERE project_id = ? AND pending_resolution IS NOT NULL ORDER BY id`);
const writeResolution = statement<[resolution: string | null, id: string]>(
  'UPDATE remote_sync_conflicts SET pending_resolution = ? WHERE id = ?',
);
/**
 * The decision moves into the record, so the pending one is cleared in the same statement.
 * Otherwise it would still be listed as waiting for the service.
 */
const close = statement<[at: number, record: string, id: string]>(`
  UPDATE remote_sync_conflicts SET resolved_at = ?, record_json = ?, pending_resolution = NULL WHERE id = ?`);
const one = statement<[id: string], StoredRow & { project_id: number }>(
  `SELECT ${FIELDS}, project_id FROM remote_sync_conflicts WHERE id = ?`,
);
/**
 * Takes the row out of the uploads and leaves seq at NULL, by which opting out recognises an open
 * conflict that must stay.
 */
const keepHere = statement<[id: string]>('UPDATE remote_sync_conflicts SET pending_upload = 0 WHERE id = ?');

/**
 * With 0 stored, any number from 1 on counts as newer and gets through the upsert again. Rows with
 * NULL are left alone, since a 0 there would claim that the service knows them.
 */
const zeroSeqs = statement<[projectId: number]>(
  'UPDATE remote_sync_conflicts SET seq = 0 WHERE project_id = ? AND seq IS NOT NULL',
);

/** An older state of the record than the one that is known changes nothing. */
export function upsertServerConflict(db: DatabaseLike, projectId: number, record: ConflictRecord): void {
  upsertFromService(db).run(toColumns(projectId, record, record.seq));
}

/** Found by this computer. Does nothing when the record is known. */
export function putClientConflict(db: DatabaseLike, projectId: number, record: ConflictRecord): void {
  // Null is passed whatever seq the record carries. A number here could make the service's first
  // word look old.
  insertOwn(db).run(toColumns(projectId, record, null));
}

/**
 * The record is stored whole as JSON, and what the statements filter, sort or join by is repeated
 * in columns beside it.
 */
function toColumns(projectId: number, record: ConflictRecord, seq: number | null): Written {
  const { id, entityId, kind, resolvedAt } = record;
  return {
    id,
    projectId,
    entityId,
    kind,
    record: JSON.stringify(record),
    seq,
    resolvedAt: resolvedAt ?? null,
  };
}

export function listConflictRows(db: DatabaseLike, projectId: number, view: ConflictView): ConflictRow[] {
  const rows = view.open ? open(db).all(projectId) : resolved(db).all(projectId, view.resolvedSince);
  return rows.map(toConflict);
}

export function getConflict(
  db: DatabaseLike,
  conflictId: string,
): (ConflictRow & { projectId: number }) | null {
  const row = one(db).get(conflictId);
  return row ? { ...toConflict(row), projectId: row.project_id } : null;
}

/** For records that wait for the service to know them. */
export function listPendingUploads(db: DatabaseLike, projectId: number): ConflictRecord[] {
  return uploads(db)
    .all(projectId)
    .map((row) => toConflict(row).record);
}

/** The service was set back, so its numbers begin anew. */
export function forgetConflictSeqs(db: DatabaseLike, projectId: number): void {
  zeroSeqs(db).run(projectId);
}

/** It is too large to be sent, and is shown on this computer alone. */
export function keepConflictHere(db: DatabaseLike, conflictId: string): void {
  keepHere(db).run(conflictId);
}

export function listPendingResolutions(
  db: DatabaseLike,
  projectId: number,
): { id: string; resolution: string }[] {
  return resolutions(db).all(projectId);
}

/**
 * Null takes a decision back, and the conflict is no longer listed among the pending resolutions.
 */
export function setPendingResolution(db: DatabaseLike, conflictId: string, resolution: string | null): void {
  writeResolution(db).run(resolution, conflictId);
}

/** The service has forgotten the conflict, so there is nobody to ask. */
export function closeConflictLocally(db: DatabaseLike, conflictId: string, resolution: string): void {
  // The record is read first because the moment and the decision have to go into its JSON as well
  // as into the columns. An unknown id changes nothing.
  const known = getConflict(db, conflictId);
  if (!known) return;
  const resolvedAt = Date.now();
  close(db).run(resolvedAt, JSON.stringify({ ...known.record, resolvedAt, resolution }), conflictId);
}

function toConflict(row: StoredRow): ConflictRow {
  return {
    record: JSON.parse(row.record_json) as ConflictRecord,
    resolvedAt: row.resolved_at,
    pendingResolution: row.pending_resolution,
    entityType: row.entity_type,
  };
}
