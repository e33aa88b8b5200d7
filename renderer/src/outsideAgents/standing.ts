/** How agents and messages stand, in the words of the page. */
import {
  type AgentConnectionView,
  deriveSendLabel,
  isConnectorCallable,
  type PersistentAgentView,
  type SendLabel,
  type ThreadMessage,
} from '../../../shared/types/persistentAgents';
import type { MarkKind } from '../components/basics/Mark';

export interface Standing {
  mark: MarkKind;
  label: string;
}

export function standingOf(agent: PersistentAgentView): Standing {
  const { connection, pendingSwitch, unreadCount, archivedAt } = agent;
  if (unreadCount > 0) return { mark: 'new', label: 'New messages' };
  if (archivedAt !== null) return { mark: 'idle', label: 'Put away' };
  if (pendingSwitch || connection?.state === 'pending') return { mark: 'wait', label: 'Being connected' };
  const obstacle = obstacleOf(connection);
  return obstacle === undefined ? { mark: 'idle', label: 'Idle' } : { mark: 'pause', label: obstacle };
}

/** Why nothing goes to the agent now; undefined when it does. */
export function obstacleOf(connection: AgentConnectionView | null): string | undefined {
  if (connection === null || connection.state === 'revoked') return 'Disconnected';
  if (connection.state === 'auth_failed') return connection.lastError ?? 'Its key was refused.';
  const { availability } = connection;
  return isConnectorCallable(availability) && availability.state === 'ok'
    ? undefined
    : (availability.message ?? 'It cannot be reached now.');
}

/** The connection over which an agent is still to be let in. */
export function awaitedConnection(agent: PersistentAgentView): AgentConnectionView | undefined {
  if (agent.archivedAt !== null) return undefined;
  const connection = agent.pendingSwitch?.connection ?? agent.connection;
  return connection?.state === 'pending' ? connection : undefined;
}

/** Nobody has ever heard of it, so there is nothing to show but how it is let in. */
export const isNewcomer = ({ connection, pendingSwitch }: PersistentAgentView): boolean =>
  !pendingSwitch && connection?.state === 'pending' && connection.verifiedAt === null;

export interface SentStanding extends SendLabel {
  /** Nobody else will do it. */
  canSendAgain: boolean;
}

/** What has become of a message of the person's. `now` in milliseconds since the epoch. */
export function sentStandingOf(
  message: ThreadMessage,
  agent: PersistentAgentView,
  now: number,
): SentStanding {
  const { connection, pendingSwitch } = agent;
  const own = [connection, pendingSwitch?.connection].find((one) => one?.id === message.connectionId);
  const state = own?.state ?? 'revoked'; // an earlier one
  if (state === 'revoked' && isOnItsWay(message)) {
    return { label: 'Perhaps not read', at: null, tone: 'warning', canSendAgain: true };
  }
  return { ...deriveSendLabel(message, state, now), canSendAgain: message.sendState === 'failed' };
}

/** It has left, and the agent has not shown that it knows it. */
export const isOnItsWay = ({ sendState, pickedUpAt, remoteAck }: ThreadMessage): boolean =>
  (sendState === 'on_bridge' || sendState === 'ambiguous') && pickedUpAt === null && remoteAck === null;
