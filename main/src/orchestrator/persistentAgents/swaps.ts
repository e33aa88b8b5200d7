/** The move of an agent to another connection. Each step names the state it expects, so that one of two wins. */
import { isOneOf, type SwapState } from '../../../../shared/types/persistentAgents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { addLocalNote, failQueuedProbes, moveQueuedMessages } from './messages';
import type { ConnectionRow } from './rows';
import { type StoreWrite, shortenError } from './storeWrite';

/**
 * A swap that has ended has a null state and is not found, so repeating a step on it gives false.
 */
const selectTarget = statement<[id: string], ConnectionRow>(
  'SELECT * FROM persistent_agent_connections WHERE id = ? AND swap_state IS NOT NULL',
);
/**
 * The expected state is part of the condition: if another caller has moved the swap on, no row
 * changes and the count is 0.
 */
const step = statement<[to: string, now: string, id: string, from: string]>(
  'UPDATE persistent_agent_connections SET swap_state = ?, updated_at = ? WHERE id = ? AND swap_state = ?',
);
const raiseGeneration = statement<[now: string, id: string | null]>(
  'UPDATE persistent_agent_connections SET generation = generation + 1, updated_at = ? WHERE id = ?',
);
const fail = statement<[Record<string, string | number | null>]>(`
  UPDATE persistent_agent_connections SET swap_state = NULL, swap_error = @reason, is_current = 0,
    state = iif(@revoke, 'revoked', state),
    remote_revoke_next_at = iif(@revoke AND remote_id IS NOT NULL AND remote_revoke_state IS NULL,
      @now, remote_revoke_next_at),
    remote_revoke_state = iif(@revoke AND remote_id IS NOT NULL,
      coalesce(remote_revoke_state, 'pending'), remote_revoke_state),
    updated_at = @now
  WHERE id = @id AND swap_state = @swapState`);
const retire = statement<[{ id: string | null; now: string }]>(`
  UPDATE persistent_agent_connections SET is_current = 0, state = 'revoked', replaced_at = @now, updated_at = @now
  WHERE id = @id`);
const activate = statement<[now: string, id: string]>(`
  UPDATE persistent_agent_connections SET is_current = 1, swap_state = NULL, updated_at = ? WHERE id = ?`);

export function markSwapState(write: StoreWrite, id: string, from: SwapState, to: SwapState): boolean {
  const target = getTarget(write.db, id);
  if (!target || step(write.db).run(to, write.now, id, from).changes === 0) return false;
  write.tellChange('connection', target.agent_id);
  return true;
}

/** From now on, what is still being sent over the old connection is known to be late. */
export function fenceSwap(write: StoreWrite, id: string): boolean {
  const target = getTarget(write.db, id);
  // The old connection gets a new generation only if this call won the step, so a repeated call
  // does not raise it twice.
  if (!target || !markSwapState(write, id, 'fencing', 'reconciling')) return false;
  // With no old connection the id is null, which equals no row in SQL, so nothing is raised.
  raiseGeneration(write.db).run(write.now, target.swap_from_connection_id);
  return true;
}

export function failSwap(
  write: StoreWrite,
  id: string,
  reason: string,
  { revokeNew, fromStates }: { revokeNew: boolean; fromStates: readonly SwapState[] },
): boolean {
  const target = getTarget(write.db, id);
  if (!target || !isOneOf(fromStates, target.swap_state)) return false;
  failSwapTarget(write, target, reason, revokeNew);
  write.tellChange('connection', target.agent_id);
  return true;
}

/** The agent stays where it is. */
export function failSwapTarget(
  write: StoreWrite,
  { id, agent_id: agentId, swap_state: swapState }: ConnectionRow,
  reason: string,
  revokeNew: boolean,
): void {
  // The statement takes numbers, text and null as parameters, so the flag is passed as 1 or 0.
  const revoke = revokeNew ? 1 : 0;
  // Matches only while the row still has the swap state it was read with. This function tells no
  // listeners; `failSwap` does so itself, and another caller has to as well.
  fail(write.db).run({ id, swapState, reason: shortenError(reason), revoke, now: write.now });
  failQueuedProbes(write, agentId, id, 'Switch cancelled');
}

/** The agent moves, with its thread and what waits to be sent. What is on its way stays with the old connection. */
export function activateSwap(
  write: StoreWrite,
  id: string,
  { from, to }: { from: string; to: string },
): boolean {
  const { db, now } = write;
  const target = getTarget(db, id);
  // `activate` does not test the state again, so this check in the same transaction is what guards
  // it.
  if (target?.swap_state !== 'activating') return false;
  const { agent_id: agentId, swap_from_connection_id: replacedId } = target;
  retire(db).run({ id: replacedId, now }); // first: an agent has one current connection at most
  activate(db).run(now, id);
  if (replacedId !== null) {
    // Comes before the move, because both calls find their messages by the old connection.
    failQueuedProbes(write, agentId, replacedId, 'Connection replaced');
    moveQueuedMessages(write, replacedId, id);
  }
  const note =
    from === to ? `Connected anew through ${to}.` : `Now connected through ${to}, no longer through ${from}.`;
  // Written under the new connection, which is the current one by now.
  addLocalNote(write, agentId, id, note);
  write.tellChange('connection', agentId);
  write.tellThread(agentId, 'messages');
  return true;
}

function getTarget(db: DatabaseLike, id: string): ConnectionRow | undefined {
  return selectTarget(db).get(id);
}
