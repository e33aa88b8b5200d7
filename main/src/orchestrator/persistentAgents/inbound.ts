/*
 * Takes in one page of what an agent sent and brings the thread, the receipts, the activity and
 * the standing of the connection up to date. `applyInboundBatch` reads the connection once and
 * hands that row to the helpers. Messages and receipts are stored first, because `advance` needs
 * to know whether the agent was heard and whether anything was sent to it. The new standing is
 * then compared with the row as it was read, and saved if it differs. Messages and activity that
 * conflict with stored rows are skipped, so a page may come twice.
 */
import { isValidLink, PERSISTENT_AGENT_MAX_LINKS } from '../../../../shared/types/persistentAgents';
import { statement } from '../../database/statement';
import { mergeRemote, noteObserved } from './connections';
import type { InboundActivity, InboundBatch, InboundMessage, InboundReceipt } from './connector';
import { restoreCredential } from './credentials';
import { normalizeIso, sanitizeInboundBody } from './foreignText';
import { requireConnection } from './lookups';
import { type ConnectionRow, type MessageRow, parseCapabilities } from './rows';
import type { StoreWrite } from './storeWrite';

/**
 * What the caller learns about a page. `insertedMessageIds` leaves out messages that were stored
 * before.
 */
export interface InboundResult {
  insertedMessageIds: string[];
  /**
   * True for the page that sets `verified_at` anew, and false for a fenced page, whose progress is
   * not looked at.
   */
  becameVerified: boolean;
  /** The agent was let in anew while the page was under way: its messages count, the rest does not. */
  fenced: boolean;
}

/**
 * A conflict with a stored row is no error here: the insert then reports 0 changes, which
 * `addMessage` reads as known already.
 */
const insertMessage = statement<[Record<string, string | number | null>]>(`
  INSERT INTO persistent_agent_messages (id, agent_id, connection_id, direction, author, kind, body, links_json,
    delivery_json, relay_seq, relay_epoch, remote_event_id, remote_created_at, created_at, updated_at)
  VALUES (@id, @agentId, @connectionId, @direction, @author, @kind, @body, @links, @delivery, @relaySeq,
    @relayEpoch, @remoteEventId, @remoteCreatedAt, @now, @now)
  ON CONFLICT DO NOTHING`);
const insertActivity = statement<[Record<string, string | null>]>(`
  INSERT INTO persistent_agent_events (id, agent_id, connection_id, scope, kind, summary, detail_json,
    remote_event_id, occurred_at)
  VALUES (@id, @agentId, @connectionId, @scope, @kind, @summary, @detail, @remoteEventId, @occurredAt)
  ON CONFLICT DO NOTHING`);
/**
 * The agent is part of the condition, so a receipt that names another agent's message finds
 * nothing. Neither does one for an incoming message.
 */
const selectSent = statement<[id: string, agentId: string], MessageRow>(`
  SELECT rowid, * FROM persistent_agent_messages WHERE id = ? AND agent_id = ? AND direction = 'out'`);
/**
 * Asks just whether there is one, hence the limit. A message that is still queued has no `sent_at`
 * and does not count.
 */
const selectAnySent = statement<[connectionId: string], { id: string }>(`
  SELECT id FROM persistent_agent_messages
  WHERE connection_id = ? AND direction = 'out' AND sent_at IS NOT NULL LIMIT 1`);
/**
 * Writes all six fields each time, so the caller has to pass the known values along with the
 * changed ones.
 */
const saveReceipt = statement<[Record<string, string | null>]>(`
  UPDATE persistent_agent_messages SET picked_up_at = @picked_up_at, remote_ack = @remote_ack,
    remote_ack_at = @remote_ack_at, send_state = @send_state, sent_at = @sent_at,
    next_attempt_at = @next_attempt_at, updated_at = @now
  WHERE id = @id`);

/**
 * The fields that a page can change. `applyInboundBatch` compares exactly these, and
 * `saveProgress` has to set each of them: a name added here alone would count as a change and yet
 * not be stored.
 */
type Progress = Pick<
  ConnectionRow,
  | 'remote_json'
  | 'capabilities_json'
  | 'state'
  | 'verified_at'
  | 'auth_retry_at'
  | 'error_kind'
  | 'last_seen_at'
  | 'inbound_cursor'
  | 'relay_epoch'
  | 'remote_status_json'
>;
const saveProgress = statement<[Progress & { id: string; now: string }]>(`
  UPDATE persistent_agent_connections SET remote_json = @remote_json, capabilities_json = @capabilities_json,
    state = @state, verified_at = @verified_at, auth_retry_at = @auth_retry_at, error_kind = @error_kind,
    last_seen_at = @last_seen_at, inbound_cursor = @inbound_cursor, relay_epoch = @relay_epoch,
    remote_status_json = @remote_status_json, updated_at = @now
  WHERE id = @id`);

/** One page of what an agent sent, whole or not at all. A page that brings nothing new writes nothing. */
export function applyInboundBatch(
  write: StoreWrite,
  connectionId: string,
  batch: InboundBatch,
  { expectedRelayEpoch }: { expectedRelayEpoch?: number | null } = {},
): InboundResult {
  const connection = requireConnection(write.db, connectionId);
  const { agent_id: agentId } = connection;
  // Undefined means that nobody asked for the check, whereas null is an expectation of its own:
  // that the connection has no epoch yet. Expecting null or 2 while the row says 3 fences the
  // page; expecting 3 does not.
  const fenced = expectedRelayEpoch !== undefined && expectedRelayEpoch !== connection.relay_epoch;
  const inserted = batch.messages.flatMap((message) => addMessage(write, connection, message) ?? []);
  const insertedMessageIds = inserted.map(({ id }) => id);
  // Messages written by `local` do not count as hearing from the agent, and neither do those
  // stored before.
  const hasHeardAgent = inserted.some(({ direction }) => direction === 'in');
  const receipted = batch.receipts.flatMap((receipt) => applyReceipt(write, connection, receipt) ?? []);
  for (const activity of batch.activity) addActivity(write, connection, activity);

  let becameVerified = false;
  if (!fenced) {
    // Comes after the receipts on purpose: one of them may just have given a message its
    // `sent_at`, which `advance` looks for.
    const next = advance(write, connection, batch, hasHeardAgent);
    // `advance` hands back the old time unless the connection becomes verified with this page.
    becameVerified = next.verified_at !== connection.verified_at;
    // Compares by value with `!==`, so `advance` has to return the stored text itself where
    // nothing is new. JSON written out differently would count as a change on each page.
    const isChanged = (Object.keys(next) as (keyof Progress)[]).some(
      (name) => next[name] !== connection[name],
    );
    if (isChanged) {
      saveProgress(write.db).run({ ...next, id: connectionId, now: write.now });
      write.tellChange('connection', agentId);
    }
    // `connection` is still the row from before the page, so this asks whether the key was failing
    // until now.
    if (connection.state === 'auth_failed' && connection.credential_id !== null) {
      restoreCredential(write, connection.credential_id);
    }
  }
  if (inserted.length > 0) write.tellThread(agentId, 'messages', insertedMessageIds);
  // A message can get several receipts in one page, so its id is reported once.
  if (receipted.length > 0) write.tellThread(agentId, 'receipts', [...new Set(receipted)]);
  if (hasHeardAgent) write.tellChange('unread', agentId);
  return { insertedMessageIds, becameVerified, fenced };
}

/** Undefined for one that is stored already. */
function addMessage(
  { db, now, newId }: StoreWrite,
  { id: connectionId, agent_id: agentId }: ConnectionRow,
  message: InboundMessage,
): { id: string; direction: 'in' | 'local' } | undefined {
  // The id is used up even if the message turns out to be known.
  const id = newId();
  // Just these two: what the user sends out does not come this way.
  const direction = message.author === 'local' ? 'local' : 'in';
  // Invalid links are dropped before the list is cut, so they take no place from valid ones. A
  // remote time that cannot be read becomes null instead of the present, and `created_at` is the
  // moment of storing.
  const { changes } = insertMessage(db).run({
    id,
    agentId,
    connectionId,
    direction,
    author: message.author,
    kind: message.kind,
    body: sanitizeInboundBody(message.body),
    links: JSON.stringify(message.links.filter(isValidLink).slice(0, PERSISTENT_AGENT_MAX_LINKS)),
    delivery: message.delivery ? JSON.stringify(sanitizeDelivery(message.delivery)) : null,
    relaySeq: message.relaySeq ?? null,
    relayEpoch: message.relayEpoch ?? null,
    remoteEventId: message.remoteEventId,
    remoteCreatedAt: normalizeIso(message.remoteCreatedAt, null),
    now,
  });
  return changes > 0 ? { id, direction } : undefined;
}

function sanitizeDelivery({ prUrl, summary, briefId }: NonNullable<InboundMessage['delivery']>) {
  // Text of which nothing is left after cleaning is stored as null, the same as text that was not
  // given.
  const fit = (text: string | null) => sanitizeInboundBody(text) || null;
  return { prUrl, summary: fit(summary), briefId: fit(briefId) };
}

/** Answers the id of the message that it changes. */
function applyReceipt(
  { db, now }: StoreWrite,
  { agent_id: agentId, kind }: ConnectionRow,
  { localMessageId, event, at }: InboundReceipt,
): string | undefined {
  // A receipt without an id, or with one that is not found, is ignored and does not stop the page.
  const row = localMessageId ? selectSent(db).get(localMessageId, agentId) : undefined;
  if (!row) return undefined;
  const receivedAt = normalizeIso(at, now);
  const { picked_up_at, remote_ack, remote_ack_at, send_state, sent_at, next_attempt_at } = row;
  // Just the fields that `saveReceipt` writes, kept apart so that the outcome can be compared with
  // them.
  const known = { picked_up_at, remote_ack, remote_ack_at, send_state, sent_at, next_attempt_at };
  const next = { ...known };
  // The first pickup time stands, however often the event comes. An acknowledgement, by contrast,
  // replaces the earlier one and its time.
  if (event === 'picked_up') next.picked_up_at ??= receivedAt;
  else Object.assign(next, { remote_ack: event, remote_ack_at: receivedAt });
  // Any receipt proves that the message arrived, which ends the doubt about it. It counts as sent
  // from the time of the receipt, and its next attempt is called off, so it is not sent twice.
  if (send_state === 'ambiguous') {
    const state = kind === 'bridge' ? 'on_bridge' : 'sent';
    Object.assign(next, { send_state: state, sent_at: receivedAt, next_attempt_at: null });
  }
  // Text comparison suffices because `next` starts as a copy of `known` and so keeps the order of
  // its keys. A repeated receipt that alters nothing writes nothing and tells nobody.
  if (JSON.stringify(next) === JSON.stringify(known)) return undefined;
  saveReceipt(db).run({ ...next, id: row.id, now });
  return row.id;
}

function addActivity(
  { db, now, newId }: StoreWrite,
  { id: connectionId, agent_id: agentId }: ConnectionRow,
  { scope, kind, summary, detail, remoteEventId, at }: InboundActivity,
): void {
  // A detail that is left out becomes NULL in the database, while a detail of null is stored as
  // JSON text. Without a readable time the entry counts as happening now.
  insertActivity(db).run({
    id: newId(),
    agentId,
    connectionId,
    scope,
    kind,
    summary,
    detail: detail === undefined ? null : JSON.stringify(detail),
    remoteEventId,
    occurredAt: normalizeIso(at, now),
  });
}

/** How the connection stands after the page. */
function advance(
  { db, now }: StoreWrite,
  row: ConnectionRow,
  batch: InboundBatch,
  hasHeardAgent: boolean,
): Progress {
  // A round trip takes both directions: something sent over this very connection, and a new
  // message from the agent in this page. The database is not asked unless the second holds.
  const isAnswered = hasHeardAgent && selectAnySent(db).get(row.id) !== undefined;
  const flags = isAnswered ? [...batch.observed, 'round-trip' as const] : batch.observed;
  const capabilities = parseCapabilities(row.capabilities_json);
  // Notes the flags in `capabilities` itself and says whether any was new. Without a new one the
  // stored text is kept as it is.
  const hasNewFlag = noteObserved(capabilities, flags, now);
  const saidAt = normalizeIso(batch.lastSeenAt, null);
  const seenAt = saidAt !== null && saidAt > now ? now : saidAt; // or a wrong clock elsewhere would hide its silence
  // A connection not seen before compares as the empty text, which sorts before any time. An older
  // time does not move the last sighting back.
  const isSeenLater = seenAt !== null && seenAt > (row.last_seen_at ?? '');

  const isReopened = row.state === 'auth_failed'; // the page has come, so the key works again
  // A connection that was verified before its key failed returns to that state without proving
  // itself again.
  const reopenedState = row.verified_at ? 'verified' : 'pending';
  // A page that names no epoch leaves the stored one in place.
  const epoch = batch.cursorEpoch ?? row.relay_epoch;
  // Instructions were made anew and nobody has got them, so the agent has to be let in once more.
  const isLockedOut = row.relay_epoch !== null && epoch !== row.relay_epoch;
  // Being locked out goes before everything else: a verified connection at epoch 2 that gets a
  // page of epoch 3 falls back to `pending`. The first epoch does not lock out, since the row held
  // null until then.
  const before = isLockedOut ? 'pending' : isReopened ? reopenedState : row.state;
  // Judged from `before`, so a connection that falls back to `pending` in this page can be
  // verified by the same page if it shows a round trip.
  const becomesVerified = before === 'pending' && flags.includes('round-trip');
  // Either a new message or a later sighting is enough to end the silence.
  const comesBack = before === 'stale' && (hasHeardAgent || isSeenLater);
  // `verified_at` keeps its old time through a lock-out until the next verification. The cursor
  // moves with the page in any case, and a status that is left out keeps the stored one.
  return {
    remote_json: mergeRemote(row.remote_json, batch.remotePatch),
    capabilities_json: hasNewFlag ? JSON.stringify(capabilities) : row.capabilities_json,
    state: becomesVerified || comesBack ? 'verified' : before,
    verified_at: becomesVerified ? now : row.verified_at,
    auth_retry_at: isReopened ? null : row.auth_retry_at,
    error_kind: isReopened ? null : row.error_kind,
    last_seen_at: isSeenLater ? seenAt : row.last_seen_at,
    inbound_cursor: batch.nextCursor,
    relay_epoch: epoch,
    remote_status_json:
      batch.remoteStatus === undefined ? row.remote_status_json : JSON.stringify(batch.remoteStatus),
  };
}
