/*
 * Carries messages between stored connections and the relay, and turns the relay's answers and
 * errors into what the connector interface promises. Calls on a connection first go through the
 * availability check, which weighs the account's state, then whether the connection's record can
 * be read, then whether it belongs to the signed-in account. Pulls and repairs of one relay
 * connection also stand in a common line and check again when their turn comes, since the account
 * may have changed while they waited. The connector stores nothing itself: changes leave as
 * patches, cursors and facts in the results or through the `report` callbacks. In memory it keeps
 * only the lines, the last acknowledged positions and which unreadable records it has reported.
 */
import { setTimeout as wait } from 'node:timers/promises';
import {
  type BridgeTransport,
  type ConnectorAvailability,
  isConnectorCallable,
  isOneOf,
  isValidLink,
  type PairingPayload,
  PERSISTENT_AGENT_MAX_LINKS,
  type VerifyFact,
  vendorAppName,
} from '../../../../../../shared/types/persistentAgents';
import type { LoggerLike } from '../../../../../../shared/types/seams';
import {
  type AgentConnector,
  type CallOptions,
  type ConnectionHandle,
  type ConnectOutcome,
  ConnectorError,
  type ConnectRequest,
  type InboundBatch,
  type OutboundMessage,
  type ReconcileItem,
  type ReconcileResult,
  type RepairOutcome,
  type SendReceipt,
  type VerifyOutcome,
} from '../../../../orchestrator/persistentAgents';
import { raceAbort } from '../../../../utils/deadline';
import type { CloudAccountHandle } from '../../../cloud';
import type { CaptureSeamError } from '../../connectorWiring';
import { BRIDGE_COPY } from './copy';
import { mapInboundPage } from './inbound';
import { buildHttpInstructionBrief } from './instructionBrief';
import type { RelayClient, RelayConnectionSummary } from './relayClient';
import {
  type BridgeOperation,
  isRelayHttpError,
  MAX_MESSAGE_BYTES,
  PAIRING_TTL_MS,
  toConnectorError,
} from './relayProtocol';
import {
  BRIDGE_DEFINITION,
  BRIDGE_PROBE_TEXT,
  type BridgeRemoteV1,
  bridgeRemoteMatchesAccount,
  encodeBridgeCursor,
  type PairedClient,
  parseAckToken,
  parseBridgeCursor,
  parseBridgeRemote,
  samePairedClient,
  sanitizeClientName,
  sanitizePairedClient,
} from './remote';
import type { AvailabilityDetail, BridgeRuntime } from './runtime';

/** A code that is about to end is not worth showing. */
const PAIRING_DISPLAY_SAFETY_MS = 5_000;
/**
 * Allows 1 to 128 word characters, dots, colons and hyphens. The prefixes `rcpt:` and `sys:` are
 * shut out only at the start: `rcpt:7` is refused, while `my-rcpt:7` passes.
 */
const BRIDGE_ENVELOPE_ID_RE = /^(?!rcpt:|sys:)[\w.:-]{1,128}$/;
const REVOKE_ATTEMPTS = 2;
const REVOKE_PAUSE_MS = 1_000;

export interface BridgeConnectorDeps {
  runtime: BridgeRuntime;
  relay: RelayClient;
  cloud: CloudAccountHandle;
  logger: LoggerLike;
  captureSeamError: CaptureSeamError;
  reportRemotePatch: (connectionId: string, patch: Record<string, unknown>) => Promise<void>;
  /**
   * The result is `unknown` because callers here do not wait for it.
   */
  reportConnectionGone: (connectionId: string, reason: string) => unknown;
  now?: () => number;
}

/**
 * The part that the answers to creating and to repairing have in common, so that one function can
 * build the pairing from either.
 */
interface Issued {
  pairingCode: string;
  token?: string;
}

/** Reaches agents through the relay. While the Bridge cannot be used, nothing here makes a request. */
export class BridgeConnector implements AgentConnector {
  readonly definition = BRIDGE_DEFINITION;
  /** By relay id, the end of the line of those that read or repair a connection. */
  private readonly lines = new Map<string, Promise<unknown>>();
  /**
   * By relay id, the furthest position the relay has confirmed. It spares repeated requests and
   * may be lost at any time: the worst that follows is one more acknowledgement.
   */
  private readonly lastAcked = new Map<string, { epoch: number; upTo: number }>();
  /**
   * Connection ids whose record could not be read. Nothing is ever removed, so each is reported
   * once in the life of this connector.
   */
  private readonly toldUnreadable = new Set<string>();

  constructor(private readonly deps: BridgeConnectorDeps) {}

  availability(handle?: ConnectionHandle): ConnectorAvailability {
    return this.availabilityFor(handle).availability;
  }

  /**
   * The account's own state wins over anything about the connection, so while the Bridge is paused
   * a connection shows that reason and its record is not even parsed.
   */
  private availabilityFor(handle?: ConnectionHandle): AvailabilityDetail {
    const { runtime, cloud, captureSeamError } = this.deps;
    const ofAccount = runtime.availabilityDetail();
    if (!handle || !isConnectorCallable(ofAccount.availability)) return ofAccount;
    const remote = parseBridgeRemote(handle.remote);
    const refuse = (state: 'disabled' | 'other_account', code: 'invalid_remote' | 'other_account') => ({
      availability: { state, message: BRIDGE_COPY[code], retryAt: null },
      code,
    });
    if (!remote) {
      // Availability is asked before nearly every call, so without this check a single bad record
      // would be reported over and over.
      if (!this.toldUnreadable.has(handle.connectionId)) {
        this.toldUnreadable.add(handle.connectionId);
        const tags = { connectorId: 'bridge', relayCode: 'invalid_remote' };
        captureSeamError('relay-drain', new Error('Bridge connection record is unreadable'), tags);
      }
      return refuse('disabled', 'invalid_remote');
    }
    // The relay knows connections by account. Asked as somebody else, it would call this one
    // unknown, and a working connection would be taken for gone.
    return bridgeRemoteMatchesAccount(remote, cloud.getDevice())
      ? ofAccount
      : refuse('other_account', 'other_account');
  }

  /**
   * Throws `paused` before any request is made, which is why `maybeDelivered` can be false without
   * doubt.
   */
  private requireCallable(handle?: ConnectionHandle): void {
    const { availability, code } = this.availabilityFor(handle);
    if (isConnectorCallable(availability)) return;
    const { message, retryAt } = availability;
    // A `retryAt` 30 seconds ahead gives 30,000, one that has passed gives 0, and none gives null,
    // which leaves the wait to the caller.
    const retryAfterMs = retryAt ? Math.max(0, Date.parse(retryAt) - this.now()) : null;
    const facts = { code, retryAfterMs, maybeDelivered: false };
    throw new ConnectorError('paused', message ?? 'The Bridge is paused.', facts);
  }

  private requireRemote(handle: ConnectionHandle): BridgeRemoteV1 {
    this.requireCallable(handle);
    return parseBridgeRemote(handle.remote)!; // what cannot be read is not callable
  }

  async connect(
    { connectionId, agent, input }: ConnectRequest,
    { signal }: CallOptions,
  ): Promise<ConnectOutcome> {
    // Called without a handle, since there is no connection yet: only the state of the account
    // counts.
    this.requireCallable();
    // Read before the request, so that the record names the account that was signed in when the
    // connection was asked for.
    const device = this.deps.cloud.getDevice();
    if (input.kind !== 'bridge' || !device)
      throw new ConnectorError('invalid', 'This is no Bridge connection');
    const { transport, label } = input;
    const request = { transport, ...(label && { label }) };
    const created = await asOperation('connect', this.deps.relay.createConnection(request, { signal }));
    const { connectionId: relayConnectionId, mcpUrl, httpBase, token } = created;
    // An agent on `relay-http` has no other way in than this token. The relay has already made the
    // connection, so it is revoked before the error goes out; otherwise it would stay there unused
    // and unknown here.
    if (transport === 'relay-http' && !token) {
      await this.revokeOnce(relayConnectionId, signal);
      throw this.missingToken('connect');
    }
    // One moment serves both the record and the end of the code's life, so the two cannot
    // disagree.
    const issuedAt = this.now();
    // The null fields are milestones that have not happened yet; `factsOf` shows them as steps
    // still waited for.
    const remote: BridgeRemoteV1 = {
      ...{ v: 1, origin: device.origin, accountId: device.accountId, relayConnectionId, transport },
      ...{ label: label ?? null, mcpUrl, httpBase, pairingIssuedAt: new Date(issuedAt).toISOString() },
      ...{ pairedClient: null, pairCalledAt: null, firstInboundAt: null, firstPickupAt: null },
      relayState: 'active',
    };
    // Cursor and epoch stay null until there is something to continue from; `pull` hands a null
    // cursor to the parser like any other.
    return {
      ...{
        remoteId: relayConnectionId,
        remote: { ...remote },
        transport,
        inboundCursor: null,
        relayEpoch: null,
      },
      pairing: pairingPayload(connectionId, remote, created, agent.handle, issuedAt),
      facts: factsOf(remote, { vendor: agent.vendor, state: 'pending' }),
    };
  }

  async rollbackConnect(
    _request: ConnectRequest,
    { remote, remoteId }: ConnectOutcome,
    { signal }: CallOptions,
  ): Promise<void> {
    // The id in the record comes first, and the separate one helps out when the record cannot be
    // read. With neither there is nothing to revoke.
    const relayId = parseBridgeRemote(remote)?.relayConnectionId ?? remoteId;
    if (relayId) await this.revokeOnce(relayId, signal);
  }

  /**
   * Never rejects. It runs while another failure is being handled, and an error from here would
   * hide that one.
   */
  private async revokeOnce(relayId: string, signal: AbortSignal): Promise<void> {
    try {
      await this.deps.relay.revoke(relayId, { signal });
    } catch (error) {
      const about = { relay: relayId.slice(0, 10), kind: kindOf(error) };
      this.deps.logger.info('[bridge] rollback revoke failed', about);
    }
    this.forget(relayId);
  }

  /**
   * Does not declare the connection verified. It returns what is known and, where useful, a probe
   * message; the agent's answer to it has to come later as ordinary traffic.
   */
  async verify(handle: ConnectionHandle, { signal }: CallOptions): Promise<VerifyOutcome> {
    const remote = this.requireRemote(handle);
    // A failed or unreadable list throws here, so a missing entry below means that the relay
    // really answered without it.
    const listed = await asOperation('verify', this.deps.relay.listConnections({ signal }));
    const entry = listed.find(({ id }) => id === remote.relayConnectionId);
    const gone = this.goneReason(entry);
    if (gone) {
      // The loss is both reported, so that it can be kept, and thrown, so that whoever asked for
      // this check learns of it under the same code.
      this.deps.reportConnectionGone(handle.connectionId, gone);
      const isRevoked = gone === 'relay_revoked';
      const message = `Bridge connection ${isRevoked ? 'revoked' : 'not found'} on the relay`;
      throw new ConnectorError(isRevoked ? 'revoked' : 'not_found', message, { code: gone });
    }
    const change = this.newPairedClient(remote, entry!);
    // The facts have to show a client reported just now, although the patch that stores it has not
    // been applied yet.
    const known = { ...remote, ...(change && { pairedClient: change.pairedClient }) };
    // On `relay-mcp` nobody can pick up a probe before a client has paired. On `relay-http` the
    // token is enough, so the probe may wait in the mailbox from the start.
    const isProbed = remote.transport === 'relay-http' || known.pairedClient !== null;
    return {
      facts: factsOf(known, handle),
      ...(change && { remotePatch: { ...change } }),
      ...(isProbed && handle.state !== 'verified' && { probe: { body: BRIDGE_PROBE_TEXT } }),
    };
  }

  /**
   * Expects an entry looked up in a list that was fully read. Undefined counts as proof that the
   * relay has no such connection, so never pass it after a failed request.
   */
  private goneReason(entry: RelayConnectionSummary | undefined): 'relay_not_found' | 'relay_revoked' | null {
    if (!entry) return 'relay_not_found';
    return entry.state === 'revoked' ? 'relay_revoked' : null;
  }

  /** Null when there is nothing new, or nothing that may be kept. */
  private newPairedClient(
    { pairedClient, relayConnectionId }: BridgeRemoteV1,
    entry: RelayConnectionSummary,
  ): { pairedClient: PairedClient | null } | null {
    // The result is wrapped to tell two cases apart: null means leave the record alone, while `{
    // pairedClient: null }` means that a client known before is no longer reported.
    const reported = sanitizePairedClient(entry.pairedClient);
    if (!reported.ok) {
      const relay = relayConnectionId.slice(0, 10);
      this.deps.logger.debug('[bridge] pairedClient dropped (invalid redirect host)', { relay });
      return null;
    }
    return samePairedClient(reported.value, pairedClient) ? null : { pairedClient: reported.value };
  }

  /**
   * Works from the stored record alone, without a request, so it also answers while the Bridge is
   * paused.
   */
  describeFacts(handle: ConnectionHandle): VerifyFact[] {
    const remote = parseBridgeRemote(handle.remote);
    return remote ? factsOf(remote, handle) : [];
  }

  async pull(
    handle: ConnectionHandle,
    storedCursor: string | null,
    { signal }: CallOptions,
  ): Promise<InboundBatch> {
    // The first check comes before joining the line, so a connection that cannot be used fails at
    // once and does not wait behind others.
    const { relayConnectionId } = this.requireRemote(handle);
    return this.inLine(relayConnectionId, signal, async () => {
      const remote = this.requireRemote(handle); // somebody else may have signed in meanwhile
      // The stored cursor gives the epoch and the last sequence number seen: with epoch 2 and
      // sequence 5, the relay is asked for what follows 5 in epoch 2.
      const { cursor: requested } = parseBridgeCursor(storedCursor);
      const query = { epoch: requested.epoch, after: requested.seq };
      const page = await asOperation(
        'pull',
        this.deps.relay.pullInbound(relayConnectionId, query, { signal }),
      );
      const { batch, skipped } = mapInboundPage({ page, requested, remote, nowMs: this.now() });
      // An unreadable envelope is logged and left out, and the rest of the page still goes on;
      // thrown here, it would hold up the messages beside it.
      for (const defect of skipped) {
        const about = { connectionId: handle.connectionId, defect };
        this.deps.logger.warn('[bridge] an envelope cannot be read', about);
      }
      return batch;
    });
  }

  /** Never rejects: what is not acknowledged comes again and is recognised. */
  async acknowledge(handle: ConnectionHandle, token: string, { signal }: CallOptions): Promise<void> {
    // A token or record that cannot be read ends this quietly, as does a paused Bridge, because an
    // acknowledgement is only a courtesy to the relay.
    const position = parseAckToken(token);
    const relayId = parseBridgeRemote(handle.remote)?.relayConnectionId;
    if (!position || !relayId || !isConnectorCallable(this.availability(handle))) return;
    const acked = this.lastAcked.get(relayId);
    // After epoch 3 up to 12, tokens for 9 or 12 are skipped and 13 is sent. A different epoch is
    // sent whatever its number, since numbers can only be compared within one epoch.
    if (acked?.epoch === position.epoch && position.upTo <= acked.upTo) return;
    try {
      await this.deps.relay.ack(relayId, position, { signal });
      // Noted only once the relay has taken it, so that the same token is sent again after a
      // failure.
      this.lastAcked.set(relayId, position);
    } catch (error) {
      this.deps.logger.debug('[bridge] a page is not acknowledged', { kind: kindOf(error) });
    }
  }

  async send(
    handle: ConnectionHandle,
    message: OutboundMessage,
    { signal }: CallOptions,
  ): Promise<SendReceipt> {
    // Sends do not stand in line with pulls and repairs, so a slow pull does not hold up a
    // message.
    return this.post(this.requireRemote(handle), message, 'send', signal);
  }

  private async post(
    { relayConnectionId }: BridgeRemoteV1,
    message: Pick<OutboundMessage, 'id' | 'kind' | 'body' | 'links'>,
    operation: 'send' | 'reconcile',
    signal: AbortSignal,
  ): Promise<SendReceipt> {
    // Comes before the request, so a message that can never be accepted does not reach the relay,
    // and its error can say for certain that nothing was delivered.
    validateOutbound(message);
    const { id, kind, body, links } = message;
    // The local message id travels along. Posting the same message again under it is what
    // `reconcile` relies on.
    const posted = this.deps.relay.postOutbound(relayConnectionId, { id, kind, body, links }, { signal });
    const { relaySeq, duplicate } = await asOperation(operation, posted);
    // The local time at which the answer came, not a time told by the relay.
    const acceptedAt = new Date(this.now()).toISOString();
    return { state: 'on_bridge', acceptedAt, remoteEventId: id, remoteOutSeq: relaySeq, duplicate };
  }

  /** Sent once more under the same id, a message arrives once. */
  async reconcile(
    handle: ConnectionHandle,
    items: ReconcileItem[],
    _since: string,
    { signal }: CallOptions,
  ): Promise<ReconcileResult[]> {
    const results: ReconcileResult[] = [];
    for (const { messageId, ...message } of items) {
      // Checked for each item, because every post takes time and the account may change between
      // two of them.
      const remote = this.requireRemote(handle);
      try {
        const receipt = await this.post(remote, { id: messageId, ...message }, 'reconcile', signal);
        results.push({ messageId, outcome: 'found', receipt });
      } catch (error) {
        // Only `invalid` settles an item as `not_found`. Any other error ends the whole call and
        // drops the results so far, which does no harm: the items already posted keep their ids
        // and can be posted again.
        if (!(error instanceof ConnectorError && error.kind === 'invalid')) throw error;
        results.push({ messageId, outcome: 'not_found' });
      }
    }
    return results;
  }

  async repairPairing(handle: ConnectionHandle, { signal }: CallOptions): Promise<RepairOutcome> {
    const { relayConnectionId, transport } = this.requireRemote(handle);
    // A repair starts a new epoch, so it must not run beside a pull that is still reading the old
    // one.
    return this.inLine(relayConnectionId, signal, async () => {
      const remote = this.requireRemote(handle);
      const repaired = await asOperation('repair', this.deps.relay.repair(relayConnectionId, { signal }));
      if (transport === 'relay-http' && !repaired.token) throw this.missingToken('repair');
      // The position belongs to the old epoch and says nothing about the new one.
      this.lastAcked.delete(relayConnectionId);
      const issuedAt = this.now();
      const pairingIssuedAt = new Date(issuedAt).toISOString();
      // Whoever was paired has lost access, so the steps tied to the old pairing are cleared
      // together with it. The new cursor stands at sequence 0 of the new epoch, so reading starts
      // with its first message.
      return {
        pairing: pairingPayload(handle.connectionId, remote, repaired, handle.agentHandle, issuedAt),
        remotePatch: { pairedClient: null, pairCalledAt: null, firstPickupAt: null, pairingIssuedAt },
        relayEpoch: repaired.epoch,
        inboundCursor: encodeBridgeCursor({ epoch: repaired.epoch, seq: 0 }),
      };
    });
  }

  /**
   * Reports the fault and returns the error without throwing it, so that the `throw` stays visible
   * at the caller and the compiler knows a token is there afterwards.
   */
  private missingToken(operation: 'connect' | 'repair'): ConnectorError {
    const tags = { connectorId: 'bridge', relayCode: 'missing_token' };
    const fault = new Error(`Bridge relay-http ${operation} returned no token`);
    this.deps.captureSeamError('connector-verify', fault, tags);
    return new ConnectorError('permanent', `Bridge ${operation} failed (missing_token)`, {
      code: 'missing_token',
    });
  }

  /** Also with a record that cannot be read: the agent's access has to end all the same. */
  async disconnect(handle: ConnectionHandle, { signal }: CallOptions): Promise<void> {
    const remote = parseBridgeRemote(handle.remote);
    // The separate id is used when the record is unreadable. In that case only the account's state
    // is checked in the loop, as the record cannot tell whose connection it is.
    const relayId = remote?.relayConnectionId ?? handle.remoteId;
    for (let attempt = 1; ; attempt++) {
      // Each time: to another account the connection is unknown, which would read as done.
      this.requireCallable(remote ? handle : undefined);
      // Without any id there is nothing to end at the relay, and the call counts as done.
      if (!relayId) return;
      try {
        await this.deps.relay.revoke(relayId, { signal });
        break;
      } catch (error) {
        // A connection that is already unknown or revoked is the very state wanted here. This also
        // covers a first attempt that succeeded but whose answer was lost.
        const isGone = isRelayHttpError(error) && ['not_found', 'revoked'].includes(error.kind);
        if (isGone) break;
        // The first failure leads to a pause of one second and a second attempt; the second
        // failure is final.
        if (attempt === REVOKE_ATTEMPTS) throw toConnectorError(error, 'disconnect');
        // With `ref: false` the pause does not keep the process alive. If the signal ends it
        // early, the relay's error is thrown in place of the abort, because it tells why the
        // access could not be ended.
        await wait(REVOKE_PAUSE_MS, undefined, { signal, ref: false }).catch(() => {
          throw toConnectorError(error, 'disconnect');
        });
      }
    }
    this.forget(relayId);
  }

  async refreshConnections(handles: ConnectionHandle[], signal?: AbortSignal): Promise<void> {
    const { runtime, relay, cloud, logger, reportConnectionGone, reportRemotePatch } = this.deps;
    if (runtime.status().state !== 'ready') return;
    // Connections of another account are left out before the comparison. They would be missing
    // from this account's list and would all be reported as gone.
    const own = handles.flatMap((handle) => {
      const remote = parseBridgeRemote(handle.remote);
      return remote && bridgeRemoteMatchesAccount(remote, cloud.getDevice()) ? [{ handle, remote }] : [];
    });
    if (own.length === 0) return;
    try {
      // One request serves all the handles. If it fails, the outer `catch` is reached before any
      // connection has been judged.
      const listed = new Map((await relay.listConnections({ signal })).map((entry) => [entry.id, entry]));
      for (const { handle, remote } of own) {
        const entry = listed.get(remote.relayConnectionId);
        const gone = this.goneReason(entry);
        const change = gone ? null : this.newPairedClient(remote, entry!);
        if (gone) reportConnectionGone(handle.connectionId, gone);
        else if (change) {
          // Has its own `catch`, so that one patch that cannot be stored does not keep the
          // remaining connections from being looked at.
          await reportRemotePatch(handle.connectionId, { ...change }).catch((error) => {
            const about = { connectionId: handle.connectionId, error: nameOf(error) };
            logger.warn('[bridge] reportRemotePatch failed', about);
          });
        }
      }
    } catch (error) {
      // Only logged: a list that could not be fetched says nothing about any connection, and a
      // later refresh can ask again.
      logger.debug('[bridge] connections refresh failed', { kind: kindOf(error) });
    }
  }

  private forget(relayId: string): void {
    this.lastAcked.delete(relayId);
  }

  /**
   * One after the other in the order they came. Whoever gives up keeps its place, so that nobody behind it starts
   * beside one that is still at work.
   */
  private async inLine<Result>(
    relayId: string,
    signal: AbortSignal,
    work: () => Promise<Result>,
  ): Promise<Result> {
    // Never rejects, because what is stored in `lines` is built from promises that only resolve. A
    // failure of one piece of work therefore does not reach the next in line.
    const before = this.lines.get(relayId) ?? Promise.resolve();
    let leave = () => {};
    const own = new Promise<void>((resolve) => {
      leave = resolve;
    });
    // A place is over when everybody before it has finished and its owner has left. Say A works, B
    // waits and C stands behind B: if B gives up, C still waits for A.
    const end = before.then(() => own);
    // No `await` comes before this, so the order of the calls is the order of the line.
    this.lines.set(relayId, end);
    void end.then(() => {
      // Only the last in line removes the entry. Were an earlier one to do it, a newcomer would
      // find no line and start beside those still in it.
      if (this.lines.get(relayId) === end) this.lines.delete(relayId);
    });
    try {
      // The signal ends only the waiting here. The work has not begun, so nothing can have been
      // delivered and the call may simply be repeated.
      await raceAbort(before, signal).catch(() => {
        const facts = { code: 'timeout', maybeDelivered: false };
        throw new ConnectorError('retryable', 'Bridge call timed out', facts);
      });
      // The `await` matters: without it `finally` would free the place while the work was still
      // running.
      return await work();
    } finally {
      leave();
    }
  }

  private now(): number {
    return (this.deps.now ?? Date.now)();
  }
}

/**
 * Takes a call that has already been started and changes only its failure, so that callers see
 * connector errors that name the operation.
 */
async function asOperation<Result>(operation: BridgeOperation, call: Promise<Result>): Promise<Result> {
  try {
    return await call;
  } catch (error) {
    throw toConnectorError(error, operation);
  }
}

function validateOutbound({
  id,
  kind,
  body,
  links,
}: Pick<OutboundMessage, 'id' | 'kind' | 'body' | 'links'>): void {
  // Throws, so the checks below stop at the first rule that is broken.
  const refuse = (message: string, code: string) => {
    throw new ConnectorError('invalid', `Bridge message ${message}`, { code, maybeDelivered: false });
  };
  if (!BRIDGE_ENVELOPE_ID_RE.test(id)) refuse('id is not allowed', 'invalid_message_id');
  if (!isOneOf(['text', 'brief'], kind)) refuse('kind is not supported', 'unsupported_kind');
  if (links.length > PERSISTENT_AGENT_MAX_LINKS || !links.every(isValidLink))
    refuse('links are not allowed', 'invalid_links');
  // Counts UTF-8 bytes and not characters, links included: a body of "é" with a link of 20 ASCII
  // characters makes 22. A message of exactly the limit still passes.
  const size = [body, ...links].reduce((sum, text) => sum + Buffer.byteLength(text), 0);
  if (size > MAX_MESSAGE_BYTES) refuse('is too large', 'message_too_large');
}

/**
 * Gives out either a code or a token, never both: `relay-mcp` is paired by code, `relay-http` by a
 * token that is written into the instructions.
 */
function pairingPayload(
  connectionId: string,
  { transport, mcpUrl, httpBase }: Pick<BridgeRemoteV1, 'transport' | 'mcpUrl' | 'httpBase'>,
  { pairingCode, token }: Issued,
  handle: string,
  issuedAtMs: number,
): PairingPayload {
  const isByCode = transport === 'relay-mcp';
  // Shown as ending five seconds early, so that a code read off at the last moment still has some
  // time to be used.
  const expiresAt = new Date(issuedAtMs + PAIRING_TTL_MS - PAIRING_DISPLAY_SAFETY_MS).toISOString();
  const oneTimeToken = isByCode ? null : (token ?? null);
  return {
    ...{ kind: 'bridge', connectionId, transport, mcpUrl, httpBase, oneTimeToken },
    pairingCode: isByCode ? pairingCode : null,
    pairingExpiresAt: isByCode ? expiresAt : null,
    instructionBrief: oneTimeToken && buildHttpInstructionBrief({ httpBase, token: oneTimeToken, handle }),
  };
}

/**
 * Builds the list of steps from the record's timestamps, in the order in which they are expected
 * to happen. A `relay-http` connection whose first call has come, but which has picked up nothing
 * and is still pending, gives done, done, waiting, waiting.
 */
function factsOf(
  remote: BridgeRemoteV1,
  { vendor, state }: Pick<ConnectionHandle, 'vendor' | 'state'>,
): VerifyFact[] {
  const done = (key: string, label: string, at: string | null): VerifyFact => ({
    key,
    label,
    at,
    status: 'done',
  });
  // The timestamp decides both the status and the wording. Where null is passed for it, the
  // finished label is never shown and may be empty.
  const step = (key: string, at: string | null, label: string, waiting: string): VerifyFact =>
    at ? done(key, label, at) : { key, label: waiting, at: null, status: 'waiting' };
  const { pairingIssuedAt, pairedClient, pairCalledAt, firstInboundAt, firstPickupAt } = remote;
  // Functions and not ready lists, so that only the steps of the connection's own transport are
  // built.
  const byTransport: Record<BridgeTransport, () => VerifyFact[]> = {
    'relay-mcp': () => [
      done('pairing-issued', 'Pairing code issued', pairingIssuedAt),
      pairedClient
        ? pairedFact(pairedClient)
        : step('paired', null, '', `Waiting for ${vendorAppName(vendor)} to sign in with the code…`),
      step(
        'pair-called',
        pairCalledAt,
        'Connector confirmed the pairing',
        'Waiting for the connector to confirm the pairing…',
      ),
    ],
    'relay-http': () => [
      done('token-issued', 'Token issued', pairingIssuedAt),
      step('first-call', firstInboundAt, 'First call received', 'Waiting for its first call to the mailbox…'),
    ],
  };
  // The round trip follows the connection's state and not a timestamp, so it is shown as done
  // without a time.
  return [
    ...byTransport[remote.transport](),
    step('picked-up', firstPickupAt, 'Picked up a message', 'Waiting for it to pick up a message…'),
    state === 'verified'
      ? done('round-trip', 'Round trip verified', null)
      : step('round-trip', null, '', 'Waiting for its first reply…'),
  ];
}

function pairedFact({ name, redirectHost, pairedAt }: PairedClient): VerifyFact {
  // Zero, negative and non-finite times become null, as `toISOString` throws on a date that is not
  // valid.
  const at = Number.isFinite(pairedAt) && pairedAt > 0 ? new Date(pairedAt).toISOString() : null;
  // A name of which nothing is left after cleaning is replaced by the redirect host, so the step
  // always has something to show.
  const subject = { name: sanitizeClientName(name) ?? redirectHost, host: redirectHost };
  return { key: 'paired', label: 'Paired with', at, status: 'done', subject };
}

/**
 * The logs get only the kind of a relay error, or `unknown` for anything else, and not its
 * message.
 */
function kindOf(error: unknown): string {
  return isRelayHttpError(error) ? error.kind : 'unknown';
}

function nameOf(error: unknown): string {
  return error instanceof Error ? error.name : 'unknown';
}
