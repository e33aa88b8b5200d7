/** Agents and the connections over which they are reached. */
import {
  type AgentVendor,
  BRIDGE_STALE_AFTER_MS,
  type CapabilityDescriptor,
  type ConnectionState,
  type ConnectorKind,
  type CredentialState,
  isOneOf,
  PERSISTENT_AGENT_HANDLE_RE,
  VERIFIED_FLAGS,
  type VerifiedFlag,
} from '../../../../shared/types/persistentAgents';
import { statement } from '../../database/statement';
import type { ConnectOutcome, RepairOutcome, VerifyOutcome } from './connector';
import { countLiveReferences, markCredential } from './credentials';
import {
  AgentNotSendableError,
  ConnectionNotFoundError,
  HandleTakenError,
  InvalidAgentInputError,
  SwapInProgressError,
} from './errors';
import {
  getConnectionRow,
  getCurrentConnection,
  getSwapTarget,
  requireAgent,
  requireConnection,
} from './lookups';
import { queueProbe } from './messages';
import { type Capabilities, isFlagDeclared, parseCapabilities, parseRemote } from './rows';
import { type StoreWrite, shortenError } from './storeWrite';
import { failSwapTarget } from './swaps';

/**
 * addConnection takes the descriptor out and passes the other fields on under their own names, so
 * each of these names has to match a parameter of insertConnection.
 */
export interface NewConnection {
  kind: ConnectorKind;
  connectorId: string;
  connectorVersion: number;
  transport: string | null;
  credentialId: string | null;
  descriptor: CapabilityDescriptor;
}

export interface NewAgent {
  displayName: string;
  vendor: AgentVendor;
  /** Made from the name when it is left out. */
  handle?: string;
  githubLogin?: string;
}

/**
 * A field that is left out keeps its stored value, and null clears it. So a patch of just
 * `lastError: null` removes the error text and leaves the state, the error kind and both times
 * alone.
 */
export interface ConnectionPatch {
  state?: ConnectionState;
  errorKind?: string | null;
  lastError?: string | null;
  authRetryAt?: string | null;
  rateLimitedUntil?: string | null;
  /** What this also says about the key, if there is one. */
  credentialStateIfAuth?: CredentialState;
}

/**
 * The limit for handles made from a name, number at the end included. A handle that the caller
 * gives is not cut to it.
 */
const HANDLE_LENGTH = 32;

const selectHandle = statement<[handle: string], { id: string }>(
  'SELECT id FROM persistent_agents WHERE handle = ?',
);
const insertAgent = statement<[Record<string, string | null>]>(`
  INSERT INTO persistent_agents (id, handle, display_name, vendor, github_login, created_at, updated_at)
  VALUES (@id, @handle, @displayName, @vendor, @githubLogin, @now, @now)`);
const deleteAgent = statement<[id: string]>('DELETE FROM persistent_agents WHERE id = ?');
/**
 * Archiving twice keeps the first archived_at and moves only updated_at.
 */
const markArchived = statement<[{ id: string; now: string }]>(`
  UPDATE persistent_agents SET archived_at = coalesce(archived_at, @now), updated_at = @now WHERE id = @id`);

const insertConnection = statement<[Record<string, string | number | null>]>(`
  INSERT INTO persistent_agent_connections (id, agent_id, kind, connector_id, connector_version, transport, state,
    credential_id, capabilities_json, is_current, generation, connect_state, swap_state, swap_from_connection_id,
    swap_started_at, created_at, updated_at)
  VALUES (@id, @agentId, @kind, @connectorId, @connectorVersion, @transport, 'pending', @credentialId,
    @capabilities, @isCurrent, 1, 'creating_remote', iif(@replaces IS NULL, NULL, 'connecting'), @replaces,
    iif(@replaces IS NULL, NULL, @now), @now, @now)`);
const deleteConnection = statement<[id: string]>('DELETE FROM persistent_agent_connections WHERE id = ?');
/**
 * Goes by agent, not by connection, because the error of a failed move may sit on the connection
 * that was to be left or on an abandoned target.
 */
const clearSwapErrors = statement<[agentId: string]>(
  'UPDATE persistent_agent_connections SET swap_error = NULL WHERE agent_id = ?',
);
const setSwapError = statement<[error: string, now: string, id: string | null]>(
  'UPDATE persistent_agent_connections SET swap_error = ?, updated_at = ? WHERE id = ?',
);

// One that was given up meanwhile still has to be revoked on the other side, where it exists only now.
const finishCreate = statement<[Record<string, string | number | null>]>(`
  UPDATE persistent_agent_connections SET
    connect_state = NULL, remote_id = @remoteId, remote_json = @remote, transport = @transport,
    inbound_cursor = @inboundCursor, relay_epoch = @relayEpoch, verify_json = @facts, updated_at = @now,
    swap_state = iif(swap_state = 'connecting', 'awaiting_verify', swap_state),
    remote_revoke_next_at =
      iif(state = 'revoked' AND remote_revoke_state IS NULL, @now, remote_revoke_next_at),
    remote_revoke_state = iif(state = 'revoked', coalesce(remote_revoke_state, 'pending'), remote_revoke_state)
  WHERE id = @id AND connect_state = 'creating_remote'`);
/**
 * Decides how much abortConnectionCreate may delete. The messages are counted for the connection
 * and for the whole agent, since an agent may have messages on another connection.
 */
const countTraces = statement<
  [{ id: string; agentId: string }],
  { ofConnection: number; ofAgent: number; others: number }
>(`SELECT
    (SELECT count(*) FROM persistent_agent_messages WHERE connection_id = @id) AS ofConnection,
    (SELECT count(*) FROM persistent_agent_messages WHERE agent_id = @agentId) AS ofAgent,
    (SELECT count(*) FROM persistent_agent_connections WHERE agent_id = @agentId AND id <> @id) AS others`);
/**
 * Clearing connect_state also shuts out a late completion: finishCreate matches only
 * 'creating_remote', so completeConnectionCreate then throws for this row.
 */
const abandon = statement<[reason: string, now: string, id: string]>(`
  UPDATE persistent_agent_connections SET state = 'revoked', is_current = 0, swap_state = NULL, swap_error = ?,
    connect_state = NULL, updated_at = ?
  WHERE id = ?`);

/**
 * Leaves the state column alone. What was verified is recorded here, but this statement does not
 * move the connection to 'verified'.
 */
const saveVerified = statement<[Record<string, string | null>]>(`
  UPDATE persistent_agent_connections
  SET remote_json = @remote, verify_json = @facts, capabilities_json = @capabilities, updated_at = @now
  WHERE id = @id`);
/**
 * A repair puts the connection back to 'pending' and clears its errors, yet it cannot revive a
 * revoked one, which keeps its state.
 */
const saveRepaired = statement<[Record<string, string | number | null>]>(`
  UPDATE persistent_agent_connections
  SET state = iif(state = 'revoked', state, 'pending'), remote_json = @remote, relay_epoch = @relayEpoch,
    inbound_cursor = @inboundCursor, error_kind = NULL, last_error = NULL, updated_at = @now
  WHERE id = @id`);
const saveDescriptor = statement<[version: number, capabilities: string, now: string, id: string]>(`
  UPDATE persistent_agent_connections SET connector_version = ?, capabilities_json = ?, updated_at = ?
  WHERE id = ?`);
const saveRemote = statement<[remote: string | null, now: string, id: string]>(
  'UPDATE persistent_agent_connections SET remote_json = ?, updated_at = ? WHERE id = ?',
);
const saveState = statement<[Record<string, string | null>]>(`
  UPDATE persistent_agent_connections SET state = @state, error_kind = @errorKind, last_error = @lastError,
    auth_retry_at = @authRetryAt, rate_limited_until = @rateLimitedUntil, updated_at = @now
  WHERE id = @id`);
/**
 * Silence is measured from the last sign of life, else from verification, else from creation. The
 * times are compared as text, which works while the columns hold the same ISO form that markStale
 * passes in. A swept row is no longer 'verified', so the next sweep does not report it again.
 */
const sweepStale = statement<[now: string, silentSince: string], { id: string; agent_id: string }>(`
  UPDATE persistent_agent_connections SET state = 'stale', updated_at = ?
  WHERE kind = 'bridge' AND state = 'verified' AND coalesce(last_seen_at, verified_at, created_at) < ?
  RETURNING id, agent_id`);

/**
 * Starts a revoke once. With any revoke state already set nothing changes, so a second call can
 * neither reopen a finished revoke nor move the time of a planned retry.
 */
const beginRevoke = statement<[nextAt: string, now: string, id: string]>(`
  UPDATE persistent_agent_connections
  SET remote_revoke_state = 'pending', remote_revoke_next_at = ?, updated_at = ?
  WHERE id = ? AND remote_revoke_state IS NULL`);
const finishRevoke = statement<[now: string, id: string]>(`
  UPDATE persistent_agent_connections
  SET remote_revoke_state = 'done', remote_revoke_error = NULL, remote_revoke_next_at = NULL, updated_at = ?
  WHERE id = ?`);
/**
 * IS NOT also matches rows whose revoke state is still NULL, which a plain <> would pass over. A
 * failure that is reported after success changes nothing, because 'done' is excluded.
 */
const postponeRevoke = statement<[Record<string, string | number | null>]>(`
  UPDATE persistent_agent_connections
  SET remote_revoke_state = iif(@nextAt IS NULL, 'gave_up', 'pending'), remote_revoke_next_at = @nextAt,
    remote_revoke_attempts = remote_revoke_attempts + @counted, remote_revoke_error = @error, updated_at = @now
  WHERE id = @id AND remote_revoke_state IS NOT 'done'`);
/**
 * Touches neither is_current nor connect_state. The second matters when the remote side is still
 * being created: finishCreate can then still match the row, and it plans the revoke itself.
 */
const disconnect = statement<[now: string, id: string]>(
  "UPDATE persistent_agent_connections SET state = 'revoked', updated_at = ? WHERE id = ?",
);

/**
 * Nothing given is fine, since createAgent then makes a handle. createAgent compares a given
 * handle only with those in use, while its form is checked here.
 */
export function assertHandle(handle: string | undefined): void {
  if (handle === undefined || PERSISTENT_AGENT_HANDLE_RE.test(handle)) return;
  const message = 'Use lowercase letters, digits and dashes for the handle.';
  throw new InvalidAgentInputError(message, { field: 'handle' });
}

/**
 * A handle that was asked for and is taken ends in an error, whereas one made from the name is
 * numbered until it is free. Writes the agent first, then its connection, which carries the
 * agent's id.
 */
export function createAgent(
  write: StoreWrite,
  agentId: string,
  agent: NewAgent,
  connection: NewConnection,
): { agentId: string; connectionId: string; handle: string } {
  const { db, now } = write;
  const { displayName, vendor, githubLogin = null } = agent;
  // Looks at all agents, archived ones too, so archiving an agent does not free its handle.
  const isTaken = (handle: string) => selectHandle(db).get(handle) !== undefined;
  if (agent.handle !== undefined && isTaken(agent.handle)) throw new HandleTakenError(agent.handle);
  const handle = agent.handle ?? freeHandle(displayName, isTaken);
  insertAgent(db).run({ id: agentId, handle, displayName: displayName.trim(), vendor, githubLogin, now });
  // Null for what it replaces makes this the current connection at once, with no swap.
  const connectionId = addConnection(write, agentId, connection, null);
  write.tellChange('agents', agentId);
  return { agentId, connectionId, handle };
}

/** "Kim's Duet" becomes "kim-s-duet", and "kim-s-duet-2" for the next one. */
function freeHandle(displayName: string, isTaken: (handle: string) => boolean): string {
  // A cut may fall right behind a dash. Dropping it keeps handles from ending in one and avoids a
  // double dash before the number.
  const cut = (text: string, length: number) => text.slice(0, length).replace(/-+$/, '');
  // NFKD parts a letter from its accent and the accents are then dropped, so "Café Zoë" gives
  // "cafe" and "zoe". A letter that cannot be taken apart this way separates words instead:
  // "Straße" gives "stra" and "e".
  const words = displayName
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[a-z\d]+/g);
  // A name without any Latin letter or digit has no match and falls back to "agent". The base is
  // never empty, as it starts with a letter or digit and only dashes at its end are cut.
  const base = cut((words ?? ['agent']).join('-'), HANDLE_LENGTH);
  let handle = base;
  // The first one has no number, so counting starts at 2. The base gives way to the number: 32
  // characters become 30 plus "-2", and from "-10" on 29 plus three, so the result never exceeds
  // the limit.
  for (let count = 2; isTaken(handle); count += 1) {
    handle = `${cut(base, HANDLE_LENGTH - `-${count}`.length)}-${count}`;
  }
  return handle;
}

/** Where the agent shall move to. It stays with its present connection until the new one works. */
export function createPendingConnection(
  write: StoreWrite,
  agentId: string,
  connection: NewConnection,
): { connectionId: string } {
  const { db } = write;
  // All three refusals come before the first write, so a refused move leaves the errors of an
  // earlier one in place.
  if (requireAgent(db, agentId).archived_at !== null) throw new AgentNotSendableError('archived');
  if (getSwapTarget(db, agentId)) throw new SwapInProgressError(agentId);
  // Only a missing connection is refused. The state of the one found plays no part here.
  const current = getCurrentConnection(db, agentId);
  if (!current) throw new AgentNotSendableError('no_connection');
  clearSwapErrors(db).run(agentId);
  // Naming the current connection makes the new row a swap target, with is_current 0 and
  // swap_state 'connecting'.
  const connectionId = addConnection(write, agentId, connection, current.id);
  write.tellChange('connection', agentId);
  return { connectionId };
}

/**
 * One argument decides the role of the row: null makes it current, an id makes it the target of a
 * move away from that connection. Sends no change notice, which is left to the callers.
 */
function addConnection(
  { db, now, newId }: StoreWrite,
  agentId: string,
  connection: NewConnection,
  replaces: string | null,
): string {
  // The descriptor is an object and cannot be bound as a column value. It goes into the
  // capabilities JSON instead.
  const { descriptor, ...columns } = connection;
  const id = newId();
  const capabilities: Capabilities = {
    descriptor,
    descriptorVersion: connection.connectorVersion,
    observed: {},
  };
  insertConnection(db).run({
    ...columns,
    id,
    agentId,
    capabilities: JSON.stringify(capabilities),
    isCurrent: replaces === null ? 1 : 0,
    replaces,
    now,
  });
  return id;
}

/**
 * Fills in the remote half of a row that addConnection made. Works once per row, as the update
 * needs 'creating_remote' and clears it. A swap target moves from 'connecting' to
 * 'awaiting_verify'. A row revoked in the meantime stays revoked and gets a pending revoke that is
 * due now.
 */
export function completeConnectionCreate(write: StoreWrite, id: string, outcome: ConnectOutcome): void {
  const { agent_id: agentId } = requireConnection(write.db, id);
  // The remote id and the transport are stored in columns and again in the JSON, where they are
  // spread last and so win over equal names in the connector's own record.
  const { remoteId, transport, inboundCursor, relayEpoch, facts } = outcome;
  const { changes } = finishCreate(write.db).run({
    id,
    remoteId,
    transport,
    inboundCursor,
    relayEpoch,
    remote: JSON.stringify({ ...outcome.remote, remoteId, transport }),
    facts: JSON.stringify(facts ?? []),
    now: write.now,
  });
  if (changes === 0) throw new ConnectionNotFoundError(id); // completed or given up before
  write.tellChange('connection', agentId);
}

/** Leaves no trace of a connection that never came to be, unless somebody has written over it. */
export function abortConnectionCreate(
  write: StoreWrite,
  id: string,
  reason: string,
): { agentDeleted: boolean } {
  const { db, now } = write;
  const row = getConnectionRow(db, id);
  // An abort for a row that is already gone is no error, so it can be repeated.
  if (!row) return { agentDeleted: false };
  const traces = countTraces(db).get({ id, agentId: row.agent_id });
  const error = shortenError(reason);
  // The agent goes too only if this was its current and sole connection and it has no messages, as
  // with a new agent whose first connect failed. A swap target is not current, so a failed move
  // never deletes the agent.
  const agentDeleted = row.is_current === 1 && traces?.others === 0 && traces.ofAgent === 0;
  if (agentDeleted) {
    deleteAgent(db).run(row.agent_id);
  } else if (traces?.ofConnection === 0) {
    // No message points at this connection, so the row itself can go. The reason for a failed move
    // would go with it and is therefore written to the connection that was to be left.
    deleteConnection(db).run(id);
    if (row.swap_state !== null) setSwapError(db).run(error, now, row.swap_from_connection_id);
  } else {
    // Messages still refer to the row, so it stays as a revoked one and carries the reason itself.
    abandon(db).run(error, now, id);
  }
  write.tellChange(agentDeleted ? 'agents' : 'connection', row.agent_id);
  return { agentDeleted };
}

/**
 * The three parts are stored differently: facts replace the old list, even with an empty one when
 * the outcome has none, the remote record is merged, and observed flags add up.
 */
export function applyVerifyOutcome(
  write: StoreWrite,
  id: string,
  { observed = [], facts = [], remotePatch, probe }: VerifyOutcome,
): { probeQueued: boolean } {
  const row = requireConnection(write.db, id);
  const capabilities = parseCapabilities(row.capabilities_json);
  // Changes the parsed object in place, so it has to run before that object is turned into JSON
  // below.
  noteObserved(capabilities, observed, write.now);
  saveVerified(write.db).run({
    id,
    remote: mergeRemote(row.remote_json, remotePatch),
    facts: JSON.stringify(facts),
    capabilities: JSON.stringify(capabilities),
    now: write.now,
  });
  // An empty body queues nothing. Otherwise the answer is that of queueProbe, which may be false
  // as well.
  const probeQueued = Boolean(probe?.body) && queueProbe(write, row, probe!.body);
  write.tellChange('connection', row.agent_id);
  return { probeQueued };
}

/** Keeps the first time of each. Answers whether there was a new one. */
export function noteObserved(
  { observed }: Capabilities,
  flags: readonly VerifiedFlag[],
  now: string,
): boolean {
  // Flags outside the known list are dropped, and so are those that already have a time.
  const fresh = flags.filter((flag) => isOneOf(VERIFIED_FLAGS, flag) && !observed[flag]);
  // Writes into the caller's object only. Storing it is up to the caller, and the return value
  // tells whether that is worthwhile.
  for (const flag of fresh) observed[flag] = now;
  return fresh.length > 0;
}

/** The agent has to come in anew. What is being pulled under the old epoch no longer counts. */
export function applyRepair(write: StoreWrite, id: string, outcome: RepairOutcome): void {
  const row = requireConnection(write.db, id);
  const { remotePatch, relayEpoch, inboundCursor } = outcome;
  // An epoch that is not an integer or a cursor that is not a string counts as not given, and the
  // stored value is written back.
  saveRepaired(write.db).run({
    id,
    remote: mergeRemote(row.remote_json, remotePatch),
    relayEpoch: Number.isInteger(relayEpoch) ? relayEpoch! : row.relay_epoch,
    inboundCursor: typeof inboundCursor === 'string' ? inboundCursor : row.inbound_cursor,
    now: write.now,
  });
  write.tellChange('connection', row.agent_id);
}

export function refreshDescriptor(
  write: StoreWrite,
  id: string,
  descriptor: CapabilityDescriptor,
  version: number,
): void {
  const row = getConnectionRow(write.db, id);
  // Only a higher version gets through. With 3 stored, 3 and 2 both end here without a write or a
  // notice.
  if (!row || version <= row.connector_version) return;
  const { observed } = parseCapabilities(row.capabilities_json, descriptor);
  // A flag that the new descriptor no longer declares loses its time. Should a later version
  // declare it again, it has to be observed anew.
  const stillDeclared = Object.entries(observed).filter(([flag]) =>
    isFlagDeclared(descriptor, flag as VerifiedFlag),
  );
  const capabilities: Capabilities = {
    descriptor,
    descriptorVersion: version,
    observed: Object.fromEntries(stillDeclared),
  };
  saveDescriptor(write.db).run(version, JSON.stringify(capabilities), write.now, id);
  write.tellChange('connection', row.agent_id);
}

export function patchRemote(write: StoreWrite, id: string, patch: Record<string, unknown>): void {
  const row = requireConnection(write.db, id);
  const merged = mergeRemote(row.remote_json, patch);
  // Compares the JSON texts. Spreading keeps the order of the stored keys, so a patch that repeats
  // stored values gives the same text and causes neither a write nor a notice.
  if (merged === row.remote_json) return;
  saveRemote(write.db).run(merged, write.now, id);
  write.tellChange('connection', row.agent_id);
}

/** Key by key. What the patch names without a value is stored as null. */
export function mergeRemote(
  stored: string | null,
  patch: Record<string, unknown> | undefined,
): string | null {
  // JSON.stringify would leave out a key with undefined, and the old value would seem untouched by
  // the patch. Null survives, while false and 0 stay as they are.
  const changes = Object.entries(patch ?? {}).map(([key, value]) => [key, value ?? null]);
  if (changes.length === 0) return stored;
  // Merges the top level only. A nested object in the patch replaces the stored one as a whole.
  return JSON.stringify({ ...parseRemote(stored), ...Object.fromEntries(changes) });
}

/**
 * Revoked is final: later patches may still change the errors and times of such a row, but not its
 * state.
 */
export function setConnectionState(write: StoreWrite, id: string, patch: ConnectionPatch): void {
  const row = requireConnection(write.db, id);
  const { lastError } = patch;
  const isGone = patch.state === 'revoked';
  // Otherwise the agent would move to a connection that leads nowhere. Past this point it has left the old one.
  if (isGone && isOneOf(['connecting', 'awaiting_verify', 'fencing', 'reconciling'], row.swap_state)) {
    failSwapTarget(write, row, lastError ?? 'The remote connection is gone.', false);
  }
  // Built from the row as it was read at the start. The `lastError &&` lets null through to clear
  // the text and shortens any other.
  saveState(write.db).run({
    id,
    state: row.state === 'revoked' ? row.state : (patch.state ?? row.state),
    errorKind: patch.errorKind === undefined ? row.error_kind : patch.errorKind,
    lastError: lastError === undefined ? row.last_error : lastError && shortenError(lastError),
    authRetryAt: patch.authRetryAt === undefined ? row.auth_retry_at : patch.authRetryAt,
    rateLimitedUntil: patch.rateLimitedUntil === undefined ? row.rate_limited_until : patch.rateLimitedUntil,
    now: write.now,
  });
  // Changes the shared key as well, so one refused connection can mark the key for each connection
  // that uses it.
  if (patch.credentialStateIfAuth && row.credential_id !== null) {
    markCredential(write, row.credential_id, patch.credentialStateIfAuth);
  }
  write.tellChange('connection', row.agent_id);
}

/** Connections of the Bridge of which nobody has heard for too long. */
export function markStale(write: StoreWrite, now: Date): string[] {
  // A connection heard from exactly at this time is not yet stale, as the sweep asks for strictly
  // earlier.
  const silentSince = new Date(now.getTime() - BRIDGE_STALE_AFTER_MS).toISOString();
  const stale = sweepStale(write.db).all(write.now, silentSince);
  for (const { agent_id: agentId } of stale) write.tellChange('connection', agentId);
  return stale.map(({ id }) => id);
}

/**
 * A failure counts as an attempt unless countAttempt is false, which allows the next try to be put
 * off without using one up.
 */
export type RevokeAttempt =
  | { ok: true }
  | { ok: false; error: string /** Null gives up. */; nextAt: string | null; countAttempt?: boolean };

export function beginRemoteRevoke(write: StoreWrite, id: string, nextAt: string): void {
  const row = getConnectionRow(write.db, id);
  // The notice depends on a real change, so repeated calls for a revoke under way stay silent.
  if (row && beginRevoke(write.db).run(nextAt, write.now, id).changes > 0) {
    write.tellChange('connection', row.agent_id);
  }
}

export function recordRemoteRevoke(write: StoreWrite, id: string, attempt: RevokeAttempt): void {
  const row = getConnectionRow(write.db, id);
  if (!row) return;
  const { db, now } = write;
  // Success is taken from any revoke state, including 'gave_up'. The number of failed attempts is
  // kept.
  if (attempt.ok) {
    finishRevoke(db).run(now, id);
  } else {
    const { nextAt, countAttempt = true } = attempt;
    const error = shortenError(attempt.error);
    // With a next time the revoke is pending again, even after 'gave_up'. Without one it ends
    // there, and the error text stays as the reason.
    postponeRevoke(db).run({ id, nextAt, counted: countAttempt ? 1 : 0, error, now });
  }
  write.tellChange('connection', row.agent_id);
}

/** The connection stays the agent's own, so that messages wait on it for the next one. */
export function disconnectAgent(
  write: StoreWrite,
  agentId: string,
): { connectionId: string | null; credentialId: string | null; lastReference: boolean } {
  const { db, now } = write;
  requireAgent(db, agentId);
  const target = getSwapTarget(db, agentId);
  // An unfinished move is ended first, so the target cannot take over from the connection that is
  // disconnected next.
  if (target) failSwapTarget(write, target, 'Disconnected', true);
  const current = getCurrentConnection(db, agentId);
  if (current) {
    disconnect(db).run(now, current.id);
    // Due at once, but only if the other side has something to revoke. If creation is still under
    // way there is no remote id yet, and finishCreate plans the revoke when it arrives.
    if (current.remote_id !== null) beginRevoke(db).run(now, now, current.id);
  }
  write.tellChange('connection', agentId);
  const credentialId = current?.credential_id ?? null;
  // Has to be counted after the update above, since a revoked connection outside a swap no longer
  // counts. If another agent shares the key the count is 1 and this is false. The key itself is
  // not removed here.
  const lastReference = credentialId !== null && countLiveReferences(db, credentialId) === 0;
  return { connectionId: current?.id ?? null, credentialId, lastReference };
}

export function archiveAgent(write: StoreWrite, agentId: string): void {
  const { db, now } = write;
  requireAgent(db, agentId);
  const current = getCurrentConnection(db, agentId);
  // An agent without any current connection may be archived too. The check comes before all
  // writes, so a refusal changes nothing.
  if (current && current.state !== 'revoked') {
    throw new InvalidAgentInputError('Disconnect this agent before archiving it.');
  }
  // The current connection may be revoked while a move to a new one is still running, and that
  // move must not outlive the archiving.
  const target = getSwapTarget(db, agentId);
  if (target) failSwapTarget(write, target, 'Archived', true);
  markArchived(db).run({ id: agentId, now });
  write.tellChange('agents', agentId);
}
