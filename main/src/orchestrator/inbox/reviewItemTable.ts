/*
 * Stores the items of the inbox in `review_items` and turns a stored row into the `ReviewItem`
 * that callers work with. Inserting and settling both follow one path: first the row is written,
 * then an event with the changed fields goes to the history through `appendReviewEvent`, and the
 * stored event is handed back. An item begins as 'pending' and can be settled once; the update
 * itself checks this, so callers need not look first.
 */
import { randomBytes } from 'node:crypto';
import type { BacklogEntityType } from '../../../../shared/types/backlog';
import type {
  FindingPriority,
  FindingSeverity,
  ReviewItem,
  ReviewItemAudience,
  ReviewItemKind,
  ReviewItemPayload,
  ReviewItemStatus,
} from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { hasTable } from '../../database/shape';
import { statement } from '../../database/statement';
import { appendEntityEvent, type EntityEvent, type FieldChange, type StoredEvent } from '../entityEvents';

/**
 * A row as the database holds it: flags are 0 or 1 and the payload is still JSON text.
 * `toReviewItem` translates both.
 */
export interface ReviewItemRow {
  id: string;
  project_id: number;
  run_id: string | null;
  entity_type: BacklogEntityType | null;
  entity_id: string | null;
  kind: ReviewItemKind;
  status: ReviewItemStatus;
  blocking: 0 | 1;
  title: string;
  body: string | null;
  severity: FindingSeverity | null;
  priority: FindingPriority | null;
  staged_at: string | null;
  selected: 0 | 1;
  source: string | null;
  payload_json: string | null;
  created_at: string;
  updated_at: string;
  resolved_by: string | null;
  resolution: string | null;
  audience: ReviewItemAudience;
}

/**
 * What is left out is stored as null, except `audience`, which becomes 'human'. There is no status
 * to give, since the insert fixes it as 'pending'.
 */
export interface NewReviewItem {
  projectId: number;
  runId: string | null;
  kind: ReviewItemKind;
  title: string;
  blocking: boolean;
  source: string | null;
  payload: ReviewItemPayload | null;
  body?: string | null;
  severity?: FindingSeverity | null;
  audience?: ReviewItemAudience;
  entityType?: BacklogEntityType | null;
  entityId?: string | null;
}

/** Which items a person has to see. An unknown audience must not take one out of their view. */
export const HUMAN_AUDIENCE_CLAUSE = `(audience IS NULL OR audience <> 'machine')`;

/**
 * Keyed weakly, so that remembering an answer does not keep a database object alive. The first
 * answer holds for as long as that object does, a "no" included.
 */
const answers = new WeakMap<DatabaseLike, boolean>();

/** A database that has no inbox yet is worked with as if it were empty. */
export function hasReviewItemsTable(db: DatabaseLike): boolean {
  let answer = answers.get(db);
  // Compared with undefined because false is an answer too and must not cause another look.
  if (answer === undefined) {
    answer = findReviewItemsTable(db);
    answers.set(db, answer);
  }
  return answer;
}

function findReviewItemsTable(db: DatabaseLike): boolean {
  try {
    return hasTable(db, 'review_items');
  } catch {
    return false;
  }
}

/**
 * Only an exact 'machine' stays one; any other audience, null included, reads as 'human', which
 * agrees with `HUMAN_AUDIENCE_CLAUSE`.
 */
export function toReviewItem(row: ReviewItemRow): ReviewItem {
  return {
    id: row.id,
    project_id: row.project_id,
    run_id: row.run_id,
    entity_type: row.entity_type,
    entity_id: row.entity_id,
    kind: row.kind,
    status: row.status,
    blocking: row.blocking === 1,
    audience: row.audience === 'machine' ? 'machine' : 'human',
    title: row.title,
    body: row.body,
    severity: row.severity,
    priority: row.priority,
    staged_at: row.staged_at,
    selected: row.selected === 1,
    source: row.source,
    payload: parsePayload(row.payload_json),
    created_at: row.created_at,
    updated_at: row.updated_at,
    resolved_by: row.resolved_by,
    resolution: row.resolution,
  };
}

/**
 * Text such as `7` is valid JSON but no record, so it gives null. The fields of a record are not
 * checked against the item's kind.
 */
export function parsePayload(payloadJson: string | null): ReviewItemPayload | null {
  const payload = parsedJson(payloadJson);
  return isRecord(payload) ? payload : null;
}

const byId = statement<[id: string], ReviewItemRow>('SELECT * FROM review_items WHERE id = ?');

export function readReviewItemRow(db: DatabaseLike, id: string): ReviewItemRow | undefined {
  return byId(db).get(id);
}

/**
 * The placeholders are bound by position, so a new column needs its value at the same place in
 * `insertReviewItem`. Columns not named here, such as `priority` and `selected`, get the table's
 * defaults.
 */
const insertItem = statement(`
  INSERT INTO review_items (id, project_id, run_id, entity_type, entity_id, kind, status, blocking, audience,
    title, body, severity, source, payload_json, created_at, updated_at)
  VALUES (?, ?, ?, ?, ?, ?, 'pending', ?, ?, ?, ?, ?, ?, ?, ?, ?)`);

/** Part of the caller's transaction, as are all writes here. */
export function insertReviewItem(
  db: DatabaseLike,
  item: NewReviewItem,
  actor: string,
  now: string,
): { id: string; event: StoredEvent } {
  // Ten random bytes make 20 hex digits, so an id has 24 characters with its prefix.
  const id = `rvw_${randomBytes(10).toString('hex')}`;
  // A null payload stays null through `&&`; `JSON.stringify` alone would store the text "null".
  // Both times get the same `now`.
  insertItem(db).run(
    id,
    item.projectId,
    item.runId,
    item.entityType ?? null,
    item.entityId ?? null,
    item.kind,
    item.blocking ? 1 : 0,
    item.audience ?? 'human',
    item.title,
    item.body ?? null,
    item.severity ?? null,
    item.source,
    item.payload && JSON.stringify(item.payload),
    now,
    now,
  );
  const changes = [
    { field: 'kind', from: null, to: item.kind },
    { field: 'status', from: null, to: 'pending' },
    { field: 'title', from: null, to: item.title },
    { field: 'blocking', from: null, to: item.blocking },
  ];
  return {
    id,
    event: appendReviewEvent(db, id, { kind: 'created', actor, runId: item.runId, changes, now }),
  };
}

/**
 * The condition on 'pending' lets the first settlement win: a second one matches no row and cannot
 * overwrite who resolved the item or how.
 */
const settleItem = statement<
  [status: string, by: string, resolution: string | null, now: string, id: string]
>(`
  UPDATE review_items SET status = ?, resolved_by = ?, resolution = ?, updated_at = ?
  WHERE id = ? AND status = 'pending'`);

export interface Settlement {
  status: 'resolved' | 'dismissed';
  resolvedBy: string;
  resolution: string | null;
  /** Whoever the history names; it is the inbox itself where an item is settled along with something else. */
  actor: string;
  runId: string | null;
  now: string;
}

/** Null when somebody else settled the item first. */
export function settleReviewItem(db: DatabaseLike, id: string, settlement: Settlement): StoredEvent | null {
  const { status, resolvedBy, resolution, actor, runId, now } = settlement;
  // An unknown id changes no row either and also gives null. The check stands before the event, so
  // that the history never tells of a settlement that did not happen.
  if (settleItem(db).run(status, resolvedBy, resolution, now, id).changes === 0) return null;
  const changes: FieldChange[] = [{ field: 'status', from: 'pending', to: status }];
  // Dismissing without a resolution thus records one change, from 'pending' to 'dismissed'.
  if (resolution !== null) changes.push({ field: 'resolution', from: null, to: resolution });
  return appendReviewEvent(db, id, { kind: status, actor, runId, changes, now });
}

export function appendReviewEvent(db: DatabaseLike, reviewItemId: string, event: EntityEvent): StoredEvent {
  return appendEntityEvent(db, 'review_item', reviewItemId, event);
}
