/*
 * Makes, tests, repairs and ends connections to outside agents, keeping the stored record and the
 * remote side in step. A new connection is checked by `prepare`, written by the store and then
 * made remotely by `connectRemote`, which takes the stored side back when the remote side fails.
 * Moving an agent to another connection uses the same two methods, with a pending row in between.
 * Calls on an existing connection go through `ask`, which checks availability, waits for the
 * request budget, limits the time and turns failures into errors for the caller. Whatever lets an
 * agent in ends in `expectAgent`, which wakes the inbound pump and may ask the agent for its first
 * answer.
 */
import {
  type AgentVendor,
  type ConnectionInput,
  type ConnectionState,
  isConnectorCallable,
  isOneOf,
  isValidAgentName,
  type PairingPayload,
  type VerifyFact,
} from '../../../../shared/types/persistentAgents';
import {
  type AgentConnector,
  AgentNotFoundError,
  AgentNotSendableError,
  availabilityOf,
  type CallOptions,
  ConnectionNotFoundError,
  type ConnectionRow,
  type ConnectOutcome,
  ConnectorError,
  ConnectorNotRegisteredError,
  ConnectorUnavailableError,
  type ConnectRequest,
  ControlNotSupportedError,
  type CredentialReference,
  factsFor,
  InvalidAgentInputError,
  isNamedCoreError,
  type NewConnection,
  PairingNotSupportedError,
  parseCapabilities,
} from '../../orchestrator/persistentAgents';
import { callWithin, type Route, type TrafficDeps } from './connectorCalls';
import type { CredentialService } from './credentialService';
import { judgeFailure, orWarn } from './failures';
import type { InboundPump } from './inboundPump';
import type { OutboxWorker } from './outboxWorker';
import { Pairings } from './pairings';
import type { ConnectorRegistry } from './registry';
import type { RemoteRevokes } from './remoteRevokes';
import { budgetKeyFor } from './tokenBuckets';

/**
 * Limits the connect call and, counted afresh, the rollback after a failed save, so a connect that
 * goes wrong late can take about 30 seconds.
 */
const CONNECT_TIMEOUT_MS = 15_000;
const CALL_TIMEOUT_MS = 15_000;
/**
 * Spent before the call's own limit starts, so a person may wait about 5 + 15 = 20 seconds in
 * `ask`. It also serves as the retry hint when no token came free.
 */
const TOKEN_WAIT_MS = 5_000;

export interface ConnectionServiceDeps extends Omit<TrafficDeps, 'connections'> {
  registry: ConnectorRegistry;
  credentials: CredentialService;
  pump: Pick<InboundPump, 'kick' | 'noteActive'>;
  outbox: Pick<OutboxWorker, 'kick'>;
  revokes: RemoteRevokes;
}

export interface NewAgentInput {
  displayName: string;
  vendor: AgentVendor;
  handle?: string;
  githubLogin?: string;
}

/** Everything that `connectRemote` needs, checked before anything is stored. */
export interface PreparedConnection {
  connector: AgentConnector;
  row: NewConnection;
  /**
   * `connectionId` and `agent` are absent because they are known only once the row is stored;
   * `connectRemote` adds them.
   */
  request: Pick<ConnectRequest, 'input' | 'credential'>;
}

/**
 * Names the kind of call for `judgeFailure`. Connecting has a seam of its own in `toFailure`,
 * because it does not run through `ask`.
 */
type CallSeam = 'connector-verify' | 'connector-control' | 'connector-repair';

/** The life of a connection to an outside agent: how it begins, is tested and repaired, and ends. */
export class ConnectionService {
  readonly pairings: Pairings;
  /** Connections with a trace of their agent, of which the agent was asked to show more. */
  private readonly asked = new Set<string>();

  constructor(private readonly deps: ConnectionServiceDeps) {
    this.pairings = new Pairings(deps.now);
  }

  /** The answer alone has the token that lets the agent in. */
  async connect({ agent, connection }: { agent: NewAgentInput; connection: ConnectionInput }): Promise<{
    agentId: string;
    connectionId: string;
    pairing: PairingPayload | null;
  }> {
    const { store, logger } = this.deps;
    const displayName = agent.displayName.trim();
    // Checked after trimming, so " Kim " is stored as "Kim", and before `prepare`, so a bad name
    // cannot leave a newly added key behind.
    if (!isValidAgentName(displayName)) {
      throw new InvalidAgentInputError('Keep the name under 80 characters.', { field: 'displayName' });
    }
    const prepared = await this.prepare(connection, agent.vendor);
    const created = await store.createAgent({ agent: { ...agent, displayName }, connection: prepared.row });
    const { agentId, connectionId, handle } = created;
    // A failure here needs no cleanup in this method: `connectRemote` has already asked the store
    // to undo the creation before it throws.
    const pairing = await this.connectRemote(prepared, connectionId, {
      id: agentId,
      handle,
      displayName,
      vendor: agent.vendor,
    });
    logger.info('[persistent-agents] connected', { agentId, connectionId });
    return { agentId, connectionId, pairing };
  }

  /**
   * Tests a live connection by asking the connector, then stores what it said. The state in the
   * answer is what the store holds afterwards, not the connector's own words.
   */
  async verify(connectionId: string): Promise<{
    connectionId: string;
    state: ConnectionState;
    facts: VerifyFact[];
    probeQueued: boolean;
  }> {
    const { store, pump, outbox } = this.deps;
    const row = this.requireLive(connectionId);
    const outcome = await this.ask(row, 'connector-verify', ({ connector, handle }, options) =>
      connector.verify(handle, options),
    );
    // The outcome has to be stored before the workers are woken, since the probe that the outbox
    // is to send is queued by this write.
    const { probeQueued } = await store.applyVerifyOutcome(connectionId, outcome);
    pump.kick(connectionId);
    if (probeQueued) outbox.kick(row.agent_id);
    // Read from the store after the write. `probeQueued` is also true when a question from an
    // earlier call still waits, so a repeated test that queued nothing itself can report true.
    return {
      connectionId,
      state: store.getHandle(connectionId)?.state ?? 'pending',
      facts: this.factsOf(connectionId),
      probeQueued: probeQueued || store.hasQueuedProbe(connectionId),
    };
  }

  /**
   * Sends a verb such as "interrupt" to the agent. An unknown agent, a missing connection and a
   * revoked one each get their own error before the connector is touched.
   */
  async control(agentId: string, verb: string): Promise<void> {
    const { store, registry } = this.deps;
    if (!store.getAgentRow(agentId)) throw new AgentNotFoundError(agentId);
    const row = store.getCurrentConnection(agentId);
    if (!row) throw new AgentNotSendableError('no_connection');
    if (row.state === 'revoked') throw new AgentNotSendableError('revoked');
    const { capabilities } = this.connectorFor(row.connector_id).definition;
    const { descriptor } = parseCapabilities(row.capabilities_json, capabilities);
    // Two things must hold: the connector has a `control` method, and the capabilities parsed for
    // this very connection list the verb.
    const hasControl = registry.get(row.connector_id)?.control !== undefined;
    if (!hasControl || !descriptor.control.includes(verb)) throw new ControlNotSupportedError(verb);
    await this.ask(row, 'connector-control', async ({ connector, handle }, options) =>
      connector.control?.(handle, verb, options),
    );
  }

  /** Lets the agent in anew over the same connection. The answer alone has the token. */
  async repairPairing(connectionId: string): Promise<PairingPayload> {
    const row = this.requireLive(connectionId);
    const repair = this.connectorFor(row.connector_id).repairPairing;
    // Found out before `ask`, so that a connector without this method costs no token from the
    // budget.
    if (!repair) throw new PairingNotSupportedError(row.connector_id);
    const outcome = await this.ask(row, 'connector-repair', ({ connector, handle }, options) =>
      repair.call(connector, handle, options),
    );
    // Stored before the pairing is remembered or returned. If this write fails, the caller gets no
    // token that the record knows nothing about.
    await this.deps.store.applyRepair(connectionId, outcome);
    this.expectAgent(connectionId, outcome.pairing);
    return outcome.pairing;
  }

  /** Ends here at once. The other side follows as soon as it can be reached. */
  async disconnect(agentId: string): Promise<{
    connectionId: string;
    remoteRevoke: 'done' | 'pending';
    offerForgetCredentialId: string | null;
  }> {
    const { store, revokes, logger } = this.deps;
    // The stored connection ends first, so an unreachable remote side cannot keep it open here.
    const { connectionId, credentialId, lastReference } = await store.disconnectAgent(agentId);
    if (connectionId === null) throw new AgentNotSendableError('no_connection');
    // A function rather than a value, because `revokes.revoke` can change the state between the
    // two readings.
    const revokeState = () => store.getConnectionRow(connectionId)?.remote_revoke_state;
    if (revokeState() === 'pending') await revokes.revoke(connectionId);
    this.pairings.forget(connectionId);
    logger.info('[persistent-agents] disconnected', { agentId, connectionId });
    // Anything other than "done" is told as "pending". The credential is offered for forgetting
    // only if this was the last connection that referred to it.
    return {
      connectionId,
      remoteRevoke: revokeState() === 'done' ? 'done' : 'pending',
      offerForgetCredentialId: lastReference ? credentialId : null,
    };
  }

  /**
   * Ends a live connection before archiving; if that throws, the agent is not archived. Without
   * the check an agent that has no connection could not be archived, since `disconnect` throws for
   * it.
   */
  async archive(agentId: string): Promise<void> {
    const { store } = this.deps;
    if (!store.getAgentRow(agentId)) throw new AgentNotFoundError(agentId);
    const current = store.getCurrentConnection(agentId);
    if (current && current.state !== 'revoked') await this.disconnect(agentId);
    await store.archiveAgent(agentId);
  }

  /**
   * Does nothing for a connection without a stored key, such as one over a bridge, where no key
   * could have been refused. No retry time is set, so `authRetryAt` is cleared.
   */
  async onAuthFailure(connectionId: string, error: ConnectorError): Promise<void> {
    const { store } = this.deps;
    if (!store.getConnectionRow(connectionId)?.credential_id) return;
    await store.setConnectionState(connectionId, {
      state: 'auth_failed',
      errorKind: 'auth',
      lastError: error.message,
      authRetryAt: null,
      credentialStateIfAuth: 'auth_failed',
    });
  }

  /**
   * For a connection that the other side has ended. A plain string becomes the error kind with a
   * fixed text, while a `ConnectorError` brings its own kind and message. An unknown id is
   * ignored.
   */
  async onConnectionGone(connectionId: string, reason: string | ConnectorError): Promise<void> {
    const { store } = this.deps;
    if (!store.getConnectionRow(connectionId)) return;
    const [errorKind, lastError] =
      typeof reason === 'string' ? [reason, 'The remote connection is gone.'] : [reason.kind, reason.message];
    await store.setConnectionState(connectionId, { state: 'revoked', errorKind, lastError });
    this.pairings.forget(connectionId);
  }

  /** Only an answer shows that the way leads there and back, and agents answer when they are asked. */
  async onAgentSeen(connectionId: string): Promise<void> {
    if (this.asked.has(connectionId)) return;
    // Noted before the wait, so that a second trace arriving while `verify` still runs does not
    // ask again. `expectAgent` clears the note.
    this.asked.add(connectionId);
    await this.verify(connectionId);
  }

  /** Throws before anything is stored if the connection could not be made. */
  async prepare(input: ConnectionInput, vendor: AgentVendor): Promise<PreparedConnection> {
    const connector = this.connectorFor(input.connectorId);
    const { definition } = connector;
    // Stays null for anything but a bridge, and null skips the transport check below. A bridge
    // input with "relay-http" passes only if the connector's definition lists that transport.
    const transport = input.kind === 'bridge' ? input.transport : null;
    const isOffered =
      definition.kind === input.kind &&
      isOneOf(definition.vendors, vendor) &&
      (transport === null || definition.transports.includes(transport));
    if (!isOffered) {
      throw new InvalidAgentInputError(`${definition.displayName} does not reach this agent that way.`);
    }
    const availability = availabilityOf(connector);
    // Has to come before `withCredential`, which may add a new key: an unavailable connector is
    // refused while there is still nothing to store.
    if (!isConnectorCallable(availability)) throw new ConnectorUnavailableError(availability);
    // The rest, `request`, holds the input that `withCredential` gives back, in which a new secret
    // has been replaced by its id.
    const { credential, ...request } = await this.withCredential(input, connector);
    return {
      connector,
      row: {
        kind: definition.kind,
        connectorId: definition.id,
        connectorVersion: definition.version,
        transport,
        credentialId: credential?.id ?? null,
        descriptor: definition.capabilities,
      },
      request: { ...request, credential },
    };
  }

  /**
   * Makes the other side of a connection that is already stored here. When that fails, the stored side goes too.
   * Null without a pairing, also when the connection was given up meanwhile.
   */
  async connectRemote(
    { connector, request: prepared }: PreparedConnection,
    connectionId: string,
    agent: ConnectRequest['agent'],
  ): Promise<PairingPayload | null> {
    const { store } = this.deps;
    const request: ConnectRequest = { ...prepared, connectionId, agent };
    const abort = (reason: string) =>
      store.abortConnectionCreate(connectionId, reason).catch(() => undefined); // the first failure is told
    let outcome: ConnectOutcome;
    try {
      outcome = await callWithin(CONNECT_TIMEOUT_MS, (options) => connector.connect(request, options));
    } catch (error) {
      await abort('Could not create the connection');
      // No connection id is passed on, as the stored side has just been given up. A refused key is
      // therefore reported but not noted with the connection.
      const { id: connectorId, version: connectorVersion } = connector.definition;
      throw await this.toFailure(error, 'connector-connect', { connectorId, connectorVersion });
    }
    try {
      await store.completeConnectionCreate(connectionId, outcome);
    } catch (error) {
      // The remote side exists by now but could not be recorded, so the connector gets a chance to
      // undo it. The caller still receives the error from saving, whatever becomes of the
      // rollback.
      await callWithin(CONNECT_TIMEOUT_MS, async (options) =>
        connector.rollbackConnect?.(request, outcome, options),
      ).catch(() => undefined); // nobody was let in, so it ends by itself
      await abort('Could not save the connection');
      throw error;
    }
    // Read afresh, because the row can be revoked while the remote call runs, for instance by
    // `cancelSwitch`. The pairing is then neither remembered nor handed out.
    if (store.getConnectionRow(connectionId)?.state === 'revoked') return null;
    this.expectAgent(connectionId, outcome.pairing);
    return outcome.pairing;
  }

  private connectorFor(connectorId: string): AgentConnector {
    const connector = this.deps.registry.get(connectorId);
    if (connector) return connector;
    throw new ConnectorNotRegisteredError(connectorId);
  }

  /**
   * The gate for calls on an existing connection: a revoked one is refused like an agent that
   * cannot be written to, and an unknown id has its own error.
   */
  private requireLive(connectionId: string): ConnectionRow {
    const row = this.deps.store.getConnectionRow(connectionId);
    if (!row) throw new ConnectionNotFoundError(connectionId);
    if (row.state === 'revoked') throw new AgentNotSendableError('revoked');
    return row;
  }

  /**
   * Settles which stored key the connection uses and gives back an input without the secret.
   * Bridges and connectors that need no key keep their input as it is.
   */
  private async withCredential(
    input: ConnectionInput,
    { definition }: AgentConnector,
  ): Promise<{ input: ConnectionInput; credential: CredentialReference | null }> {
    const { credentialVendor } = definition;
    if (input.kind === 'bridge' || credentialVendor === null) return { input, credential: null };
    const { credentials } = this.deps;
    const { credential: chosen } = input;
    // A new key is stored first and then treated like an existing one, so everything below works
    // with an id.
    const id =
      chosen.mode === 'existing'
        ? chosen.credentialId
        : (await credentials.add(credentialVendor, chosen.label, chosen.secret)).id;
    const { version, vendor } = credentials.require(id);
    // Matters for the mode "existing", where the caller may pick any id; a new key was just added
    // under the connector's own vendor.
    if (vendor !== credentialVendor) {
      throw new InvalidAgentInputError('This key belongs to another vendor.', { field: 'credential' });
    }
    const withoutSecret: ConnectionInput = { ...input, credential: { mode: 'existing', credentialId: id } };
    return { input: withoutSecret, credential: { id, version } };
  }

  /** A call that a person waits for. */
  private async ask<Answer>(
    row: ConnectionRow,
    seam: CallSeam,
    call: (route: Route, options: CallOptions) => Promise<Answer>,
  ): Promise<Answer> {
    const { store, budget } = this.deps;
    const connector = this.connectorFor(row.connector_id);
    const handle = store.getHandle(row.id);
    if (!handle) throw new ConnectionNotFoundError(row.id);
    // Judged with the handle, so that this connection counts too. `prepare` can only judge the
    // connector, as there is no connection yet.
    const availability = availabilityOf(connector, handle);
    if (!isConnectorCallable(availability)) throw new ConnectorUnavailableError(availability);
    // Taken last, so that a call refused for another reason uses up no token.
    if (!(await budget.take(budgetKeyFor(budget, connector, handle), TOKEN_WAIT_MS))) {
      const message = 'Too many requests right now. Try again shortly.';
      throw new ConnectorError('rate_limited', message, { retryAfterMs: TOKEN_WAIT_MS });
    }
    try {
      return await callWithin(CALL_TIMEOUT_MS, (options) => call({ connector, handle }, options));
    } catch (error) {
      throw await this.toFailure(error, seam, handle, row.id);
    }
  }

  /** What the caller is told. A refused key is noted with the connection, if there is one. */
  private async toFailure(
    thrown: unknown,
    seam: CallSeam | 'connector-connect',
    connector: { connectorId: string; connectorVersion: number },
    connectionId?: string,
  ): Promise<Error> {
    // An error that already has a meaning for the caller passes unchanged; anything else is judged
    // and given a kind first.
    if (isNamedCoreError(thrown)) return thrown;
    const error = judgeFailure(thrown, seam, connector, this.deps.captureSeamError);
    // Awaited, so that the connection already shows the refused key when the caller sees the
    // error.
    if (error.kind === 'auth' && connectionId) await this.onAuthFailure(connectionId, error);
    return error;
  }

  /**
   * Runs after connecting and after a repair. The agent counts as not yet asked again, so its next
   * trace leads to a new `verify`, even if it was asked before the repair.
   */
  private expectAgent(connectionId: string, pairing: PairingPayload | null): void {
    const { pump, logger } = this.deps;
    if (pairing) this.pairings.remember(connectionId, pairing);
    this.asked.delete(connectionId);
    pump.noteActive(connectionId);
    pump.kick(connectionId);
    // Such an agent finds the question in its mailbox when it first looks. Others can only be asked once they came.
    if (pairing?.transport !== 'relay-http') return;
    // Not awaited: the person gets the pairing at once, and a failed question is only logged.
    void orWarn(logger, 'agent not asked', () => this.verify(connectionId), { connectionId });
  }

  /**
   * Looks the connector up without `connectorFor`, so that facts can still be told when it is no
   * longer registered. A missing row gives an empty list.
   */
  private factsOf(connectionId: string): VerifyFact[] {
    const { store, registry } = this.deps;
    const row = store.getConnectionRow(connectionId);
    return row ? factsFor(row, store.toHandle(row), registry.get(row.connector_id)) : [];
  }
}
