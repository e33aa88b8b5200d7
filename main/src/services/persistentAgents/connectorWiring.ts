import type { LoggerLike } from '../../../../shared/types/seams';
import type { ConnectionHandle, ConnectorRegistration } from '../../orchestrator/persistentAgents';
import type { CloudAccountHandle } from '../cloud';

/** Reports a failure that somebody has dealt with. */
export type CaptureSeamError = (seam: string, error: unknown, tags: Record<string, string>) => void;

/** One connection, as those that wake several of them choose. */
export interface ConnectionAddress {
  connectionId: string;
  connectorId: string;
  agentId: string;
}

/** What a way of reaching agents gets of the rest of the program, once, before anything has started. */
export interface ConnectorWiringContext {
  /** Null in a build without it. */
  cloud: CloudAccountHandle | null;
  logger: LoggerLike;
  captureSeamError: CaptureSeamError;
  register(registration: ConnectorRegistration): void;
  /** Its connections that are or will be in use, the oldest first. */
  listHandles(connectorId: string): ConnectionHandle[];
  findConnectionIdByRemoteId(connectorId: string, remoteId: string): string | null;
  /** Something waits there to be pulled. */
  kick(connectionId: string): void;
  kickAll(filter?: (connection: ConnectionAddress) => boolean): void;
  /** Merges into the connector's own record of the connection. */
  reportRemotePatch(connectionId: string, patch: Record<string, unknown>): Promise<void>;
  /** The other side no longer knows the connection. `reason` is a short code. */
  reportConnectionGone(connectionId: string, reason: string): Promise<void>;
  /** Wakes what has waited for the connector, and lets the page ask again. */
  notifyAvailabilityChanged(): void;
  /** Hears when connections come into use or go out of it. The answer removes the listener. */
  onConnectionsChanged(listener: () => void): () => void;
}

/** Runs while the feature does. Both may be called again. */
export interface ConnectorWiring {
  start(): void;
  stop(): void;
}

export type WireConnectors = (context: ConnectorWiringContext) => ConnectorWiring;
