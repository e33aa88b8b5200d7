/** What lists of agents, their activity and the connectors read. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { groupedBy } from '../../../../shared/utils/groupedBy';
import { statement } from '../../database/statement';
import type { ConnectionHandle } from './connector';
import { getCredentialRow, listCredentialRows } from './credentials';
import { getAgentRow } from './lookups';
import {
  type ActivityRow,
  type AgentRow,
  type ConnectionRow,
  type CredentialRow,
  toConnectionHandle,
  type UsageRow,
} from './rows';

/**
 * Holds the connections of one agent, sorted by the part they play. One row is picked as current
 * and one as swap; whatever is left counts as retired.
 */
export interface AgentConnections {
  current: ConnectionRow | null;
  /** Where the agent is moving to. */
  swap: ConnectionRow | null;
  /**
   * In the order they were made. A row lands here for being neither current nor swap, whatever its
   * own state says.
   */
  retired: ConnectionRow[];
  /**
   * Taken from the latest made connection that carries a `swap_error`, in whichever of the three
   * parts that row is.
   */
  lastSwitchError: string | null;
}

/**
 * `connections` has an entry for each agent in `agents`, even for one without any. `unread` and
 * `lastMessageAt` have one just for agents with messages, so a reader needs a fallback such as 0.
 * They may also name archived agents that `agents` leaves out.
 */
export interface AgentDirectory {
  agents: AgentRow[];
  connections: Map<string, AgentConnections>;
  unread: Map<string, number>;
  lastMessageAt: Map<string, string>;
  credentials: Map<string, CredentialRow>;
}

/**
 * The bound number switches the filter: 1 makes the condition true for each row, 0 leaves just the
 * agents that are not archived. The id settles the order of agents made at the same moment.
 */
const selectAgents = statement<[withArchived: number], AgentRow>(
  'SELECT * FROM persistent_agents WHERE ? OR archived_at IS NULL ORDER BY created_at, id',
);
const selectConnections = statement<[], ConnectionRow>(
  'SELECT * FROM persistent_agent_connections ORDER BY created_at, rowid',
);
/**
 * The expression within `sum` is 1 for an incoming message that is not read and 0 for others, so
 * the sum counts them: three incoming messages of which one was read give 2.
 */
const selectThreads = statement<[], { agentId: string; unread: number; lastMessageAt: string }>(`
  SELECT agent_id AS agentId, sum(direction = 'in' AND read_at IS NULL) AS unread,
    max(created_at) AS lastMessageAt
  FROM persistent_agent_messages GROUP BY agent_id`);
/**
 * A connection whose key failed still qualifies, since the state rules out just `revoked`. It has
 * to be fully made, belong to an agent that is not archived, and be the current one or the target
 * of a move.
 */
const selectLive = statement<[connectorId: string], ConnectionRow>(`
  SELECT c.* FROM persistent_agent_connections c JOIN persistent_agents a ON a.id = c.agent_id
  WHERE c.connector_id = ? AND c.connect_state IS NULL AND c.state <> 'revoked' AND a.archived_at IS NULL
    AND (c.is_current = 1 OR c.swap_state IS NOT NULL)
  ORDER BY c.created_at, c.rowid`);
const selectOfConnector = statement<[connectorId: string], ConnectionRow>(
  'SELECT * FROM persistent_agent_connections WHERE connector_id = ? ORDER BY created_at, rowid',
);
/**
 * There is no join with the agents here, so unfinished connections of archived agents are found
 * too.
 */
const selectUnfinished = statement<[], Pick<ConnectionRow, 'id' | 'connect_state' | 'swap_state'>>(`
  SELECT id, connect_state, swap_state FROM persistent_agent_connections
  WHERE connect_state IS NOT NULL OR swap_state IS NOT NULL ORDER BY created_at, rowid`);
/**
 * Times are compared as text, which works because they share the fixed UTC form of `toISOString`.
 * A pending row without a next time does not match, as a comparison with NULL is not true.
 */
const selectRevokeDue = statement<[now: string], ConnectionRow>(`
  SELECT * FROM persistent_agent_connections
  WHERE remote_revoke_state = 'pending' AND remote_revoke_next_at <= ?
  ORDER BY remote_revoke_next_at, rowid`);
// A mailbox that is still to be revoked is read until then.
const selectPumpTargets = statement<[], PumpTarget>(`
  SELECT c.id, c.agent_id, c.connector_id, c.kind, c.state, c.is_current, c.swap_state, c.remote_revoke_state,
    c.created_at, c.last_seen_at, c.remote_status_json, c.rate_limited_until, c.auth_retry_at
  FROM persistent_agent_connections c JOIN persistent_agents a ON a.id = c.agent_id
  WHERE c.connect_state IS NULL AND a.archived_at IS NULL AND (
    ((c.is_current = 1 OR c.swap_state = 'awaiting_verify') AND (
      c.state IN ('pending', 'verified', 'stale') OR (c.state = 'auth_failed' AND c.auth_retry_at IS NOT NULL)))
    OR (c.kind = 'bridge' AND c.remote_revoke_state = 'pending'))
  ORDER BY c.created_at, c.rowid`);
/**
 * A null scope lifts the scope condition. Since the newest come first, the limit cuts off the
 * oldest.
 */
const selectActivity = statement<[{ agentId: string; scope: string | null; limit: number }], ActivityRow>(`
  SELECT * FROM persistent_agent_events WHERE agent_id = @agentId AND (@scope IS NULL OR scope = @scope)
  ORDER BY occurred_at DESC, rowid DESC LIMIT @limit`);
const selectUsage = statement<[agentId: string], UsageRow>(
  'SELECT * FROM persistent_agent_usage WHERE agent_id = ? ORDER BY computed_at, connection_id, remote_scope',
);
const removeActivity = statement<[before: string]>(
  'DELETE FROM persistent_agent_events WHERE occurred_at < ?',
);

/**
 * Has to name the same columns as the select list of `selectPumpTargets`. The compiler does not
 * compare the two, so a column added here alone would be undefined when read.
 */
export type PumpTarget = Pick<
  ConnectionRow,
  | 'id'
  | 'agent_id'
  | 'connector_id'
  | 'kind'
  | 'state'
  | 'is_current'
  | 'swap_state'
  | 'remote_revoke_state'
  | 'created_at'
  | 'last_seen_at'
  | 'remote_status_json'
  | 'rate_limited_until'
  | 'auth_retry_at'
>;

/**
 * Reads connections, threads and keys once for all agents and joins them in memory, instead of
 * asking the database again for each agent.
 */
export function listAgentsWithConnections(db: DatabaseLike, includeArchived: boolean): AgentDirectory {
  const agents = selectAgents(db).all(includeArchived ? 1 : 0);
  const connections = groupedBy(selectConnections(db).all(), (row) => row.agent_id);
  const threads = selectThreads(db).all();
  return {
    agents,
    connections: new Map(agents.map(({ id }) => [id, sortConnections(connections.get(id) ?? [])])),
    unread: new Map(threads.map(({ agentId, unread }) => [agentId, unread])),
    lastMessageAt: new Map(threads.map(({ agentId, lastMessageAt }) => [agentId, lastMessageAt])),
    credentials: new Map(listCredentialRows(db).map((row) => [row.id, row])),
  };
}

/**
 * Expects the rows in the order they were made, because `findLast` takes the last one with an
 * error as the latest. With errors on the first and the third of four rows, the third one's is
 * shown.
 */
function sortConnections(rows: readonly ConnectionRow[]): AgentConnections {
  const current = rows.find((row) => row.is_current === 1) ?? null;
  const swap = rows.find((row) => row.swap_state !== null) ?? null;
  // Rows are told apart by object identity, so `current` and `swap` must come from this same
  // array.
  return {
    current,
    swap,
    retired: rows.filter((row) => row !== current && row !== swap),
    lastSwitchError: rows.findLast((row) => row.swap_error !== null)?.swap_error ?? null,
  };
}

/** The connections that a connector is to look after. */
export function listHandleRows(db: DatabaseLike, connectorId: string): ConnectionRow[] {
  return selectLive(db).all(connectorId);
}

/** Those that are being made, and those to which an agent is moving. */
export function listUnfinishedConnections(
  db: DatabaseLike,
): Pick<ConnectionRow, 'id' | 'connect_state' | 'swap_state'>[] {
  return selectUnfinished(db).all();
}

/** Also those that are over. */
export function listConnectionsForConnector(db: DatabaseLike, connectorId: string): ConnectionRow[] {
  return selectOfConnector(db).all(connectorId);
}

/**
 * Undefined when the agent's row is gone. The key's version is null both for a connection without
 * a key and for one whose key is no longer stored.
 */
export function toHandle(db: DatabaseLike, connection: ConnectionRow): ConnectionHandle | undefined {
  const agent = getAgentRow(db, connection.agent_id);
  const { credential_id: credentialId } = connection;
  const credential = credentialId === null ? null : getCredentialRow(db, credentialId);
  return agent && toConnectionHandle(connection, agent, credential?.version ?? null);
}

/**
 * The boundary is included: a revocation whose next time equals `now` is due.
 */
export function listRevokeDue(db: DatabaseLike, now: Date): ConnectionRow[] {
  return selectRevokeDue(db).all(now.toISOString());
}

export function listPumpTargets(db: DatabaseLike): PumpTarget[] {
  return selectPumpTargets(db).all();
}

export function listActivity(
  db: DatabaseLike,
  agentId: string,
  scope: string | null,
  limit: number,
): ActivityRow[] {
  return selectActivity(db).all({ agentId, scope, limit });
}

export function listUsage(db: DatabaseLike, agentId: string): UsageRow[] {
  return selectUsage(db).all(agentId);
}

/**
 * Covers all agents at once and answers how many entries went. An entry from exactly `time` stays.
 */
export function deleteActivityBefore(db: DatabaseLike, time: Date): number {
  return removeActivity(db).run(time.toISOString()).changes;
}
