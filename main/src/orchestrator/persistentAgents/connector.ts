/** What a way of reaching outside agents has to offer. Nothing else here speaks to one. */
import type {
  AgentVendor,
  ConnectionInput,
  ConnectionState,
  ConnectorAvailability,
  ConnectorDefinition,
  ConnectorKind,
  MessageKind,
  PairingPayload,
  VerifiedFlag,
  VerifyFact,
} from '../../../../shared/types/persistentAgents';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { FetchLike } from '../../utils/httpRequest';

export interface CredentialReference {
  id: string;
  version: number;
}

/** One connection as its connector sees it, made from its rows for each call. Holds no secret. */
export interface ConnectionHandle {
  connectionId: string;
  agentId: string;
  agentHandle: string;
  agentDisplayName: string;
  vendor: AgentVendor;
  connectorId: string;
  connectorVersion: number;
  kind: ConnectorKind;
  transport: string | null;
  state: ConnectionState;
  generation: number;
  remoteId: string | null;
  /** The connector's own record. */
  remote: Record<string, unknown>;
  credential: CredentialReference | null;
  inboundCursor: string | null;
  relayEpoch: number | null;
}

/** Every wait of a connector ends when the signal fires. */
export interface CallOptions {
  signal: AbortSignal;
}

export interface ConnectRequest {
  connectionId: string;
  agent: { id: string; handle: string; displayName: string; vendor: AgentVendor };
  /** Without the key itself. */
  input: ConnectionInput;
  credential: CredentialReference | null;
}

export interface ConnectOutcome {
  remoteId: string;
  remote: Record<string, unknown>;
  transport: string;
  inboundCursor: string | null;
  relayEpoch: number | null;
  pairing: PairingPayload | null;
  facts: VerifyFact[];
}

export interface VerifyOutcome {
  facts?: VerifyFact[];
  remotePatch?: Record<string, unknown>;
  observed?: VerifiedFlag[];
  /** Asks for one message to the agent, to see whether it answers. */
  probe?: { body: string };
}

export interface RepairOutcome {
  pairing: PairingPayload;
  remotePatch?: Record<string, unknown>;
  relayEpoch?: number;
  inboundCursor?: string;
}

/** Texts and times come from outside and are made harmless when they are stored. */
export interface InboundMessage {
  /** By which one that comes again is recognised. */
  remoteEventId: string | null;
  author: 'agent' | 'local';
  kind: MessageKind;
  body: unknown;
  links: readonly unknown[];
  remoteCreatedAt: unknown;
  relaySeq?: number;
  relayEpoch?: number;
  delivery?: { prUrl: string; summary: string | null; briefId: string | null };
}

export interface InboundReceipt {
  /** The message of ours that it is about. */
  localMessageId?: string | null;
  remoteEventId: string | null;
  event: 'picked_up' | 'acked' | 'declined';
  at: unknown;
}

export interface InboundActivity {
  remoteEventId: string | null;
  scope: string | null;
  kind: string;
  summary: string | null;
  detail?: unknown;
  at: unknown;
}

/** One page of what an agent sent. */
export interface InboundBatch {
  messages: InboundMessage[];
  receipts: InboundReceipt[];
  activity: InboundActivity[];
  observed: VerifiedFlag[];
  remotePatch?: Record<string, unknown>;
  lastSeenAt?: unknown;
  /** "working" keeps the connection under close watch. */
  remoteStatus?: string;
  nextCursor: string | null;
  cursorEpoch?: number;
  hasMore: boolean;
  ackToken?: string;
}

export interface OutboundMessage {
  id: string;
  kind: 'text' | 'brief';
  body: string;
  links: string[];
  contentHash: string;
  isProbe: boolean;
  createdAt: string;
}

export interface SendReceipt {
  state: 'sent' | 'on_bridge';
  acceptedAt: string;
  remoteEventId?: string;
  remoteOutSeq?: number;
  duplicate?: boolean;
}

export interface ReconcileItem {
  messageId: string;
  contentHash: string;
  createdAt: string;
  body: string;
  links: string[];
  kind: 'text' | 'brief';
}

export type ReconcileResult =
  | { messageId: string; outcome: 'found'; receipt: SendReceipt }
  | { messageId: string; outcome: 'not_found' | 'unknown' };

export interface ConnectorBudget {
  key: string;
  ratePerMinute: number;
  capacity: number;
}

/** Failures are thrown as `ConnectorError`. */
export interface AgentConnector {
  readonly definition: ConnectorDefinition;
  /** At once and without the network. Without a handle, of the connector as a whole. */
  availability(handle?: ConnectionHandle): ConnectorAvailability;
  budget?(handle: ConnectionHandle): ConnectorBudget | undefined;
  connect(request: ConnectRequest, options: CallOptions): Promise<ConnectOutcome>;
  /** Takes back what `connect` made and could not be stored. Never rejects. */
  rollbackConnect?(request: ConnectRequest, outcome: ConnectOutcome, options: CallOptions): Promise<void>;
  verify(handle: ConnectionHandle, options: CallOptions): Promise<VerifyOutcome>;
  describeFacts?(handle: ConnectionHandle): VerifyFact[];
  /** The page after the cursor. Acknowledges nothing. */
  pull(handle: ConnectionHandle, cursor: string | null, options: CallOptions): Promise<InboundBatch>;
  /** Once the page is stored. */
  acknowledge?(handle: ConnectionHandle, ackToken: string, options: CallOptions): Promise<void>;
  /** The same message may come again and must arrive once. */
  send(handle: ConnectionHandle, message: OutboundMessage, options: CallOptions): Promise<SendReceipt>;
  /** What has become of messages of which nobody knows. The oldest comes first and was made at `since`. */
  reconcile(
    handle: ConnectionHandle,
    items: ReconcileItem[],
    since: string,
    options: CallOptions,
  ): Promise<ReconcileResult[]>;
  disconnect(handle: ConnectionHandle, options: CallOptions): Promise<void>;
  control?(handle: ConnectionHandle, verb: string, options: CallOptions): Promise<void>;
  /** Lets the agent in anew over the same connection. */
  repairPairing?(handle: ConnectionHandle, options: CallOptions): Promise<RepairOutcome>;
  /** Looks for connections that have gone on the other side. Never rejects. */
  refreshConnections?(handles: ConnectionHandle[], signal?: AbortSignal): Promise<void>;
}

export interface ConnectorDeps {
  fetch: FetchLike;
  now: () => Date;
  log: LoggerLike;
  /** The only way to a key. */
  secret: (credential: CredentialReference) => Promise<string>;
}

export interface ConnectorRegistration {
  definition: ConnectorDefinition;
  factory: (deps: ConnectorDeps) => AgentConnector;
}
