/*
 * Keeps the conflicts of tracker sync as rows that are resolved but not deleted here. A new row
 * gets its state and creation time from the table, since the insert names neither. While it is
 * open, the list of its connection and the check on its link find it. Afterwards its resolution
 * and time still count: `listLinksRetiredByRule` reads both.
 */
import type { DatabaseLike } from '../../../../../shared/types/seams';
import type { ConflictField, ConflictKind } from '../../../../../shared/types/trackerSync';
import { statement } from '../../../database/statement';

/** "auto": a rule decided. "manual": the user did. */
export type ConflictResolution =
  'auto-remote' | 'auto-local' | 'auto-archived' | 'manual-remote' | 'manual-local';

export interface ConflictRow {
  id: number;
  connection_id: string;
  /** Null once the link is gone, which the conflict outlives. */
  link_id: number | null;
  kind: ConflictKind;
  field: ConflictField | null;
  local_value: string | null;
  remote_value: string | null;
  payload_json: string | null;
  state: 'open' | 'resolved';
  resolution: ConflictResolution | null;
  created_at: string;
  resolved_at: string | null;
}

export type NewConflict = Pick<ConflictRow, 'connection_id' | 'kind'> &
  Partial<Pick<ConflictRow, 'link_id' | 'field' | 'local_value' | 'remote_value' | 'payload_json'>>;

const insert = statement<[Record<string, unknown>], ConflictRow>(`
  INSERT INTO tracker_conflicts (
    connection_id, link_id, kind, field, local_value, remote_value, payload_json
  ) VALUES (@connection_id, @link_id, @kind, @field, @local_value, @remote_value, @payload_json)
  RETURNING *`);

export function insertConflict(db: DatabaseLike, conflict: NewConflict): ConflictRow {
  // The statement names all seven parameters, so a field that the caller leaves out must still be
  // bound, here as null.
  const absent = { link_id: null, field: null, local_value: null, remote_value: null, payload_json: null };
  return insert(db).get({ ...absent, ...conflict })!;
}

const byId = statement<[id: number], ConflictRow>('SELECT * FROM tracker_conflicts WHERE id = ?');

export function getConflict(db: DatabaseLike, id: number): ConflictRow | null {
  return byId(db).get(id) ?? null;
}

const open = statement<[connectionId: string], ConflictRow>(`
  SELECT * FROM tracker_conflicts WHERE connection_id = ? AND state = 'open' ORDER BY created_at, id`);

/** Oldest first. */
export function listOpenConflicts(db: DatabaseLike, connectionId: string): ConflictRow[] {
  return open(db).all(connectionId);
}

/**
 * `upsertLink` can move a link to another connection under the same id. If link 7 goes from
 * connection A to B, an open conflict of A no longer holds it.
 */
const openForLink = statement<[linkId: number]>(`
  SELECT 1 FROM tracker_conflicts conflict
  JOIN entity_external_links link ON link.id = conflict.link_id
  WHERE link.id = ? AND conflict.connection_id = link.connection_id AND conflict.state = 'open' LIMIT 1`);

/** Such an item stays as it is until the user has decided. */
export function hasOpenConflictForLink(db: DatabaseLike, linkId: number): boolean {
  return openForLink(db).get(linkId) !== undefined;
}

/**
 * Doesn't look at the state, so a second call overwrites resolution and time. For "auto-archived"
 * the time must not lie before the link's `orphaned_at`; the same second is enough.
 */
const resolve = statement<[resolution: string, id: number]>(`
  UPDATE tracker_conflicts SET state = 'resolved', resolution = ?, resolved_at = datetime('now')
  WHERE id = ?`);

export function resolveConflict(db: DatabaseLike, id: number, resolution: ConflictResolution): void {
  resolve(db).run(resolution, id);
}
