import type { BacklogEntityType } from '../../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import type { TrackerProvider } from '../../../../../shared/types/trackerSync';
import { statement } from '../../../database/statement';
import { toSqliteUtc } from '../sqliteTime';

export const OUTBOX_KINDS = [
  'create_sub_issue',
  'create_issue',
  'update_state',
  'close_parent',
  'update_content',
  'archive_issue',
] as const;
export type OutboxKind = (typeof OUTBOX_KINDS)[number];

/** "ambiguous": nobody learned whether the write arrived. Done and failed rows are settled. */
export type OutboxState = 'pending' | 'in_flight' | 'done' | 'failed' | 'ambiguous';

export interface OutboxRow {
  id: number;
  connection_id: string;
  kind: OutboxKind;
  entity_type: BacklogEntityType | null;
  entity_id: string | null;
  /** Null for a create. */
  external_id: string | null;
  /** By which a create is found again. */
  client_key: string | null;
  payload_json: string;
  state: OutboxState;
  attempts: number;
  last_error: string | null;
  next_attempt_at: string | null;
  created_at: string;
  updated_at: string;
}

export type NewOutboxRow = Pick<OutboxRow, 'connection_id' | 'kind' | 'payload_json'> &
  Partial<Pick<OutboxRow, 'entity_type' | 'entity_id' | 'external_id' | 'client_key'>>;

const insert = statement<[Record<string, unknown>], OutboxRow>(`
  INSERT INTO tracker_outbox (
    connection_id, kind, entity_type, entity_id, external_id, client_key, payload_json
  ) VALUES (@connection_id, @kind, @entity_type, @entity_id, @external_id, @client_key, @payload_json)
  RETURNING *`);

export function enqueueOutbox(db: DatabaseLike, row: NewOutboxRow): OutboxRow {
  const absent = { entity_type: null, entity_id: null, external_id: null, client_key: null };
  return insert(db).get({ ...absent, ...row })!;
}

const claim = statement<[{ connectionId: string; now: string; kinds: string }], OutboxRow>(`
  UPDATE tracker_outbox SET state = 'in_flight', attempts = attempts + 1, updated_at = datetime('now')
  WHERE id = (
    SELECT id FROM tracker_outbox
    WHERE connection_id = @connectionId AND state = 'pending'
      AND (next_attempt_at IS NULL OR next_attempt_at <= @now)
      AND kind IN (SELECT value FROM json_each(@kinds))
    ORDER BY created_at, id LIMIT 1
  )
  RETURNING *`);

/** Takes the oldest row that is due. Rows of other kinds keep waiting in their order. */
export function claimNextPending(
  db: DatabaseLike,
  connectionId: string,
  now: string,
  kinds: readonly OutboxKind[] = OUTBOX_KINDS,
): OutboxRow | null {
  return claim(db).get({ connectionId, now: toSqliteUtc(now), kinds: JSON.stringify(kinds) }) ?? null;
}

const settle = statement<[{ id: number; state: OutboxState; error: string | null; next: string | null }]>(`
  UPDATE tracker_outbox
  SET state = @state, last_error = @error, next_attempt_at = @next, updated_at = datetime('now')
  WHERE id = @id`);

export interface OutboxOutcome {
  lastError?: string | null;
  /** Makes a failure one that is tried again then. */
  nextAttemptAtIso?: string;
}

export function resolveOutbox(
  db: DatabaseLike,
  rowId: number,
  outcome: 'done' | 'failed',
  { lastError = null, nextAttemptAtIso }: OutboxOutcome = {},
): void {
  const isRetry = outcome === 'failed' && nextAttemptAtIso !== undefined;
  settle(db).run({
    id: rowId,
    state: isRetry ? 'pending' : outcome,
    error: lastError,
    next: isRetry ? toSqliteUtc(nextAttemptAtIso) : null,
  });
}

/** For a write whose outcome is open; `error` says what is known. */
export function parkAsAmbiguous(db: DatabaseLike, rowId: number, error: string | null): void {
  settle(db).run({ id: rowId, state: 'ambiguous', error, next: null });
}

const unresolved = statement<[connectionId: string], OutboxRow>(`
  SELECT * FROM tracker_outbox
  WHERE connection_id = ? AND state IN ('pending', 'in_flight', 'ambiguous')
  ORDER BY created_at, id`);

/** Everything that is not settled, oldest first. */
export function listUnresolvedOutbox(db: DatabaseLike, connectionId: string): OutboxRow[] {
  return unresolved(db).all(connectionId);
}

const doubtInFlight = statement<[connectionId: string]>(`
  UPDATE tracker_outbox SET state = 'ambiguous', updated_at = datetime('now')
  WHERE connection_id = ? AND state = 'in_flight'`);

/** For what an earlier run of the program had on the wire. Answers how many. */
export function requeueInFlightAsAmbiguous(db: DatabaseLike, connectionId: string): number {
  return doubtInFlight(db).run(connectionId).changes;
}

const byClientKey = statement<[connectionId: string, clientKey: string], OutboxRow>(
  'SELECT * FROM tracker_outbox WHERE connection_id = ? AND client_key = ? ORDER BY id DESC LIMIT 1',
);

export function findOutboxByClientKey(
  db: DatabaseLike,
  connectionId: string,
  clientKey: string,
): OutboxRow | null {
  return byClientKey(db).get(connectionId, clientKey) ?? null;
}

/** Each of them puts an issue into a state, so a later one replaces all earlier ones. */
export const STATE_WRITE_KINDS: readonly OutboxKind[] = ['update_state', 'close_parent'];

export function supersedeQueuedStateWrites(
  db: DatabaseLike,
  connectionId: string,
  externalId: string,
  keepId: number,
): void {
  const reason = 'superseded by a later state of the same issue';
  supersedeQueuedWrites(db, connectionId, externalId, keepId, STATE_WRITE_KINDS, reason);
}

const supersede = statement<
  [{ connectionId: string; externalId: string; keepId: number; kinds: string; reason: string }]
>(`
  UPDATE tracker_outbox
  SET state = 'done', last_error = @reason, next_attempt_at = NULL, updated_at = datetime('now')
  WHERE connection_id = @connectionId AND external_id = @externalId AND id <> @keepId
    AND state = 'pending' AND kind IN (SELECT value FROM json_each(@kinds))`);

/** Settles what still waits for the issue, because the row `keepId` says something newer. */
export function supersedeQueuedWrites(
  db: DatabaseLike,
  connectionId: string,
  externalId: string,
  keepId: number,
  kinds: readonly OutboxKind[],
  reason: string,
): void {
  supersede(db).run({ connectionId, externalId, keepId, kinds: JSON.stringify(kinds), reason });
}

const creates = statement<[projectId: number, provider: string], OutboxRow>(`
  SELECT outbox.* FROM tracker_outbox outbox
  JOIN tracker_connections connection ON connection.id = outbox.connection_id
  WHERE connection.project_id = ? AND connection.provider = ? AND outbox.client_key IS NOT NULL
  ORDER BY outbox.id`);

/** Everything that the project has ever filed in this tracker, retired connections included. */
export function listCreateRows(db: DatabaseLike, projectId: number, provider: TrackerProvider): OutboxRow[] {
  return creates(db).all(projectId, provider);
}

const unresolvedOfIssue = statement<[connectionId: string, externalId: string]>(`
  SELECT 1 FROM tracker_outbox
  WHERE connection_id = ? AND state IN ('pending', 'in_flight', 'ambiguous') AND external_id = ? LIMIT 1`);

export function hasUnresolvedWrite(db: DatabaseLike, connectionId: string, externalId: string): boolean {
  return unresolvedOfIssue(db).get(connectionId, externalId) !== undefined;
}

/** What makes an older write of the issue pointless. Creates have no issue yet. */
const SUPERSEDED_BY: Partial<Record<OutboxKind, readonly OutboxKind[]>> = {
  update_state: [...STATE_WRITE_KINDS, 'archive_issue'],
  close_parent: [...STATE_WRITE_KINDS, 'archive_issue'],
  update_content: ['update_content', 'archive_issue'],
  archive_issue: ['archive_issue'],
};

const laterWrite = statement<
  [{ connectionId: string; externalId: string | null; id: number; kinds: string }]
>(`
  SELECT 1 FROM tracker_outbox
  WHERE connection_id = @connectionId AND external_id = @externalId AND id > @id
    AND kind IN (SELECT value FROM json_each(@kinds)) LIMIT 1`);

/** Whether something newer was said of the issue while the row was on its way, whatever has become of that. */
export function isOvertaken(db: DatabaseLike, row: OutboxRow): boolean {
  const kinds = JSON.stringify(SUPERSEDED_BY[row.kind] ?? []);
  const query = { connectionId: row.connection_id, externalId: row.external_id, id: row.id, kinds };
  return laterWrite(db).get(query) !== undefined;
}

const createOfEntity = statement<[connectionId: string, entityId: string], OutboxRow>(`
  SELECT * FROM tracker_outbox
  WHERE connection_id = ? AND entity_id = ? AND client_key IS NOT NULL ORDER BY id DESC LIMIT 1`);

/** The latest attempt to file the item, settled or not. */
export function findCreateRow(db: DatabaseLike, connectionId: string, entityId: string): OutboxRow | null {
  return createOfEntity(db).get(connectionId, entityId) ?? null;
}

const cancel = statement<[{ connectionId: string; kinds: string; reason: string }]>(`
  UPDATE tracker_outbox
  SET state = 'done', last_error = @reason, next_attempt_at = NULL, updated_at = datetime('now')
  WHERE connection_id = @connectionId AND state IN ('pending', 'ambiguous')
    AND kind IN (SELECT value FROM json_each(@kinds))`);

/** For writes that nobody wants to be sent any more. */
export function cancelWaitingWrites(
  db: DatabaseLike,
  connectionId: string,
  kinds: readonly OutboxKind[],
  reason: string,
): void {
  cancel(db).run({ connectionId, kinds: JSON.stringify(kinds), reason });
}

const pendingOfKinds = statement<[connectionId: string, kinds: string]>(`
  SELECT 1 FROM tracker_outbox
  WHERE connection_id = ? AND state = 'pending' AND kind IN (SELECT value FROM json_each(?)) LIMIT 1`);

export function hasPendingWrite(
  db: DatabaseLike,
  connectionId: string,
  kinds: readonly OutboxKind[],
): boolean {
  return pendingOfKinds(db).get(connectionId, JSON.stringify(kinds)) !== undefined;
}
