/** The thread of an agent. What goes out waits here until it is known to have arrived. */
import { createHash } from 'node:crypto';
import type { MessageAuthor, MessageKind, SendState } from '../../../../shared/types/persistentAgents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import type { ReconcileResult, SendReceipt } from './connector';
import { AgentNotSendableError, ConnectionNotFoundError } from './errors';
import { normalizeIso } from './foreignText';
import { getConnectionRow, getCurrentConnection, requireAgent } from './lookups';
import type { ConnectionRow, MessageRow } from './rows';
import { type StoreWrite, shortenError } from './storeWrite';

/**
 * Without `isProbe` and `author` it is an ordinary message of the user; `addOutbound` fills these
 * in.
 */
export interface NewOutbound {
  kind: MessageKind;
  body: string;
  links: readonly string[];
  isProbe?: boolean;
  author?: MessageAuthor;
  /** The agent's own one unless it is named. */
  connectionId?: string;
}

/** What became of a claimed message. */
export type SendSettlement =
  | SendReceipt
  | {
      /**
       * To be tried again. Without a next time it is due at once.
       */
      state: 'queued';
      nextAttemptAt: string | null;
      error: string | null;
      /** It never came to an attempt. */
      takesBackAttempt?: boolean;
    }
  | { state: 'ambiguous'; nextAttemptAt: string | null; error: string }
  | { state: 'failed'; error: string };

/** One probe for each connection within this time. */
const PROBE_WINDOW_MS = 10 * 60 * 1000;

/**
 * No next attempt is set, so a new message can be claimed straight away. The insert reports a
 * conflict as an error, unlike those for incoming messages.
 */
const insertOutbound = statement<[Record<string, string | number>]>(`
  INSERT INTO persistent_agent_messages (id, agent_id, connection_id, direction, author, kind, body, links_json,
    is_probe, send_state, content_hash, created_at, updated_at)
  VALUES (@id, @agentId, @connectionId, 'out', @author, @kind, @body, @links, @isProbe, 'queued', @contentHash,
    @now, @now)`);
/**
 * A note has the direction `local`, so it is neither claimed for sending nor counted as unread.
 */
const insertNote = statement<[Record<string, string>]>(`
  INSERT INTO persistent_agent_messages (id, agent_id, connection_id, direction, author, kind, body,
    created_at, updated_at)
  VALUES (@id, @agentId, @connectionId, 'local', 'local', 'system', @body, @now, @now)`);
/**
 * The state of the probe does not matter: one that failed within the window still holds back the
 * next.
 */
const selectRecentProbe = statement<[connectionId: string, since: string], { id: string }>(
  'SELECT id FROM persistent_agent_messages WHERE connection_id = ? AND is_probe = 1 AND created_at > ?',
);

/** Of connection `c` and its agent `a`. */
const IS_USABLE = `c.state NOT IN ('revoked', 'auth_failed') AND c.connect_state IS NULL
  AND (c.rate_limited_until IS NULL OR c.rate_limited_until <= @now) AND a.archived_at IS NULL`;
const WITH_CONNECTION = `persistent_agent_messages m
  JOIN persistent_agent_connections c ON c.id = m.connection_id
  JOIN persistent_agents a ON a.id = m.agent_id`;

// Nothing overtakes an older message of which nobody knows whether it has arrived, except one that never will.
const claimNext = statement<[Record<string, string | null>], MessageRow>(`
  UPDATE persistent_agent_messages SET send_state = 'in_flight', send_attempts = send_attempts + 1,
    claim_generation = (SELECT generation FROM persistent_agent_connections WHERE id = connection_id),
    updated_at = @now
  WHERE send_state = 'queued' AND rowid = (
    SELECT m.rowid FROM ${WITH_CONNECTION}
    WHERE m.agent_id = @agentId AND m.direction = 'out' AND m.send_state = 'queued'
      AND (m.next_attempt_at IS NULL OR m.next_attempt_at <= @now) AND ${IS_USABLE}
      AND (@connectionIds IS NULL OR c.id IN (SELECT value FROM json_each(@connectionIds)))
      AND NOT EXISTS (
        SELECT 1 FROM persistent_agent_messages older
        JOIN persistent_agent_connections its ON its.id = older.connection_id
        WHERE older.agent_id = @agentId AND older.send_state = 'ambiguous' AND its.state <> 'revoked'
          AND (older.created_at, older.rowid) < (m.created_at, m.rowid))
    ORDER BY m.created_at, m.rowid LIMIT 1)
  RETURNING rowid, *`);
/**
 * `generation` is the connection's present one, while `claim_generation` on the message is the one
 * it had when the message was claimed. `settleOutbound` compares the two.
 */
const selectMessage = statement<[id: string], MessageRow & { generation: number }>(`
  SELECT m.rowid, m.*, c.generation FROM persistent_agent_messages m
  JOIN persistent_agent_connections c ON c.id = m.connection_id WHERE m.id = ?`);
/**
 * The last condition makes a late settlement harmless: once the message is no longer in flight,
 * nothing changes. `coalesce` keeps what was known of the sending when the settlement brings null.
 */
const settle = statement<[Record<string, string | number | null>]>(`
  UPDATE persistent_agent_messages SET send_state = @state, next_attempt_at = @nextAttemptAt, last_error = @error,
    send_attempts = send_attempts - @takenBack, sent_at = coalesce(@sentAt, sent_at),
    remote_event_id = coalesce(@remoteEventId, remote_event_id),
    remote_out_seq = coalesce(@remoteOutSeq, remote_out_seq), updated_at = @now
  WHERE id = @id AND send_state = 'in_flight'`);

/**
 * Both states mean that an attempt has begun whose end is not recorded yet.
 */
const IN_PROGRESS = "direction = 'out' AND send_state IN ('in_flight', 'creating')";
/**
 * Clearing the next time makes the messages due for a look at once.
 */
const loseTrackOfAll = statement<[now: string]>(`
  UPDATE persistent_agent_messages SET send_state = 'ambiguous', next_attempt_at = NULL, updated_at = ?
  WHERE ${IN_PROGRESS}`);
const loseTrack = statement<[now: string, connectionId: string]>(`
  UPDATE persistent_agent_messages SET send_state = 'ambiguous', next_attempt_at = NULL, updated_at = ?
  WHERE ${IN_PROGRESS} AND connection_id = ?`);
const countInProgress = statement<[connectionId: string], { count: number }>(
  `SELECT count(*) AS count FROM persistent_agent_messages WHERE ${IN_PROGRESS} AND connection_id = ?`,
);
/**
 * Does not check the state itself; `applyReconcile` does so before.
 */
const reconcile = statement<[Record<string, string | number | null>], { id: string }>(`
  UPDATE persistent_agent_messages SET send_state = @state, next_attempt_at = @nextAttemptAt,
    reconcile_attempts = @attempts, sent_at = coalesce(@sentAt, sent_at), updated_at = @now
  WHERE id = @id RETURNING id`);

/**
 * Touches just rows that have a time set, so the number of changes says whether anything was
 * really waiting.
 */
const endWaits = statement<[now: string, connectionId: string]>(`
  UPDATE persistent_agent_messages SET next_attempt_at = NULL, updated_at = ?
  WHERE connection_id = ? AND send_state IN ('queued', 'ambiguous') AND next_attempt_at IS NOT NULL`);
/**
 * A probe that is being sent already is left alone, since it may still arrive.
 */
const failProbes = statement<[error: string, now: string, connectionId: string], { id: string }>(`
  UPDATE persistent_agent_messages
  SET send_state = 'failed', last_error = ?, next_attempt_at = NULL, updated_at = ?
  WHERE connection_id = ? AND is_probe = 1 AND send_state = 'queued' RETURNING id`);
/**
 * The waiting time is cleared, so the messages are due over the new connection at once. Ambiguous
 * ones stay behind, as only the old connection can say what became of them. Queued probes go along
 * unless they were failed before.
 */
const moveQueued = statement<[to: string, now: string, from: string]>(`
  UPDATE persistent_agent_messages SET connection_id = ?, next_attempt_at = NULL, updated_at = ?
  WHERE connection_id = ? AND direction = 'out' AND send_state = 'queued'`);
const selectQueuedProbe = statement<[connectionId: string], { id: string }>(
  "SELECT id FROM persistent_agent_messages WHERE connection_id = ? AND is_probe = 1 AND send_state = 'queued'",
);
const selectAmbiguous = statement<[{ connectionId: string; now: string | null; limit: number }], MessageRow>(`
  SELECT rowid, * FROM persistent_agent_messages
  WHERE connection_id = @connectionId AND direction = 'out' AND send_state = 'ambiguous'
    AND (@now IS NULL OR next_attempt_at IS NULL OR next_attempt_at <= @now)
  ORDER BY created_at, rowid LIMIT @limit`);
/**
 * Covers messages to send and messages to ask about. It does not know the rule that an older
 * ambiguous message holds back newer ones, so being due does not promise that `claimOutbound`
 * finds something.
 */
const IS_DUE = `m.direction = 'out' AND m.send_state IN ('queued', 'ambiguous')
  AND (m.next_attempt_at IS NULL OR m.next_attempt_at <= @now) AND ${IS_USABLE}`;
const selectAgentsWithDue = statement<[{ now: string }], { id: string }>(
  `SELECT DISTINCT m.agent_id AS id FROM ${WITH_CONNECTION} WHERE ${IS_DUE}`,
);
const selectConnectionsWithDue = statement<[{ agentId: string; now: string }], { id: string }>(
  `SELECT DISTINCT c.id FROM ${WITH_CONNECTION} WHERE m.agent_id = @agentId AND ${IS_DUE}`,
);

/**
 * The agent is part of the condition, so the id of a message in another thread counts as not
 * there.
 */
const selectPosition = statement<[id: string, agentId: string], Pick<MessageRow, 'created_at' | 'rowid'>>(
  'SELECT created_at, rowid FROM persistent_agent_messages WHERE id = ? AND agent_id = ?',
);
/**
 * Pairs are compared by time first and by `rowid` on a tie, so messages of the same moment are
 * neither skipped nor repeated between pages. Before (10:00, 7) comes (10:00, 6), but not (10:00,
 * 8).
 */
const selectPage = statement<[Record<string, string | number | null>], MessageRow>(`
  SELECT rowid, * FROM persistent_agent_messages
  WHERE agent_id = @agentId AND (@createdAt IS NULL OR (created_at, rowid) < (@createdAt, @rowid))
  ORDER BY created_at DESC, rowid DESC LIMIT @limit`);
/**
 * Includes the message at the given position, and takes the whole thread when the position is
 * null.
 */
const markRead = statement<[Record<string, string | number | null>]>(`
  UPDATE persistent_agent_messages SET read_at = @now, updated_at = @now
  WHERE agent_id = @agentId AND direction = 'in' AND read_at IS NULL
    AND (@createdAt IS NULL OR (created_at, rowid) <= (@createdAt, @rowid))`);
const countUnread = statement<[agentId: string], { count: number }>(`
  SELECT count(*) AS count FROM persistent_agent_messages
  WHERE agent_id = ? AND direction = 'in' AND read_at IS NULL`);

/** Size and links are the caller's to check. A connection without its key takes the message, which waits there. */
export function enqueueOutbound(
  write: StoreWrite,
  agentId: string,
  message: NewOutbound,
): { messageId: string } {
  // Comes first, so an archived agent is refused as such even if its connection is missing or
  // revoked as well.
  if (requireAgent(write.db, agentId).archived_at !== null) throw new AgentNotSendableError('archived');
  const connection = connectionFor(write.db, agentId, message.connectionId);
  // A probe gets past this check, but `claimNext` does not pick it up while the connection is
  // revoked.
  if (connection.state === 'revoked' && !message.isProbe) throw new AgentNotSendableError('revoked');
  const messageId = addOutbound(write, connection, message);
  write.tellThread(agentId, 'messages', [messageId]);
  return { messageId };
}

/**
 * Without an id the current connection is meant, and having none makes the agent not sendable. A
 * named connection of another agent is reported as not found, just like one that does not exist.
 */
function connectionFor(db: DatabaseLike, agentId: string, connectionId: string | undefined): ConnectionRow {
  if (connectionId === undefined) {
    const current = getCurrentConnection(db, agentId);
    if (current) return current;
    throw new AgentNotSendableError('no_connection');
  }
  const named = getConnectionRow(db, connectionId);
  if (named?.agent_id === agentId) return named;
  throw new ConnectionNotFoundError(connectionId);
}

function addOutbound(write: StoreWrite, connection: ConnectionRow, message: NewOutbound): string {
  const { kind, body, links, isProbe = false, author = 'user' } = message;
  const id = write.newId();
  // The hash covers kind, body and links as one JSON array, so text that moves from one part to
  // another gives another hash. Whether it is a probe, who wrote it and when do not enter into it.
  // The agent is taken from the connection, so the two always agree.
  insertOutbound(write.db).run({
    id,
    agentId: connection.agent_id,
    connectionId: connection.id,
    author,
    kind,
    body,
    links: JSON.stringify(links),
    isProbe: isProbe ? 1 : 0,
    contentHash: createHash('sha256')
      .update(JSON.stringify([kind, body, links]))
      .digest('hex'),
    now: write.now,
  });
  return id;
}

/** Answers whether one was queued; there may have been one a moment ago. */
export function queueProbe(write: StoreWrite, connection: ConnectionRow, body: string): boolean {
  // At 12:00 this is 11:50. A probe made at exactly 11:50 no longer counts, since the query asks
  // for later ones.
  const since = new Date(Date.parse(write.now) - PROBE_WINDOW_MS).toISOString();
  if (selectRecentProbe(write.db).get(connection.id, since)) return false;
  // Written by `local`, yet it goes out like any other message, because `addOutbound` stores it
  // with the direction `out`.
  const probe = { kind: 'text', body, links: [], isProbe: true, author: 'local' } as const;
  const id = addOutbound(write, connection, probe);
  write.tellThread(connection.agent_id, 'messages', [id]);
  return true;
}

/**
 * Tells nobody of the new note, unlike `enqueueOutbound`; that is left to the caller.
 */
export function addLocalNote(write: StoreWrite, agentId: string, connectionId: string, body: string): void {
  const { db, now } = write;
  insertNote(db).run({ id: write.newId(), agentId, connectionId, body, now });
}

/** The next message to send, now marked as being sent; null when none can go. */
export function claimOutbound(
  { db }: StoreWrite,
  agentId: string,
  now: Date,
  connectionIds?: readonly string[],
): MessageRow | null {
  // Leaving the list out allows each connection of the agent, while an empty list allows none.
  const ids = connectionIds ? JSON.stringify(connectionIds) : null;
  // Choosing and marking happen in one statement, so two callers cannot get the same message. With
  // one message ambiguous since 10:00, one queued at 10:01 has to wait until the first is cleared
  // up or its connection is revoked. The claim also adds one attempt and notes the generation of
  // the connection.
  return claimNext(db).get({ agentId, now: now.toISOString(), connectionIds: ids }) ?? null;
}

/** Counts only while the message is being sent. */
export function settleOutbound(write: StoreWrite, id: string, settlement: SendSettlement): void {
  const row = selectMessage(write.db).get(id);
  if (!row) return;
  // Among the settlements, the key `acceptedAt` marks a receipt; the others have an error or a
  // next time instead.
  const isAccepted = 'acceptedAt' in settlement;
  // The connection's generation has gone up since the claim: claimed at 2 and now at 3 is fenced.
  // A claim without a number counts as 0.
  const isFenced = (row.claim_generation ?? 0) < row.generation;
  // Just these two states have a next attempt; for the others any time is cleared.
  const isRetried = settlement.state === 'queued' || settlement.state === 'ambiguous';
  // Example: claimed at generation 2, now 3, and settled as `queued`. It is stored as `ambiguous`
  // without a next time, so it is not simply sent again over the old connection. Taking back the
  // attempt undoes the one that the claim added, say from 1 to 0.
  const { changes } = settle(write.db).run({
    id,
    // The agent is moving away from this connection. Whoever moves it asks first what has arrived.
    state: isFenced && settlement.state === 'queued' ? 'ambiguous' : settlement.state,
    nextAttemptAt: isRetried && !isFenced ? settlement.nextAttemptAt : null,
    error: isAccepted || !settlement.error ? null : shortenError(settlement.error),
    takenBack: settlement.state === 'queued' && settlement.takesBackAttempt ? 1 : 0,
    sentAt: isAccepted ? normalizeIso(settlement.acceptedAt, write.now) : null,
    remoteEventId: isAccepted ? (settlement.remoteEventId ?? null) : null,
    remoteOutSeq: isAccepted ? (settlement.remoteOutSeq ?? null) : null,
    now: write.now,
  });
  // Silent when the message had left `in_flight` before, as then nothing was written.
  if (changes > 0) write.tellThread(row.agent_id, 'messages', [id]);
}

/** After a crash: nobody knows what has arrived of what was being sent. */
export function requeueInFlightAsAmbiguous(write: StoreWrite): number {
  // Takes in each message in progress over all connections, so it has to run before sending starts
  // again. Later it would also catch attempts that are still alive.
  const { changes } = loseTrackOfAll(write.db).run(write.now);
  // Many threads may be affected, so the change is told for no agent in particular.
  if (changes > 0) write.tellChange('agents', null);
  return changes;
}

/**
 * The same for one connection, while the others go on sending.
 */
export function demoteInFlightToAmbiguous(write: StoreWrite, connectionId: string): number {
  const { changes } = loseTrack(write.db).run(write.now, connectionId);
  const connection = getConnectionRow(write.db, connectionId);
  // The update yields just a number, so the thread is told without the ids of its messages.
  if (changes > 0 && connection) write.tellThread(connection.agent_id, 'messages');
  return changes;
}

/**
 * Takes the answers to the question what became of ambiguous messages. `nextAt` turns the number
 * of fruitless looks into the time of the next one.
 */
export function applyReconcile(
  write: StoreWrite,
  connectionId: string,
  results: readonly ReconcileResult[],
  nextAt: (attempts: number) => string,
): void {
  const { db, now } = write;
  const changed = results.flatMap((result) => {
    const row = selectMessage(db).get(result.messageId);
    // An answer can come late: a message that has been settled since, that is gone or that belongs
    // to another connection is left as it is.
    if (row?.connection_id !== connectionId || row.send_state !== 'ambiguous') return [];
    // Just an `unknown` counts as a fruitless look. After two of them the third gives 3, and
    // `nextAt(3)` sets when to ask again.
    const attempts = row.reconcile_attempts + (result.outcome === 'unknown' ? 1 : 0);
    const receipt = result.outcome === 'found' ? result.receipt : undefined;
    // A receipt decides by its own state. A message that was not found goes back to the queue to
    // be sent again, which is right only because the other side has said that it is not there.
    const state: SendState = receipt?.state ?? (result.outcome === 'not_found' ? 'queued' : 'ambiguous');
    reconcile(db).run({
      id: row.id,
      state,
      attempts,
      nextAttemptAt: result.outcome === 'unknown' ? nextAt(attempts) : null,
      sentAt: receipt ? normalizeIso(receipt.acceptedAt, now) : null,
      now,
    });
    // This is the row from before the update; just its id and agent are used below.
    return [row];
  });
  // All of them belong to the one connection and thus to one agent, so the first row can name the
  // thread.
  const [first] = changed;
  if (first) {
    write.tellThread(
      first.agent_id,
      'messages',
      changed.map(({ id }) => id),
    );
  }
}

/** Whatever waits for its next attempt over the connection is due now. Answers whether anything did. */
export function endWaitsOf(write: StoreWrite, connectionId: string): boolean {
  const connection = getConnectionRow(write.db, connectionId);
  // A missing connection ends it here before anything is written.
  if (!connection || endWaits(write.db).run(write.now, connectionId).changes === 0) return false;
  write.tellThread(connection.agent_id, 'messages');
  return true;
}

export function failQueuedProbes(
  write: StoreWrite,
  agentId: string,
  connectionId: string,
  reason: string,
): void {
  // The failing goes by the connection alone; `agentId` serves to tell the right thread.
  const failed = failProbes(write.db).all(reason, write.now, connectionId);
  if (failed.length === 0) return;
  write.tellThread(
    agentId,
    'messages',
    failed.map(({ id }) => id),
  );
}

/**
 * Neither tells the thread nor checks that both connections have the same agent. To keep probes of
 * the old connection from moving along, call `failQueuedProbes` first.
 */
export function moveQueuedMessages(write: StoreWrite, from: string, to: string): void {
  moveQueued(write.db).run(to, write.now, from);
}

/** Up to and with the given message. One that is not there marks nothing. */
export function markThreadRead(
  write: StoreWrite,
  agentId: string,
  upToMessageId?: string | null,
): { unread: number } {
  const { db, now } = write;
  const last = upToMessageId ? selectPosition(db).get(upToMessageId, agentId) : undefined;
  // Without an id the whole thread is marked. An id that was given but not found must not fall
  // into that case, hence the two conditions.
  if (!upToMessageId || last) {
    const position = { createdAt: last?.created_at ?? null, rowid: last?.rowid ?? null };
    // Marking a thread that is read already changes no row, so nobody is told again.
    if (markRead(db).run({ agentId, now, ...position }).changes > 0) {
      write.tellThread(agentId, 'read');
      write.tellChange('unread', agentId);
    }
  }
  // Counted after the marking, and not 0 if newer messages came after the given one.
  return { unread: unreadCount(db, agentId) };
}

export function unreadCount(db: DatabaseLike, agentId: string): number {
  return countUnread(db).get(agentId)?.count ?? 0;
}

/** The newest messages before the given one, the oldest of them first. */
export function getThreadPage(
  db: DatabaseLike,
  agentId: string,
  before: string | null,
  limit: number,
): { rows: MessageRow[]; hasMore: boolean } {
  const position = before === null ? undefined : selectPosition(db).get(before, agentId);
  // An unknown id gives an empty page. Going on without a position would return the newest
  // messages as if they were older ones.
  if (before !== null && !position) return { rows: [], hasMore: false };
  const createdAt = position?.created_at ?? null;
  const rowid = position?.rowid ?? null;
  // One row more than asked for shows whether there are others: for a limit of 50 it reads 51.
  const found = selectPage(db).all({ agentId, createdAt, rowid, limit: limit + 1 });
  // The rows come newest first, so the cut drops the extra oldest one, and the rest is then turned
  // round for reading.
  return { rows: found.slice(0, limit).toReversed(), hasMore: found.length > limit };
}

/**
 * Counts `creating` as well as `in_flight`.
 */
export function countInFlight(db: DatabaseLike, connectionId: string): number {
  return countInProgress(db).get(connectionId)?.count ?? 0;
}

/**
 * A probe that is being sent or has been sent does not count here.
 */
export function hasQueuedProbe(db: DatabaseLike, connectionId: string): boolean {
  return selectQueuedProbe(db).get(connectionId) !== undefined;
}

/** Without a time, also those whose next look is still to come. */
export function listAmbiguous(
  db: DatabaseLike,
  connectionId: string,
  now: Date | null,
  limit: number,
): MessageRow[] {
  return selectAmbiguous(db).all({ connectionId, now: now?.toISOString() ?? null, limit });
}

/**
 * An agent appears once, however many of its messages are due. Agents whose connections are all
 * revoked, rate limited or without a working key are left out.
 */
export function listAgentsWithDueOutbound(db: DatabaseLike, now: Date): string[] {
  return selectAgentsWithDue(db)
    .all({ now: now.toISOString() })
    .map(({ id }) => id);
}

/** The connections of the agent over which something is to be sent or asked. */
export function listConnectionsWithDue(db: DatabaseLike, agentId: string, now: Date): string[] {
  // Uses the same condition as `listAgentsWithDueOutbound`, so for the same moment and data an
  // agent listed there has at least one connection here.
  return selectConnectionsWithDue(db)
    .all({ agentId, now: now.toISOString() })
    .map(({ id }) => id);
}
