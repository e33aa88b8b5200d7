/**
 * Outside agents that the user connects once and then talks to in one lasting thread: words, limits and rules that
 * the page and the main process share.
 */
import { parseTimestamp } from '../utils/timestamps';

/** Those that are reached over the Bridge. */
export const BRIDGE_AGENT_VENDORS = ['anthropic-duet', 'openai-dots', 'meta-muse', 'other'] as const;
/** Those whose interface wants a key of the user's. */
export const CREDENTIAL_VENDORS = ['anthropic', 'openai'] as const;
export type CredentialVendor = (typeof CREDENTIAL_VENDORS)[number];
export const AGENT_VENDORS = [...BRIDGE_AGENT_VENDORS, ...CREDENTIAL_VENDORS] as const;
export type AgentVendor = (typeof AGENT_VENDORS)[number];

export const CONNECTOR_KINDS = ['bridge', 'native'] as const;
export type ConnectorKind = (typeof CONNECTOR_KINDS)[number];

export const BRIDGE_TRANSPORTS = ['relay-mcp', 'relay-http'] as const;
export type BridgeTransport = (typeof BRIDGE_TRANSPORTS)[number];
/** What people are offered first. */
export const BRIDGE_DEFAULT_TRANSPORT: Record<(typeof BRIDGE_AGENT_VENDORS)[number], BridgeTransport> = {
  'anthropic-duet': 'relay-mcp',
  'openai-dots': 'relay-mcp',
  'meta-muse': 'relay-http',
  other: 'relay-mcp',
};

/** "revoked" is final. */
export const CONNECTION_STATES = ['pending', 'verified', 'stale', 'auth_failed', 'revoked'] as const;
export type ConnectionState = (typeof CONNECTION_STATES)[number];

/** How far the move of an agent to another connection has come. */
export const SWAP_STATES = [
  'connecting',
  'awaiting_verify',
  'fencing',
  'reconciling',
  'revoking_remote',
  'activating',
] as const;
export type SwapState = (typeof SWAP_STATES)[number];

/** "local" is a note of the application's own. */
export const MESSAGE_DIRECTIONS = ['in', 'out', 'local'] as const;
export type MessageDirection = (typeof MESSAGE_DIRECTIONS)[number];
export const MESSAGE_AUTHORS = ['user', 'agent', 'local'] as const;
export type MessageAuthor = (typeof MESSAGE_AUTHORS)[number];
export const MESSAGE_KINDS = ['text', 'brief', 'delivery_report', 'system'] as const;
export type MessageKind = (typeof MESSAGE_KINDS)[number];

/** "ambiguous": it may have arrived or not. "on_bridge": it waits there for the agent. */
export const SEND_STATES = [
  'queued',
  'creating',
  'in_flight',
  'ambiguous',
  'sent',
  'on_bridge',
  'failed',
  'withdrawn',
] as const;
export type SendState = (typeof SEND_STATES)[number];

/** What an agent can be told beside messages, where its connector says so. */
export const CONTROL_VERBS = ['interrupt'] as const;

export const CREDENTIAL_STATES = ['ok', 'auth_failed'] as const;
export type CredentialState = (typeof CREDENTIAL_STATES)[number];

/** From the least to the most complete. */
export const USAGE_COVERAGES = ['none', 'partial', 'full'] as const;
export type UsageCoverage = (typeof USAGE_COVERAGES)[number];

/** What a connection has been seen to do. */
export const VERIFIED_FLAGS = [
  'round-trip',
  'delivery',
  'activity',
  'usage',
  'control',
  'attachments',
] as const;
export type VerifiedFlag = (typeof VERIFIED_FLAGS)[number];

export const PERSISTENT_AGENT_MAX_MESSAGE_BYTES = 65_536;
export const PERSISTENT_AGENT_MAX_LINKS = 20;
export const PERSISTENT_AGENT_MAX_LINK_LENGTH = 2048;
export const PERSISTENT_AGENT_LINK_RE = /^https?:\/\/\S+$/;
export const PERSISTENT_AGENT_HANDLE_RE = /^[a-z\d][a-z\d-]{0,31}$/;
export const PERSISTENT_AGENT_MAX_DISPLAY_NAME = 80;
/** All control characters but the upper ones. */
const CONTROL_RE = /[^\P{Cc}\u0080-\u009f]/u;
export const PERSISTENT_AGENT_PAIRING_TTL_MS = 10 * 60 * 1000;
/** A verified agent of the Bridge that was not heard of for longer reads as "stale". */
export const BRIDGE_STALE_AFTER_MS = 24 * 60 * 60 * 1000;
/** So many failed attempts to end the access of an agent are kept from the person. */
export const REVOKE_SURFACE_AFTER = 3;

/** What a way to reach agents can do. */
export interface CapabilityDescriptor {
  messaging: 'two-way' | 'inbound-only';
  inbound: readonly string[];
  activityStream: boolean;
  usage: boolean;
  /** What the agent can be told beside messages, such as "interrupt". */
  control: readonly string[];
  taskBriefs: 'structured' | 'message';
  deliveries: 'api' | 'agent-reported' | 'github-only';
  attachments: boolean;
}

/** One way to reach agents, as it is registered. */
export interface ConnectorDefinition {
  id: string;
  kind: ConnectorKind;
  /** Raised with every change of what it can do. */
  version: number;
  vendors: readonly AgentVendor[];
  displayName: string;
  connectsVia: string;
  capabilities: CapabilityDescriptor;
  credentialVendor: CredentialVendor | null;
  transports: readonly string[];
  limits: { maxMessageBytes: number; maxLinks: number };
}

export interface ConnectorAvailability {
  state:
    | 'ok'
    | 'unavailable'
    | 'disabled'
    | 'signed_out'
    | 'locked'
    | 'device_revoked'
    | 'needs_update'
    | 'other_account';
  /** For the person. */
  message: string | null;
  retryAt: string | null;
}

/** One step of a connection, as its card ticks them off. */
export interface VerifyFact {
  key: string;
  label: string;
  at: string | null;
  status: 'done' | 'waiting' | 'failed';
  subject?: { name: string; host: string };
}

/** How the person lets the outside agent in. Token and brief exist in one answer and are never stored. */
export interface PairingPayload {
  kind: 'bridge';
  connectionId: string;
  transport: string;
  mcpUrl: string;
  httpBase: string;
  pairingCode: string | null;
  pairingExpiresAt: string | null;
  oneTimeToken: string | null;
  instructionBrief: string | null;
}

/** How an agent is to be reached, as the person has chosen. */
export type ConnectionInput =
  | { kind: 'bridge'; connectorId: string; transport: BridgeTransport; label?: string }
  | {
      kind: 'native';
      connectorId: string;
      remote: Record<string, unknown>;
      credential: { mode: 'new'; label: string; secret: string } | { mode: 'existing'; credentialId: string };
    };

/** What a person sees of a key. */
export interface CredentialView {
  id: string;
  vendor: CredentialVendor;
  label: string;
  /** Tells keys apart. */
  fingerprint: string;
  state: CredentialState;
  version: number;
  lastVerifiedAt: string | null;
  createdAt: string;
  /** The agents that need it. */
  referencedBy: CredentialUser[];
}

export interface CredentialUser {
  agentId: string;
  displayName: string;
  connectionId: string;
}

/** An end of the access on the other side that is still to come. */
export interface RemoteRevokeView {
  state: 'pending' | 'gave_up';
  attempts: number;
  lastError: string | null;
}

export interface AgentConnectionView {
  id: string;
  connectorId: string;
  connectorDisplayName: string;
  kind: ConnectorKind;
  transport: string | null;
  state: ConnectionState;
  /** Whether it can be used now, and what to tell the person if not. */
  availability: ConnectorAvailability;
  capabilities: CapabilityDescriptor;
  errorKind: string | null;
  lastError: string | null;
  lastSeenAt: string | null;
  verifiedAt: string | null;
  rateLimitedUntil: string | null;
  facts: VerifyFact[];
  /** The application in which the agent was let in. */
  pairedClient: { name: string | null; redirectHost: string; pairedAt: string } | null;
  /** `surfaced` once it has failed so often that the person should know. */
  remoteRevoke: (RemoteRevokeView & { surfaced: boolean }) | null;
}

export interface PersistentAgentView {
  id: string;
  handle: string;
  displayName: string;
  vendor: AgentVendor;
  githubLogin: string | null;
  archivedAt: string | null;
  createdAt: string;
  unreadCount: number;
  lastMessageAt: string | null;
  connection: AgentConnectionView | null;
  /** The connection it is moving to. */
  pendingSwitch: {
    connectionId: string;
    swapState: SwapState;
    startedAt: string;
    connection: AgentConnectionView;
  } | null;
  lastSwitchError: string | null;
  /** Earlier connections that the other side has not ended yet. */
  retiredConnections: {
    connectionId: string;
    connectorDisplayName: string;
    remoteRevoke: RemoteRevokeView;
  }[];
}

export interface AgentActivityView {
  id: string;
  connectionId: string;
  scope: string | null;
  kind: string;
  summary: string | null;
  occurredAt: string;
}

export interface AgentUsageFigures {
  inputTokens: number | null;
  outputTokens: number | null;
  cacheReadTokens: number | null;
  cacheCreationTokens: number | null;
  costUsd: number | null;
  activeSeconds: number | null;
}

export interface AgentUsageView {
  agentId: string;
  rows: (AgentUsageFigures & {
    connectionId: string;
    remoteScope: string;
    coverage: UsageCoverage;
    computedAt: string;
  })[];
  totals: Record<keyof AgentUsageFigures, number>;
  /** Of the least complete row. */
  coverage: UsageCoverage;
}

export interface ThreadMessage {
  id: string;
  connectionId: string;
  direction: MessageDirection;
  author: MessageAuthor;
  kind: MessageKind;
  body: string;
  links: { url: string; domain: string }[];
  /** A change that the agent reports. */
  delivery: { prUrl: string; prDomain: string; summary: string | null; briefId: string | null } | null;
  createdAt: string;
  remoteCreatedAt: string | null;
  /** Sent by the application itself, to see whether the agent answers. */
  isProbe: boolean;
  // Of the person's own messages; null or 0 on others.
  sendState: SendState | null;
  sendAttempts: number;
  nextAttemptAt: string | null;
  lastError: string | null;
  sentAt: string | null;
  pickedUpAt: string | null;
  remoteAck: 'acked' | 'declined' | null;
  readAt: string | null;
}

/** `agentId` is null when it concerns no single agent. */
export interface PersistentAgentsChange {
  kind: 'agents' | 'connection' | 'unread' | 'credentials';
  agentId: string | null;
}

/** Without `messageIds`, the thread has to be read again. */
export interface PersistentAgentThreadEvent {
  agentId: string;
  kind: 'messages' | 'read' | 'receipts';
  messageIds: string[];
}

export interface PersistentAgentsStatus {
  devBuild: boolean;
  configEnabled: boolean;
  enabled: boolean;
  killed: boolean;
  running: boolean;
  bridgeDisabled: boolean;
}

export const DISABLED_PERSISTENT_AGENTS_STATUS: PersistentAgentsStatus = {
  devBuild: false,
  configEnabled: false,
  enabled: false,
  killed: false,
  running: false,
  bridgeDisabled: false,
};

export function isOneOf<Value extends string>(values: readonly Value[], value: unknown): value is Value {
  return values.some((known) => known === value);
}

/** One line, which says something and is not too long. */
export function isValidAgentName(name: string): boolean {
  return name.trim() !== '' && name.length <= PERSISTENT_AGENT_MAX_DISPLAY_NAME && !CONTROL_RE.test(name);
}

/** The one rule for links, whoever wrote them. */
export function isValidLink(url: unknown): url is string {
  if (typeof url !== 'string' || url.length > PERSISTENT_AGENT_MAX_LINK_LENGTH) return false;
  return PERSISTENT_AGENT_LINK_RE.test(url) && URL.canParse(url);
}

/** Whether it makes sense to ask the connector for anything now. */
export function isConnectorCallable({ state, retryAt }: ConnectorAvailability): boolean {
  return state === 'ok' || (state === 'unavailable' && retryAt === null);
}

/** The application in which the person pastes what lets the agent in. */
export function vendorAppName(vendor: AgentVendor): string {
  const names: Partial<Record<AgentVendor, string>> = {
    'anthropic-duet': 'Duet',
    'openai-dots': 'Dots',
    'meta-muse': 'Muse',
  };
  return names[vendor] ?? "your agent's application";
}

const MINUTE_MS = 60_000;
const DAY_MINUTES = 24 * 60;

/** `now` in milliseconds since the epoch. */
export function formatLastSeen(seenAt: string, now: number): string {
  const seen = parseTimestamp(seenAt);
  if (Number.isNaN(seen.getTime())) return '';
  const minutes = Math.floor(Math.max(0, now - seen.getTime()) / MINUTE_MS);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  if (minutes < DAY_MINUTES) return `${Math.floor(minutes / 60)}h ago`;
  return `${seen.toLocaleDateString('en-US', { month: 'short' })} ${seen.getDate()}`;
}

export interface SendLabel {
  label: string;
  /** The time that belongs to it. */
  at: string | null;
  tone: 'neutral' | 'success' | 'warning' | 'error';
}

const SEND_LABELS: Partial<Record<SendState, SendLabel>> = {
  withdrawn: { label: 'Withdrawn', at: null, tone: 'neutral' },
  failed: { label: 'Not sent', at: null, tone: 'error' },
  on_bridge: { label: 'On the bridge', at: null, tone: 'success' },
  sent: { label: 'Sent', at: null, tone: 'success' },
  ambiguous: { label: 'Checking delivery…', at: null, tone: 'warning' },
};

type SentMessage = Pick<
  ThreadMessage,
  'sendState' | 'sendAttempts' | 'nextAttemptAt' | 'pickedUpAt' | 'remoteAck'
>;

/** What has become of a message to the agent. `now` in milliseconds since the epoch. */
export function deriveSendLabel(
  message: SentMessage,
  connectionState: ConnectionState | null,
  now: number,
): SendLabel {
  const { sendState, sendAttempts, nextAttemptAt, pickedUpAt, remoteAck } = message;
  if (sendState === null) return { label: '', at: null, tone: 'neutral' };
  if (remoteAck === 'declined') return { label: 'Declined', at: null, tone: 'warning' };
  if (remoteAck === 'acked') return { label: 'Accepted', at: null, tone: 'success' };
  if (pickedUpAt !== null) return { label: 'Picked up', at: pickedUpAt, tone: 'success' };
  const settled = SEND_LABELS[sendState];
  if (settled) return settled;
  if (sendState !== 'queued') return { label: 'Sending…', at: null, tone: 'neutral' };
  if (connectionState === 'revoked') {
    return { label: 'Waiting · agent disconnected', at: null, tone: 'warning' };
  }
  if (connectionState === 'auth_failed') {
    return { label: 'Waiting · reconnect to send', at: null, tone: 'warning' };
  }
  const isRetried = sendAttempts > 0 && parseTimestamp(nextAttemptAt ?? '').getTime() > now;
  return isRetried
    ? { label: 'Retrying…', at: nextAttemptAt, tone: 'warning' }
    : { label: 'Queued', at: null, tone: 'neutral' };
}
