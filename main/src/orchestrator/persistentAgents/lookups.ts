/*
 * Finds single rows of agents and connections, by id or by the part a connection plays for its
 * agent. The `get` functions answer undefined when there is no row, and the `require` functions
 * build on them and throw a named error instead. None of them looks at the state: archived agents
 * and revoked connections are found too, so a caller who minds has to check.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { AgentNotFoundError, ConnectionNotFoundError } from './errors';
import type { AgentRow, ConnectionRow } from './rows';

const selectAgent = statement<[id: string], AgentRow>('SELECT * FROM persistent_agents WHERE id = ?');
const selectConnection = statement<[id: string], ConnectionRow>(
  'SELECT * FROM persistent_agent_connections WHERE id = ?',
);
/**
 * No order is given, so the answer is definite just as long as an agent has at most one current
 * connection.
 */
const selectCurrent = statement<[agentId: string], ConnectionRow>(
  'SELECT * FROM persistent_agent_connections WHERE agent_id = ? AND is_current = 1',
);
/**
 * Any `swap_state` counts, whichever step the move has reached.
 */
const selectSwapTarget = statement<[agentId: string], ConnectionRow>(
  'SELECT * FROM persistent_agent_connections WHERE agent_id = ? AND swap_state IS NOT NULL',
);

export function getAgentRow(db: DatabaseLike, id: string): AgentRow | undefined {
  return selectAgent(db).get(id);
}

export function getConnectionRow(db: DatabaseLike, id: string): ConnectionRow | undefined {
  return selectConnection(db).get(id);
}

export function getCurrentConnection(db: DatabaseLike, agentId: string): ConnectionRow | undefined {
  return selectCurrent(db).get(agentId);
}

export function getSwapTarget(db: DatabaseLike, agentId: string): ConnectionRow | undefined {
  return selectSwapTarget(db).get(agentId);
}

export function requireConnection(db: DatabaseLike, id: string): ConnectionRow {
  const row = getConnectionRow(db, id);
  if (row) return row;
  throw new ConnectionNotFoundError(id);
}

export function requireAgent(db: DatabaseLike, id: string): AgentRow {
  const row = getAgentRow(db, id);
  if (row) return row;
  throw new AgentNotFoundError(id);
}
