/** What a connection over the Bridge remembers, and the texts of its cursor and acknowledgements. */
import {
  BRIDGE_AGENT_VENDORS,
  BRIDGE_TRANSPORTS,
  type BridgeTransport,
  type CapabilityDescriptor,
  type ConnectorDefinition,
  isOneOf,
  PERSISTENT_AGENT_MAX_LINKS,
} from '../../../../../../shared/types/persistentAgents';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import type { CloudDevice } from '../../../cloud';
import { MAX_MESSAGE_BYTES, RELAY_CONNECTION_ID_RE } from './relayProtocol';

export const BRIDGE_CONNECTOR_ID = 'bridge';
/** Raised with every change of what the connector can do or how it speaks. */
export const BRIDGE_CONNECTOR_VERSION = 1;
export const BRIDGE_PROBE_TEXT = 'halvoran is checking this connection. Please answer with a short message.';

export const BRIDGE_CAPABILITIES: CapabilityDescriptor = {
  messaging: 'two-way',
  inbound: ['agent-initiated'],
  activityStream: false,
  usage: false,
  control: [],
  taskBriefs: 'message',
  deliveries: 'agent-reported',
  attachments: false,
};

export const BRIDGE_DEFINITION: ConnectorDefinition = {
  id: BRIDGE_CONNECTOR_ID,
  kind: 'bridge',
  version: BRIDGE_CONNECTOR_VERSION,
  vendors: BRIDGE_AGENT_VENDORS,
  displayName: 'halvoran Bridge',
  connectsVia: 'bridge',
  capabilities: BRIDGE_CAPABILITIES,
  credentialVendor: null,
  transports: BRIDGE_TRANSPORTS,
  limits: { maxMessageBytes: MAX_MESSAGE_BYTES, maxLinks: PERSISTENT_AGENT_MAX_LINKS },
};

/** The application in which somebody has let the agent in. */
export interface PairedClient {
  name: string | null;
  redirectHost: string;
  /**
   * 0 when the relay gave no finite number.
   */
  pairedAt: number;
}

/**
 * Kept as plain data and read back through `parseBridgeRemote`. `mapInboundPage` proposes
 * `pairCalledAt`, `firstInboundAt` and `firstPickupAt` only while they are empty, so a later page
 * does not move them.
 */
export interface BridgeRemoteV1 {
  v: 1;
  /** Of the account that made the connection. */
  origin: string;
  accountId: string;
  relayConnectionId: string;
  transport: BridgeTransport;
  label: string | null;
  mcpUrl: string;
  httpBase: string;
  pairingIssuedAt: string | null;
  pairedClient: PairedClient | null;
  /**
   * Taken from the earliest time on a page, and only for the transport `relay-mcp`.
   */
  pairCalledAt: string | null;
  firstInboundAt: string | null;
  firstPickupAt: string | null;
  relayState: 'active' | 'revoked';
}

/** Null for a record that cannot be used. */
export function parseBridgeRemote(raw: unknown): BridgeRemoteV1 | null {
  if (!isRecord(raw) || raw['v'] !== 1) return null;
  const { origin, accountId, relayConnectionId, transport, mcpUrl, httpBase } = raw;
  // These fields say which connection it is and how to reach it, so one bad value discards the
  // record. The others fall back to null, or to `active` for the state.
  const isWhole =
    typeof origin === 'string' &&
    origin !== '' &&
    typeof accountId === 'string' &&
    accountId !== '' &&
    typeof relayConnectionId === 'string' &&
    RELAY_CONNECTION_ID_RE.test(relayConnectionId) &&
    isOneOf(BRIDGE_TRANSPORTS, transport) &&
    typeof mcpUrl === 'string' &&
    typeof httpBase === 'string';
  if (!isWhole) return null;
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  return {
    ...{ v: 1, origin, accountId, relayConnectionId, transport, mcpUrl, httpBase },
    label: text(raw['label']),
    pairingIssuedAt: text(raw['pairingIssuedAt']),
    pairedClient: readPairedClient(raw['pairedClient']),
    pairCalledAt: text(raw['pairCalledAt']),
    firstInboundAt: text(raw['firstInboundAt']),
    firstPickupAt: text(raw['firstPickupAt']),
    relayState: raw['relayState'] === 'revoked' ? 'revoked' : 'active',
  };
}

export function bridgeRemoteMatchesAccount(
  remote: Pick<BridgeRemoteV1, 'origin' | 'accountId'>,
  device: CloudDevice | null,
): boolean {
  // Without a device the first comparison sees undefined, which equals no text, so
  // `device.accountId` is never read from null.
  return device?.origin === remote.origin && device.accountId === remote.accountId;
}

/**
 * Checks types and cleans nothing, so a client has to go through `sanitizePairedClient` before it
 * is stored.
 */
export function readPairedClient(stored: unknown): PairedClient | null {
  if (!isRecord(stored)) return null;
  const { name, redirectHost, pairedAt } = stored;
  if (name !== null && typeof name !== 'string') return null;
  return typeof redirectHost === 'string' && typeof pairedAt === 'number'
    ? { name, redirectHost, pairedAt }
    : null;
}

/** As the relay reports it. With a host that is none, nothing of it may be kept. */
export function sanitizePairedClient(raw: unknown): { ok: true; value: PairedClient | null } | { ok: false } {
  // No client is a valid report and differs from a bad one: `ok` is true and the value null.
  if (raw === undefined || raw === null) return { ok: true, value: null };
  if (!isRecord(raw) || !isValidRedirectHost(raw['redirectHost'])) return { ok: false };
  const { name, redirectHost, pairedAt } = raw;
  const time = typeof pairedAt === 'number' && Number.isFinite(pairedAt) ? pairedAt : 0;
  return { ok: true, value: { name: sanitizeClientName(name), redirectHost, pairedAt: time } };
}

function isValidRedirectHost(host: unknown): host is string {
  // Dots and hyphens may stand only inside: `a.b` passes, `a.b:443` and `-a` do not. 253 is the
  // longest a DNS name can be.
  return typeof host === 'string' && host.length <= 253 && /^[a-z\d]([a-z\d.-]*[a-z\d])?$/i.test(host);
}

export function samePairedClient(one: PairedClient | null, other: PairedClient | null): boolean {
  // If either is null, they are the same only when both are.
  if (!one || !other) return one === other;
  return (
    one.name === other.name && one.redirectHost === other.redirectHost && one.pairedAt === other.pairedAt
  );
}

/** Null when nothing is left that could be shown. */
export function sanitizeClientName(name: unknown): string | null {
  if (typeof name !== 'string') return null;
  // Control and format characters, among them those that reverse the direction of text, go before
  // the trim, so spaces hidden behind them are trimmed as well.
  const shown = name.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, '').trim();
  // Spreading counts code points, so the cut at 80 never splits a surrogate pair.
  return [...shown].slice(0, 80).join('') || null;
}

export interface BridgeCursor {
  /** The relay's numbering of the messages, renewed with each repair. */
  epoch: number;
  /**
   * The last number covered; 0 stands before the first message.
   */
  seq: number;
}

/** A cursor that cannot be read begins anew: whatever comes again is recognised. */
export function parseBridgeCursor(raw: string | null): { cursor: BridgeCursor; malformed: boolean } {
  const start = { epoch: 0, seq: 0 };
  // No cursor yet is the normal beginning and is not reported as malformed.
  if (raw === null) return { cursor: start, malformed: false };
  // `bridge:v1:3:120` gives epoch 3 and seq 120. Fifteen digits are also the limit of
  // `QUERY_INT_MAX`, so whatever is read here passes the check in `pullInbound`.
  const [epoch, seq] = twoNumbers(/^bridge:v1:(\d{1,15}):(\d{1,15})$/, raw) ?? [];
  return epoch === undefined || seq === undefined
    ? { cursor: start, malformed: true }
    : { cursor: { epoch, seq }, malformed: false };
}

/**
 * Has to match the pattern in `parseBridgeCursor`, or stored cursors would begin anew.
 */
export function encodeBridgeCursor({ epoch, seq }: BridgeCursor): string {
  return `bridge:v1:${epoch}:${seq}`;
}

/**
 * The prefix differs from that of the cursor, so neither parser accepts the other's text.
 */
export function encodeAckToken({ epoch, upTo }: { epoch: number; upTo: number }): string {
  return `bridge-ack:v1:${epoch}:${upTo}`;
}

export function parseAckToken(raw: unknown): { epoch: number; upTo: number } | null {
  const numbers = typeof raw === 'string' && twoNumbers(/^bridge-ack:v1:(\d{1,15}):(\d{1,15})$/, raw);
  const [epoch = 0, upTo = 0] = numbers || [];
  // Acknowledging up to 0 would say nothing, so it gives null just like an unreadable token.
  return upTo > 0 ? { epoch, upTo } : null;
}

/**
 * The pattern must have two groups of digits. Up to 15 digits, `Number` is exact.
 */
function twoNumbers(pattern: RegExp, text: string): [number, number] | null {
  const found = pattern.exec(text);
  return found ? [Number(found[1]), Number(found[2])] : null;
}
