/** What this computer and the relay say to each other, and what a refusal of the relay means. */

import { isRecord } from '../../../../../../shared/utils/isRecord';
import { ConnectorError, type ConnectorErrorKind } from '../../../../orchestrator/persistentAgents';
import { BRIDGE_COPY, isBridgeCopyKey } from './copy';

export const RELAY_BASE_PATH = '/bridge/v1';
export const RELAY_PROTOCOL_HEADER = 'Halvoran-Relay-Protocol';
export const RELAY_PROTOCOL_VERSION = 1;
/**
 * Letters a to z and digits 2 to 7 after the prefix: `c_ab27` passes, `c_AB` and `c_1` do not.
 */
export const RELAY_CONNECTION_ID_RE = /^c_[a-z2-7]+$/;
/** How long the relay takes a pairing code. */
export const PAIRING_TTL_MS = 600_000;
/**
 * Both the size asked for by default and the most that `readPage` accepts.
 */
export const MAX_INBOUND_PAGE = 100;
export const MAX_MESSAGE_BYTES = 65_536;
/** The relay reads at most 15 digits. */
export const QUERY_INT_MAX = 999_999_999_999_999;
/** A page of full messages, with every character of them escaped. */
export const MAX_RESPONSE_BYTES = 40 * 1024 * 1024;

/**
 * What follows a failure goes by this kind and not by the status. A new kind needs an entry in
 * `CONNECTOR_KIND`, which the type demands, and one in `TRANSIENT` if it passes by itself, which
 * no type demands.
 */
export type RelayFailureKind =
  /** Refused here, before any request. */
  | 'paused'
  | 'invalid_request'
  | 'device_revoked'
  | 'unauthorized'
  | 'update_required'
  | 'rate_limited'
  | 'unavailable'
  | 'server_error'
  | 'bad_response'
  | 'network'
  | 'aborted'
  | 'stale_epoch'
  | 'ack_beyond_served'
  | 'connection_limit'
  | 'not_found'
  | 'revoked'
  | 'too_large'
  | 'refused';

/** They pass by themselves. */
export type TransientKind = Extract<
  RelayFailureKind,
  'rate_limited' | 'unavailable' | 'server_error' | 'bad_response' | 'network'
>;

export interface RelayErrorDetails {
  epoch?: number;
  maxServed?: number;
  max?: number;
  min?: number;
  field?: string;
}

export interface ProtocolRange {
  min: number;
  max: number;
}

interface RelayErrorFacts {
  details?: RelayErrorDetails;
  retryAfterMs?: number | null;
  protocolRange?: ProtocolRange | null;
  sent?: boolean;
  cause?: unknown;
}

/** Every failure of a call to the relay, also of one that never went out. */
export class RelayHttpError extends Error {
  override readonly name = 'RelayHttpError';
  readonly details: RelayErrorDetails;
  /**
   * Null when no wait is known, which is not the same as a wait of zero.
   */
  readonly retryAfterMs: number | null;
  readonly protocolRange: ProtocolRange | null;
  /** Whether the relay may have done what it was asked. */
  readonly sent: boolean;

  constructor(
    readonly status: number,
    readonly code: string,
    readonly kind: RelayFailureKind,
    facts: RelayErrorFacts = {},
  ) {
    const what = status > 0 ? `failed (${status} ${code})` : `not completed (${code})`;
    super(`Bridge relay request ${what}`, { cause: facts.cause });
    this.details = facts.details ?? {};
    this.retryAfterMs = facts.retryAfterMs ?? null;
    this.protocolRange = facts.protocolRange ?? null;
    // An answer with a status proves that the request went out, so 409 gives true and 0 gives
    // false. A call that went out and got no answer has to say `sent: true` itself.
    this.sent = facts.sent ?? status > 0;
  }
}

export function isRelayHttpError(value: unknown): value is RelayHttpError {
  return value instanceof RelayHttpError;
}

/** Only what is what it should be. */
export function parseRelayErrorDetails(details: unknown): RelayErrorDetails {
  if (!isRecord(details)) return {};
  // Fields are dropped one by one: a bad `max` does not cost a good `epoch`.
  const numbers = ['epoch', 'maxServed', 'max', 'min'].filter((name) => Number.isSafeInteger(details[name]));
  const { field } = details;
  return {
    ...Object.fromEntries(numbers.map((name) => [name, details[name]])),
    ...(typeof field === 'string' && /^[\w.-]{1,64}$/.test(field) && { field }),
  };
}

/**
 * The two ends are never mixed from both sources. Details with `min` 2 and no `max` are passed
 * over, and both ends are read from the headers.
 */
export function protocolRangeOf(headers: Headers, { min, max }: RelayErrorDetails): ProtocolRange {
  if (min !== undefined && max !== undefined) return { min, max };
  const read = (end: string) => Number(headers.get(`${RELAY_PROTOCOL_HEADER}-${end}`));
  const range = { min: read('Min'), max: read('Max') };
  // A missing header reads as null and becomes 0, which is why 0 is refused here. The range is
  // then 1 to 1.
  const isWhole = [range.min, range.max].every((end) => Number.isSafeInteger(end) && end > 0);
  return isWhole ? range : { min: 1, max: 1 };
}

/** They end a connection for good, so only the relay's own word counts, not that of a server before it. */
const KIND_OF_END: Record<string, RelayFailureKind> = {
  not_found: 'not_found',
  connection_revoked: 'revoked',
};
const KIND_OF_STATUS: Record<number, RelayFailureKind> = {
  413: 'too_large',
  426: 'update_required',
  429: 'rate_limited',
  503: 'unavailable',
};
const KIND_OF_CONFLICT: Record<string, RelayFailureKind> = {
  stale_epoch: 'stale_epoch',
  ack_beyond_served: 'ack_beyond_served',
  connection_limit: 'connection_limit',
};

/**
 * A 404 with the code `not_found` ends the connection, while a 404 with an unknown code becomes
 * `server_error` and can be tried again. Likewise 502 is a `server_error`, 403 is `refused`, and a
 * 401 with any code but `device_revoked` is `unauthorized`.
 */
export function classifyRefusal(status: number, code: string): RelayFailureKind {
  if (status === 401) return code === 'device_revoked' ? 'device_revoked' : 'unauthorized';
  if (status === 409) return KIND_OF_CONFLICT[code] ?? 'refused';
  if (status === 404 || status === 410) return KIND_OF_END[code] ?? 'server_error';
  if (status === 400) return 'invalid_request';
  return KIND_OF_STATUS[status] ?? (status >= 500 ? 'server_error' : 'refused');
}

/**
 * Must name the same kinds as `TransientKind`, because `isTransient` narrows to that type on the
 * word of this list.
 */
const TRANSIENT: readonly RelayFailureKind[] = [
  'rate_limited',
  'unavailable',
  'server_error',
  'bad_response',
  'network',
];

export function isTransient(kind: RelayFailureKind): kind is TransientKind {
  return TRANSIENT.includes(kind);
}

export type BridgeOperation = 'connect' | 'verify' | 'pull' | 'send' | 'reconcile' | 'repair' | 'disconnect';

/**
 * `aborted` is retryable here although it is not transient: the caller may try again, but no hook
 * hears of a failing relay.
 */
const CONNECTOR_KIND: Record<RelayFailureKind, ConnectorErrorKind> = {
  paused: 'paused',
  rate_limited: 'rate_limited',
  connection_limit: 'conflict',
  stale_epoch: 'conflict',
  ack_beyond_served: 'conflict',
  device_revoked: 'device_auth',
  unauthorized: 'device_auth',
  update_required: 'upgrade_required',
  not_found: 'not_found',
  revoked: 'revoked',
  invalid_request: 'invalid',
  too_large: 'invalid',
  refused: 'permanent',
  unavailable: 'retryable',
  server_error: 'retryable',
  bad_response: 'retryable',
  network: 'retryable',
  aborted: 'retryable',
};

/** What the rest of the program learns of it. */
export function toConnectorError(error: unknown, operation: BridgeOperation): ConnectorError {
  // An error already translated keeps its kind and code, so translating twice does no harm.
  if (error instanceof ConnectorError) return error;
  // Anything that is not a failure of the relay counts as permanent, so it is not offered for
  // another try.
  if (!isRelayHttpError(error)) {
    const message = `Bridge ${operation} failed (unexpected)`;
    return new ConnectorError('permanent', message, { code: 'unexpected', cause: error });
  }
  const { kind, retryAfterMs, sent, status } = error;
  const code = kind === 'paused' && error.code === 'stopped' ? 'disabled' : error.code;
  // The code picks the text as well. One without an entry in the copy yields a plain sentence that
  // names operation and code.
  const message = isBridgeCopyKey(code) ? BRIDGE_COPY[code] : `Bridge ${operation} failed (${code})`;
  // `maybeDelivered` is also true for a refusal with a status, as `sent` follows from the status
  // there. A pause never sets it.
  return new ConnectorError(CONNECTOR_KIND[kind], message, {
    ...{ code, retryAfterMs, cause: error },
    maybeDelivered: kind !== 'paused' && sent,
    ...(status > 0 && { httpStatus: status }),
  });
}

/** The device's token goes to the cloud, or to one that runs on this computer. */
export function isSafeRelayOrigin(origin: string): boolean {
  if (!URL.canParse(origin)) return false;
  const { protocol, hostname, username, password } = new URL(origin);
  // Comes before the look at the protocol, so a name or password in the address refuses https too.
  if (username || password) return false;
  const isHere = ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
  return protocol === 'https:' || (protocol === 'http:' && isHere);
}

/**
 * 200 becomes 1000, 5000 stays, and an hour becomes 900000, which is 15 minutes. Infinity gives
 * 1000 like NaN, not the upper end.
 */
export function clampRetryAfterMs(ms: number): number {
  return Number.isFinite(ms) ? Math.min(900_000, Math.max(1_000, ms)) : 1_000;
}
