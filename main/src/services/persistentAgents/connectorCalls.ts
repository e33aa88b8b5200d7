/** What everything shares that speaks to agents through their connectors. */
import type { LoggerLike } from '../../../../shared/types/seams';
import {
  type AgentConnector,
  type CallOptions,
  type ConnectionHandle,
  type ConnectorError,
  isCallable,
  type PersistentAgentStore,
} from '../../orchestrator/persistentAgents';
import { makeDeadline } from '../../utils/deadline';
import type { CaptureSeamError } from './connectorWiring';
import { orWarn } from './failures';
import type { ConnectorRegistry } from './registry';
import type { TokenBuckets } from './tokenBuckets';

/** What follows for a connection from what its traffic shows. */
export interface ConnectionHooks {
  /** Its key was refused. */
  onAuthFailure(connectionId: string, error: ConnectorError): Promise<void>;
  /** The other side no longer knows it. `reason` is a short code or the failure that told. */
  onConnectionGone(connectionId: string, reason: string | ConnectorError): Promise<void>;
  /** The agent has answered over it for the first time. */
  onConnectionVerified(connectionId: string): Promise<void>;
  /** There is a first trace of the agent, though no answer yet. */
  onAgentSeen(connectionId: string): Promise<void>;
}

export interface TrafficDeps {
  store: PersistentAgentStore;
  registry: Pick<ConnectorRegistry, 'get'>;
  budget: TokenBuckets;
  connections: ConnectionHooks;
  logger: LoggerLike;
  captureSeamError: CaptureSeamError;
  now: () => Date;
  /** Asked again before every piece of work. */
  isRunning: () => boolean;
}

/** A connection and what speaks for it. */
export interface Route {
  handle: ConnectionHandle;
  connector: AgentConnector;
}

/** Undefined while the connection cannot be used. */
export function openRoute(
  { store, registry }: Pick<TrafficDeps, 'store' | 'registry'>,
  connectionId: string,
): Route | undefined {
  const handle = store.getHandle(connectionId);
  const connector = handle && registry.get(handle.connectorId);
  return connector && isCallable(connector, handle) ? { handle, connector } : undefined;
}

/** The signal fires when the time is over, and the connector ends its waits then. */
export async function callWithin<Answer>(
  timeoutMs: number,
  call: (options: CallOptions) => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  const deadline = makeDeadline(timeoutMs, signal);
  try {
    return await call({ signal: deadline.controller.signal });
  } finally {
    deadline.cleanup();
  }
}

const DEFAULT_RATE_LIMIT_MS = 60_000;

export function rateLimitEnd({ retryAfterMs }: ConnectorError, now: Date): Date {
  return new Date(now.getTime() + (retryAfterMs ?? DEFAULT_RATE_LIMIT_MS));
}

/** Keeps what a failed pull or send has shown about the connection. Never rejects. */
export function noteFailure(
  { connections, store, logger, now }: Pick<TrafficDeps, 'connections' | 'store' | 'logger' | 'now'>,
  connectionId: string,
  error: ConnectorError,
): Promise<void> {
  return orWarn(logger, 'connection state not stored', () => {
    switch (error.kind) {
      case 'auth':
        return connections.onAuthFailure(connectionId, error);
      case 'not_found':
      case 'revoked':
        return connections.onConnectionGone(connectionId, error);
      case 'rate_limited': {
        const rateLimitedUntil = rateLimitEnd(error, now()).toISOString();
        return store.setConnectionState(connectionId, { rateLimitedUntil });
      }
      default:
        return undefined;
    }
  });
}
