/** What can be done with an inbox item, as one transaction each. */
import { BACKLOG_ENTITY_TYPES, type BacklogEntityType } from '../../../../shared/types/backlog';
import {
  type DecisionSurface,
  type FindingPriority,
  type FindingSeverity,
  type GateVerdict,
  isFindingPriority,
  type ReviewItemAudience,
  type ReviewItemKind,
  type ReviewItemPayload,
  upsertMarkdownSection,
} from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import type { FieldChange, StoredEvent } from '../entityEvents';
import {
  appendReviewEvent,
  insertReviewItem,
  parsePayload,
  type ReviewItemRow,
  readReviewItemRow,
  settleReviewItem,
} from './reviewItemTable';

interface ChangeBy {
  /** "user", "orchestrator", "monitor", "agent:" with its role, or a tracker's name. */
  actor: string;
  /** The run in whose name it happens. A new item also belongs to it. */
  runId?: string | null;
}

/**
 * `entityType` and `entityId` come together or not at all, and a notification may not be
 * `blocking`; otherwise `create` refuses.
 */
export interface CreateReviewItem extends ChangeBy {
  op: 'create';
  kind: ReviewItemKind;
  title: string;
  body?: string | null;
  severity?: FindingSeverity | null;
  blocking?: boolean;
  audience?: ReviewItemAudience;
  source?: string | null;
  entityType?: BacklogEntityType | null;
  entityId?: string | null;
  payload?: ReviewItemPayload | null;
}

export interface ResolveReviewItem extends ChangeBy {
  op: 'resolve';
  reviewItemId: string;
  resolution?: string | null;
  /** Kept in the payload beside what the gate was filed with, for whoever reads the gate later. */
  resolutionMeta?: { outcome: GateVerdict; surface?: DecisionSurface | null };
}

export interface DismissReviewItem extends ChangeBy {
  op: 'dismiss';
  reviewItemId: string;
  resolution?: string | null;
}

/** Judges a finding anew and leaves it open. */
export interface MutateReviewItem extends ChangeBy {
  op: 'mutate';
  reviewItemId: string;
  /**
   * Left out, it stays as it is; null clears it.
   */
  priority?: FindingPriority | null;
  /**
   * Stored in the item's payload, not in a column of its own.
   */
  proposedTarget?: string;
}

/** Puts an untriaged finding among those that a person wants done. */
export interface ApproveReviewItem extends ChangeBy {
  op: 'approve';
  reviewItemId: string;
}

/** Ticks approved findings for the next compound run: all of them or none. */
export interface SetSelectedReviewItems extends ChangeBy {
  op: 'set-selected';
  /**
   * Each must be pending and approved. An empty list changes nothing and gives an empty result.
   */
  reviewItemIds: readonly string[];
  selected: boolean;
}

/** Writes one section of an open item's body. */
export interface AnnotateReviewItem extends ChangeBy {
  op: 'annotate';
  reviewItemId: string;
  heading: string;
  markdown: string;
}

/**
 * Each of these makes or names one item and yields one `WrittenChange`. `set-selected` stands
 * apart because it yields one for each id.
 */
export type SingleReviewItemChange =
  | CreateReviewItem
  | ResolveReviewItem
  | DismissReviewItem
  | MutateReviewItem
  | ApproveReviewItem
  | AnnotateReviewItem;

export type ReviewItemChange = SingleReviewItemChange | SetSelectedReviewItems;

export interface WrittenChange {
  reviewItemId: string;
  /** The word for the change, in the item's history and for its listeners. */
  action: string;
  event: StoredEvent;
}

/**
 * `not_found` also covers an item of another project. `invalid_status` means that the item is
 * settled, was approved before, or is to be ticked without being approved.
 */
export type ReviewItemErrorCode = 'not_found' | 'invalid_entity' | 'invalid_payload' | 'invalid_status';

export class ReviewItemError extends Error {
  override readonly name = 'ReviewItemError';

  constructor(
    readonly code: ReviewItemErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** Belongs into a transaction. A refusal throws, so that nothing of the change remains. */
export function writeReviewItemChange(
  db: DatabaseLike,
  projectId: number,
  change: ReviewItemChange,
): WrittenChange[] {
  // One time for the whole change, so that items ticked together get the same `updated_at`.
  const now = new Date().toISOString();
  switch (change.op) {
    case 'create':
      return [create(db, projectId, change, now)];
    case 'resolve':
    case 'dismiss':
      return [settle(db, findPending(db, projectId, change.reviewItemId), change, now)];
    case 'mutate':
      return [mutate(db, findPending(db, projectId, change.reviewItemId), change, now)];
    case 'approve':
      // `find` and not `findPending`, since `approve` checks the status itself and names both
      // status and staging in its refusal.
      return [approve(db, find(db, projectId, change.reviewItemId), change, now)];
    case 'set-selected':
      // Written one by one. With the ids a, b and c, of which c is not approved, a and b are
      // already written when c throws, and only the rollback of the caller's transaction takes
      // them back.
      return change.reviewItemIds.map((id) => select(db, findPending(db, projectId, id), change, now));
    case 'annotate':
      return [annotate(db, findPending(db, projectId, change.reviewItemId), change, now)];
    // Only an `op` from outside the types gets here. The compiler has narrowed `change` to never
    // by now, hence the cast.
    default:
      throw new ReviewItemError('invalid_payload', `unknown change "${(change as ReviewItemChange).op}"`);
  }
}

function create(db: DatabaseLike, projectId: number, change: CreateReviewItem, now: string): WrittenChange {
  const {
    actor,
    runId = null,
    blocking = false,
    source = null,
    payload = null,
    entityType,
    entityId,
  } = change;
  if (blocking && change.kind === 'notification')
    throw new ReviewItemError('invalid_payload', 'a notification cannot hold up a run');
  if (!isEntityLink(entityType, entityId))
    throw new ReviewItemError(
      'invalid_entity',
      `"${entityType}" with the id "${entityId}" is no backlog entity`,
    );

  // The defaults stand after the spread, so that they replace what was left out. Title, body,
  // audience and the entity link go on as given.
  const item = { ...change, projectId, runId, blocking, source, payload };
  const { id, event } = insertReviewItem(db, item, actor, now);
  return { reviewItemId: id, action: 'created', event };
}

/**
 * Both absent is fine, one alone is not: a type without an id fails at `Boolean(id)`, and an id
 * without a type matches no known type. Whether the entity exists is not looked up here.
 */
function isEntityLink(type: string | null | undefined, id: string | null | undefined): boolean {
  if (!type && !id) return true;
  return Boolean(id) && BACKLOG_ENTITY_TYPES.some((known) => known === type);
}

const writePayload = statement<[payloadJson: string, id: string]>(
  'UPDATE review_items SET payload_json = ? WHERE id = ?',
);

function settle(
  db: DatabaseLike,
  row: ReviewItemRow,
  change: ResolveReviewItem | DismissReviewItem,
  now: string,
): WrittenChange {
  const { actor, runId = null, resolution = null } = change;
  const status = change.op === 'resolve' ? 'resolved' : 'dismissed';
  // The `!` rests on the row having just been found pending in the same transaction, so only a row
  // from `findPending` may be passed in.
  const event = settleReviewItem(db, row.id, { status, resolvedBy: actor, resolution, actor, runId, now })!;
  if (change.op === 'resolve' && change.resolutionMeta) {
    const { outcome, surface } = change.resolutionMeta;
    const decided = {
      kind: 'decision',
      resolvedOutcome: outcome,
      ...(surface && { resolvedSurface: surface }),
    };
    // The decision is spread last and wins over stored fields of the same name, while the rest of
    // the payload, such as a `questionId`, stays. A null payload spreads to nothing and leaves the
    // decision alone.
    writePayload(db).run(JSON.stringify({ ...parsePayload(row.payload_json), ...decided }), row.id);
  }
  return { reviewItemId: row.id, action: status, event };
}

const writePriority = statement<[priority: string | null, id: string]>(
  'UPDATE review_items SET priority = ? WHERE id = ?',
);

/**
 * Undefined means not given, null means cleared: a change with only `priority: null` passes all
 * three checks, writes NULL and records the old priority with `to: null`.
 */
function mutate(db: DatabaseLike, row: ReviewItemRow, change: MutateReviewItem, now: string): WrittenChange {
  const { priority, proposedTarget } = change;
  if (row.kind !== 'finding')
    throw new ReviewItemError('invalid_payload', `review item ${row.id} is no finding`);
  if (priority === undefined && proposedTarget === undefined)
    throw new ReviewItemError('invalid_payload', 'neither a priority nor a target is given');
  if (priority && !isFindingPriority(priority))
    throw new ReviewItemError('invalid_payload', `"${priority}" is no priority`);

  const changes: FieldChange[] = [];
  if (priority !== undefined) {
    writePriority(db).run(priority, row.id);
    changes.push({ field: 'priority', from: row.priority, to: priority });
  }
  if (proposedTarget !== undefined) {
    const stored = parsePayload(row.payload_json);
    // A stored payload of another kind, or none at all, gives way to a bare finding, and nothing
    // of it is carried over.
    const payload = stored?.kind === 'finding' ? stored : { kind: 'finding' };
    writePayload(db).run(JSON.stringify({ ...payload, proposedTarget }), row.id);
    changes.push({ field: 'proposedTarget', from: payload.proposedTarget ?? null, to: proposedTarget });
  }
  return record(db, row.id, 'mutated', change, changes, now);
}

/**
 * SQLite writes this time as `YYYY-MM-DD HH:MM:SS`, while `updated_at` gets ISO text with a T, so
 * the two do not compare as strings.
 */
const stage = statement<[id: string]>('UPDATE review_items SET staged_at = CURRENT_TIMESTAMP WHERE id = ?');

/**
 * Approval sets only `staged_at` and leaves the status pending, so an approved item can still be
 * ticked, resolved or dismissed. A second approval is refused with `status='pending',
 * staged_at=set`.
 */
function approve(
  db: DatabaseLike,
  row: ReviewItemRow,
  change: ApproveReviewItem,
  now: string,
): WrittenChange {
  if (row.status !== 'pending' || row.staged_at !== null) {
    const state = `status='${row.status}', staged_at=${row.staged_at === null ? 'NULL' : 'set'}`;
    throw new ReviewItemError('invalid_status', `review item ${row.id} is not untriaged (${state})`);
  }
  stage(db).run(row.id);
  return record(db, row.id, 'staged', change, [{ field: 'staged_at', from: null, to: 'set' }], now);
}

const writeSelected = statement<[selected: number, id: string]>(
  'UPDATE review_items SET selected = ? WHERE id = ?',
);

function select(
  db: DatabaseLike,
  row: ReviewItemRow,
  change: SetSelectedReviewItems,
  now: string,
): WrittenChange {
  if (row.staged_at === null)
    throw new ReviewItemError('invalid_status', `review item ${row.id} is not approved yet`);
  writeSelected(db).run(change.selected ? 1 : 0, row.id);
  // The column holds 1 or 0, the event a boolean. Ticking an item that is ticked already still
  // writes an event, from true to true.
  const changes = [{ field: 'selected', from: row.selected === 1, to: change.selected }];
  return record(db, row.id, 'selection-changed', change, changes, now);
}

const writeBody = statement<[body: string, id: string]>('UPDATE review_items SET body = ? WHERE id = ?');

function annotate(
  db: DatabaseLike,
  row: ReviewItemRow,
  change: AnnotateReviewItem,
  now: string,
): WrittenChange {
  // `row` was read before the write, so `row.body` is still the old text below, and the event
  // holds the old and the new body in full, not just the section.
  const body = upsertMarkdownSection(row.body, change.heading, change.markdown);
  writeBody(db).run(body, row.id);
  return record(db, row.id, 'annotated', change, [{ field: 'body', from: row.body, to: body }], now);
}

const touch = statement<[now: string, id: string]>('UPDATE review_items SET updated_at = ? WHERE id = ?');

/** For changes that leave the item open. */
function record(
  db: DatabaseLike,
  reviewItemId: string,
  action: string,
  { actor, runId = null }: ChangeBy,
  changes: FieldChange[],
  now: string,
): WrittenChange {
  // The updates of the single columns leave `updated_at` alone. A change that skipped this
  // function would show neither in the item's time nor in its history.
  touch(db).run(now, reviewItemId);
  const event = appendReviewEvent(db, reviewItemId, { kind: action, actor, runId, changes, now });
  return { reviewItemId, action, event };
}

/**
 * An item of another project is refused in the same words as one that does not exist.
 */
function find(db: DatabaseLike, projectId: number, reviewItemId: string): ReviewItemRow {
  const row = readReviewItemRow(db, reviewItemId);
  if (row?.project_id === projectId) return row;
  throw new ReviewItemError('not_found', `review item ${reviewItemId} not found for project ${projectId}`);
}

/**
 * Keeps settled items as they are: once an item is resolved, dismissing it throws with "is already
 * resolved".
 */
function findPending(db: DatabaseLike, projectId: number, reviewItemId: string): ReviewItemRow {
  const row = find(db, projectId, reviewItemId);
  if (row.status === 'pending') return row;
  throw new ReviewItemError('invalid_status', `review item ${reviewItemId} is already ${row.status}`);
}
