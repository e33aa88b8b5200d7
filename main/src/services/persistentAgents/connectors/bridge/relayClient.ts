/*
 * Sends this computer's requests to the relay and turns each answer into checked data or a
 * `RelayHttpError`. Every call ends in `request`, which asks the gate, reads the sign-in, checks
 * the origin and waits for the budget before anything goes out. A reader given with the call then
 * decides whether the body can be used. Failures of calls that went out are told to the hooks
 * before they are thrown, so the rest of the Bridge can react while the caller handles the same
 * error. One failure counter serves all connections, and one readable answer resets it.
 */
import type { BridgeTransport } from '../../../../../../shared/types/persistentAgents';
import type { LoggerLike } from '../../../../../../shared/types/seams';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import type { FetchLike } from '../../../../utils/httpRequest';
import { type CloudAccountHandle, type CloudAnswer, cloudRequest, computeBackoffMs } from '../../../cloud';
import type { CaptureSeamError } from '../../connectorWiring';
import {
  clampRetryAfterMs,
  classifyRefusal,
  isSafeRelayOrigin,
  isTransient,
  MAX_INBOUND_PAGE,
  MAX_RESPONSE_BYTES,
  parseRelayErrorDetails,
  protocolRangeOf,
  QUERY_INT_MAX,
  RELAY_BASE_PATH,
  RELAY_CONNECTION_ID_RE,
  RELAY_PROTOCOL_HEADER,
  RELAY_PROTOCOL_VERSION,
  RelayHttpError,
  type TransientKind,
} from './relayProtocol';
import type { BudgetPriority, RequestBudget } from './requestBudget';

const REQUEST_TIMEOUT_MS = 30_000;
/**
 * Spent before the request begins, so it comes on top of `REQUEST_TIMEOUT_MS` and not out of it.
 */
const BUDGET_WAIT_MS = 20_000;
const CAPTURE_THROTTLE_MS = 60 * 60_000;
const BACKOFF_TRANSIENT = { baseMs: 1_000, capMs: 120_000 };

/** What the rest of the Bridge decides about requests, and learns from them. */
export interface RelayClientHooks {
  /**
   * Asked first in `request`. Its error is thrown as it is and never reaches the other hooks, so a
   * closed gate does not count as a failure of the relay.
   */
  gate(kind: 'normal' | 'probe'): { ok: true } | { ok: false; error: RelayHttpError };
  /**
   * `retryAfterMs` is 0 when a server error named no wait. Otherwise it is the relay's clamped
   * figure or the client's own backoff.
   */
  onTransientFailure(kind: TransientKind, retryAfterMs: number): void;
  /**
   * The device is the one read before the request went out, so a late refusal can be told from one
   * that concerns a device signed in since.
   */
  onUnauthorized(kind: 'device_revoked' | 'unauthorized', deviceId: string): void;
  onUpdateRequired(min: number, max: number): void;
  onRelaySuccess(): void;
}

export interface RelayClientOptions {
  cloud: CloudAccountHandle;
  fetch: FetchLike;
  appVersion: string;
  hooks: RelayClientHooks;
  logger: LoggerLike;
  /** Of the present start of the Bridge. */
  budget: () => RequestBudget;
  /**
   * Read once per request, so a call stays bound to the start of the Bridge under which it was
   * made.
   */
  abortSignal: () => AbortSignal;
  captureSeamError?: CaptureSeamError;
  maxResponseBytes?: number;
  /**
   * Serves only the hourly limit on captures. Elapsed times come from `performance.now`.
   */
  now?: () => number;
}

export interface RelayCallOptions {
  /**
   * Joined with the signal of the running Bridge; whichever fires first ends the call.
   */
  signal?: AbortSignal;
  /** Goes out although the relay has asked for a newer program, to see whether it still does. */
  probe?: boolean;
}

export interface CreatedRelayConnection {
  connectionId: string;
  /** Shown to the person and never logged. */
  pairingCode: string;
  mcpUrl: string;
  httpBase: string;
  /**
   * May be missing, but any other value that is not text, null included, makes the whole answer a
   * `bad_response`.
   */
  token?: string;
}

export interface RelayConnectionSummary {
  id: string;
  state: 'active' | 'revoked';
  label: string | null;
  /**
   * Passed on unchecked, so it has to be sanitized before it is kept or shown.
   */
  pairedClient?: unknown;
}

export interface RelayPage {
  epoch: number;
  /** In the order of their numbers. Each comes from the agent's side and may be anything. */
  items: unknown[];
  /**
   * Compared with the last number covered to tell whether another page is waiting.
   */
  head: number;
  /**
   * Both ends are lost as well: from 3 to 7 means five messages.
   */
  gap?: { from: number; to: number };
}

export interface OutboundEnvelope {
  id: string;
  kind: 'text' | 'brief';
  body: string;
  links: string[];
}

interface Request<Answer> extends RelayCallOptions {
  method: 'GET' | 'POST' | 'DELETE';
  /** Names the request in logs, without ids. */
  route: string;
  path: string;
  body?: unknown;
  priority: BudgetPriority;
  /**
   * Null means the body cannot be used and turns an answered request into a `bad_response`, so a
   * reader must not return null for a result that is merely empty.
   */
  read: (body: unknown) => Answer | null;
}

/** The relay's side for this computer. Fails only with a `RelayHttpError`. */
export class RelayClient {
  /**
   * Moves on only with failures for which this client works out the wait itself. Refusals by the
   * relay leave it alone.
   */
  private failures = 0;
  /**
   * When each pair of route and error code was last reported. Routes hold placeholders, so the
   * keys carry no ids.
   */
  private readonly captured = new Map<string, number>();

  constructor(private readonly options: RelayClientOptions) {}

  /**
   * The body has no id by which a second attempt could be recognised. A failure with `sent` true
   * therefore leaves open whether a connection was made.
   */
  async createConnection(
    request: { transport: BridgeTransport; label?: string },
    options: RelayCallOptions = {},
  ): Promise<CreatedRelayConnection> {
    const route = '/connections';
    const call = { method: 'POST', route, path: route, body: request, priority: 'high' } as const;
    return (await this.request({ ...call, ...options, read: readCreated })).data;
  }

  async listConnections(options: RelayCallOptions = {}): Promise<RelayConnectionSummary[]> {
    const route = '/connections';
    const call = { method: 'GET', route, path: route, priority: 'normal' } as const;
    return (await this.request({ ...call, ...options, read: readSummaries })).data;
  }

  async pullInbound(
    relayId: string,
    { epoch, after, limit = MAX_INBOUND_PAGE }: { epoch: number; after: number; limit?: number },
    options: RelayCallOptions = {},
  ): Promise<RelayPage> {
    // Positions that are negative, fractional or longer than 15 digits are refused before the gate
    // is asked, with status 0 and `sent` false. Zero passes, because a new cursor begins there.
    const isValid = [epoch, after, limit].every(
      (value) => Number.isSafeInteger(value) && value >= 0 && value <= QUERY_INT_MAX,
    );
    if (!isValid) throw new RelayHttpError(0, 'invalid_query', 'invalid_request');
    const query = new URLSearchParams({ epoch: `${epoch}`, after: `${after}`, limit: `${limit}` });
    const call = this.ofConnection('GET', relayId, '/inbound', { query, priority: 'normal' });
    return (await this.request({ ...call, ...options, read: readPage })).data;
  }

  /**
   * The epoch goes along because numbers are renewed with a repair: 40 in epoch 2 is another
   * message than 40 in epoch 3.
   */
  async ack(
    relayId: string,
    body: { epoch: number; upTo: number },
    options: RelayCallOptions = {},
  ): Promise<{ acked: number }> {
    const call = this.ofConnection('POST', relayId, '/ack', { body });
    return (await this.request({ ...call, ...options, read: readAcked })).data;
  }

  /**
   * `duplicate` is a success too: the relay reports that it had this envelope already, and the
   * number still counts.
   */
  async postOutbound(
    relayId: string,
    envelope: OutboundEnvelope,
    options: RelayCallOptions = {},
  ): Promise<{ relaySeq: number; duplicate: boolean }> {
    const call = this.ofConnection('POST', relayId, '/outbound', { body: { envelope } });
    return (await this.request({ ...call, ...options, read: readPosted })).data;
  }

  async withdrawOutbound(relayId: string, envelopeId: string, options: RelayCallOptions = {}): Promise<void> {
    const call = this.ofConnection('DELETE', relayId, '/outbound/:envelopeId', { envelopeId });
    await this.request({ ...call, ...options, read: readRecord });
  }

  async repair(
    relayId: string,
    options: RelayCallOptions = {},
  ): Promise<{ pairingCode: string; token?: string; epoch: number }> {
    const call = this.ofConnection('POST', relayId, '/repair');
    return (await this.request({ ...call, ...options, read: readRepaired })).data;
  }

  async revoke(relayId: string, options: RelayCallOptions = {}): Promise<void> {
    await this.request({ ...this.ofConnection('POST', relayId, '/revoke'), ...options, read: readRecord });
  }

  /**
   * Builds two forms of the same address. For relay id `c_ab`, action `/outbound/:envelopeId` and
   * envelope `a/b`, `route` is `/connections/:id/outbound/:envelopeId` and `path` is
   * `/connections/c_ab/outbound/a%2Fb`.
   */
  private ofConnection(
    method: Request<never>['method'],
    relayId: string,
    action: string,
    more: { query?: URLSearchParams; body?: unknown; priority?: BudgetPriority; envelopeId?: string } = {},
  ) {
    // High priority is the default here; `pullInbound` is the one caller that lowers it.
    const { query, body, priority = 'high', envelopeId = '' } = more;
    // The encoding also turns `$` into `%24`, which `replace` would otherwise read as a pattern in
    // the replacement.
    const named = action.replace(':envelopeId', encodeURIComponent(envelopeId));
    const path = `/connections/${encodeURIComponent(relayId)}${named}${query ? `?${query}` : ''}`;
    return {
      method,
      route: `/connections/:id${action}`,
      path,
      priority,
      ...(body !== undefined && { body }),
    };
  }

  /**
   * The order of the steps matters: the budget is asked only after gate, sign-in and origin have
   * passed, so a call refused here uses none of it.
   */
  private async request<Answer>(request: Request<Answer>): Promise<{ status: number; data: Answer }> {
    const { cloud, fetch, appVersion, hooks, logger, budget, abortSignal, maxResponseBytes } = this.options;
    const { method, route, path, body, priority, read } = request;
    const allowed = hooks.gate(request.probe ? 'probe' : 'normal');
    if (!allowed.ok) throw allowed.error;
    const [device, token] = [cloud.getDevice(), cloud.getToken()];
    // Without a device or token nothing goes out. Status 0 and no word on `sent` make `sent` false
    // in the error.
    if (!device || !token) throw new RelayHttpError(0, 'locked', 'paused');
    // Checked for every request, since the token travels with each one.
    if (!isSafeRelayOrigin(device.origin)) throw new RelayHttpError(0, 'unsafe_origin', 'refused');
    const running = abortSignal();
    const signal = request.signal ? AbortSignal.any([request.signal, running]) : running;
    // Whether the wait ran out or the signal fired, the caller sees `aborted` with `sent` false.
    // It is thrown at once, so neither the hooks nor the failure counter notice.
    await budget()
      .acquire(priority, BUDGET_WAIT_MS, signal)
      .catch((cause) => {
        throw new RelayHttpError(0, 'budget', 'aborted', { cause, sent: false });
      });

    // Taken after the wait for the budget, so `elapsedMs` leaves that wait out.
    const startedAt = performance.now();
    const answer = await cloudRequest({
      ...{ fetch, appVersion, token, method, body, signal, origin: device.origin },
      path: RELAY_BASE_PATH + path,
      protocol: { header: RELAY_PROTOCOL_HEADER, version: RELAY_PROTOCOL_VERSION },
      timeoutMs: REQUEST_TIMEOUT_MS,
      maxBytes: maxResponseBytes ?? MAX_RESPONSE_BYTES,
    });
    // Null covers two cases, no finished answer or a body the reader refused. `failureOf` tells
    // them apart by the outcome.
    const data = answer.outcome === 'done' ? read(answer.body) : null;
    const error = data === null ? this.failureOf(answer) : null;
    const elapsedMs = Math.round(performance.now() - startedAt);
    const status = 'status' in answer ? answer.status : 0;
    // Logs the route and not the path, and no body, which keeps ids, tokens and pairing codes out.
    logger.debug('[bridge] relay request', { route, status, outcome: error?.kind ?? 'ok', elapsedMs });
    if (!error) {
      this.failures = 0;
      hooks.onRelaySuccess();
      return { status, data: data! };
    }
    // The hooks run before the throw, so they may have closed the gate by the time the caller sees
    // the error.
    this.react(error, device.deviceId);
    if (error.kind === 'bad_response') this.capture(error, route);
    throw error;
  }

  private failureOf(answer: CloudAnswer): RelayHttpError {
    switch (answer.outcome) {
      case 'refused': {
        const { status, code, headers } = answer;
        const kind = classifyRefusal(status, code);
        const details = parseRelayErrorDetails(answer.details);
        // These two kinds get a wait even when the relay named none, as NaN clamps to one second.
        // A bare 429 gives 1000, a 503 that asks for 5000 gives 5000, and a bare 500 gives null.
        const isAsked = kind === 'rate_limited' || kind === 'unavailable';
        const { retryAfterMs: asked } = answer;
        return new RelayHttpError(status, code, kind, {
          details,
          retryAfterMs: asked === undefined && !isAsked ? null : clampRetryAfterMs(asked ?? Number.NaN),
          protocolRange: kind === 'update_required' ? protocolRangeOf(headers, details) : null,
        });
      }
      case 'unanswered':
        // The request may have arrived before it was aborted, hence `sent` true. No wait is worked
        // out, so the counter stays where it is.
        if (answer.code === 'aborted') return new RelayHttpError(0, 'aborted', 'aborted', { sent: true });
        return new RelayHttpError(0, answer.code, 'network', { sent: true, retryAfterMs: this.nextWaitMs() });
      case 'unreadable':
      case 'done': {
        // `done` gets here only when the reader refused the body.
        const code = answer.outcome === 'done' ? 'bad_response' : answer.code;
        const facts = { sent: true, retryAfterMs: this.nextWaitMs() };
        return new RelayHttpError(answer.status, code, 'bad_response', facts);
      }
    }
  }

  /**
   * Call it once per failure, since each call moves the counter on: the first failure is attempt
   * 0, the next attempt 1.
   */
  private nextWaitMs(): number {
    return computeBackoffMs({ attempt: this.failures++, ...BACKOFF_TRANSIENT });
  }

  /**
   * Kinds such as `not_found`, `stale_epoch` or `aborted` set off no hook and are left to the
   * caller.
   */
  private react({ kind, retryAfterMs, protocolRange }: RelayHttpError, deviceId: string): void {
    const { hooks } = this.options;
    if (kind === 'device_revoked' || kind === 'unauthorized') hooks.onUnauthorized(kind, deviceId);
    if (kind === 'update_required') hooks.onUpdateRequired(protocolRange?.min ?? 1, protocolRange?.max ?? 1);
    if (isTransient(kind)) hooks.onTransientFailure(kind, retryAfterMs ?? 0);
  }

  /** The same fault once an hour. */
  private capture(error: RelayHttpError, route: string): void {
    const { captureSeamError, now = Date.now } = this.options;
    const key = `${route} ${error.code}`;
    // An unseen key counts as minus infinity, so the first report always passes. A repeat after 59
    // minutes is dropped and does not lengthen the hour; one after 60 goes out.
    if (now() - (this.captured.get(key) ?? Number.NEGATIVE_INFINITY) < CAPTURE_THROTTLE_MS) return;
    this.captured.set(key, now());
    captureSeamError?.('relay-request', error, {
      connectorId: 'bridge',
      relayKind: error.kind,
      relayCode: error.code.slice(0, 64),
      httpStatus: String(error.status),
    });
  }
}

const isText = (value: unknown): value is string => typeof value === 'string';
/** Positions are given back to the relay, which reads no larger numbers. */
export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= QUERY_INT_MAX;

/** The relay may have nothing to add. */
function readRecord(body: unknown): object | null {
  return body === undefined ? {} : isRecord(body) ? body : null;
}

/**
 * The id must have the relay's form because `parseBridgeRemote` refuses a stored record with any
 * other.
 */
export function isCreateConnectionResponse(value: unknown): value is CreatedRelayConnection {
  if (!isRecord(value)) return false;
  const { connectionId, pairingCode, mcpUrl, httpBase, token } = value;
  return (
    isText(connectionId) &&
    RELAY_CONNECTION_ID_RE.test(connectionId) &&
    [pairingCode, mcpUrl, httpBase].every(isText) &&
    (token === undefined || isText(token))
  );
}

function readCreated(body: unknown): CreatedRelayConnection | null {
  return isCreateConnectionResponse(body) ? body : null;
}

function readSummaries(body: unknown): RelayConnectionSummary[] | null {
  const connections: unknown = isRecord(body) ? body['connections'] : null;
  // Whatever is not on the list counts as gone, so it must be readable as a whole.
  const isWhole =
    Array.isArray(connections) && connections.every((entry) => isRecord(entry) && isText(entry['id']));
  if (!isWhole) return null;
  // Only the id has to be right. An unknown state reads as `active` and a label that is not text
  // as null.
  return connections.map(({ id, state, label, pairedClient }) => ({
    id,
    state: state === 'revoked' ? 'revoked' : 'active',
    label: isText(label) ? label : null,
    pairedClient,
  }));
}

function readPage(body: unknown): RelayPage | null {
  if (!isRecord(body)) return null;
  const { epoch, items, head, gap } = body;
  // More items than a page may hold make the whole page unreadable. The items themselves are not
  // looked at here; `mapInboundPage` does that one by one.
  if (!isCount(epoch) || !Array.isArray(items) || items.length > MAX_INBOUND_PAGE || !isCount(head))
    return null;
  // A gap that is missing, incomplete or upside down is left out, and the page still counts.
  const { from, to } = isRecord(gap) ? gap : {};
  return { epoch, items, head, ...(isCount(from) && isCount(to) && from <= to && { gap: { from, to } }) };
}

function readAcked(body: unknown): { acked: number } | null {
  return isRecord(body) && isCount(body['acked']) ? { acked: body['acked'] } : null;
}

function readPosted(body: unknown): { relaySeq: number; duplicate: boolean } | null {
  if (!isRecord(body) || !isCount(body['relaySeq'])) return null;
  return { relaySeq: body['relaySeq'], duplicate: body['duplicate'] === true };
}

/**
 * Unlike in `isCreateConnectionResponse`, a token that is not text is dropped and the rest of the
 * answer kept.
 */
function readRepaired(body: unknown): { pairingCode: string; token?: string; epoch: number } | null {
  const { pairingCode, token, epoch } = isRecord(body) ? body : {};
  if (!isText(pairingCode) || !isCount(epoch)) return null;
  return { pairingCode, epoch, ...(isText(token) && { token }) };
}
