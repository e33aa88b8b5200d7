/*
 * Gives the stored agents, connections, threads and keys one entry point, and decides which queue
 * a write joins. A write method wraps a function of a sibling module and hands it to the shared
 * `StoreWriter`, which calls it with a `StoreWrite` once its turn comes. Changes to an agent and
 * to its connections are brought under the same agent id, so they cannot overlap. Reads skip the
 * queues and query the database at once, so a row read earlier may be outdated when a later write
 * runs.
 */
import type {
  CapabilityDescriptor,
  CredentialState,
  SwapState,
} from '../../../../shared/types/persistentAgents';
import * as connections from './connections';
import type {
  ConnectOutcome,
  InboundBatch,
  ReconcileResult,
  RepairOutcome,
  VerifyOutcome,
} from './connector';
import * as credentials from './credentials';
import * as directory from './directory';
import { applyInboundBatch } from './inbound';
import * as lookups from './lookups';
import * as messages from './messages';
import type { ConnectionRow } from './rows';
import { type StoreWrite, StoreWriter, type StoreWriterDeps } from './storeWrite';
import * as swaps from './swaps';

// No id of an agent looks like these.
const ALL_AGENTS = '*';
/**
 * Both values are used as ordinary queue keys. A write under one of them waits for others with the
 * same key, not for those queued under the id of a single agent.
 */
const CREDENTIALS = '*credentials';

/**
 * The only writer of outside agents, their connections, threads and keys. Writes about one agent run one after the
 * other, and listeners hear of each after its commit. It knows neither connectors nor the network.
 */
export class PersistentAgentStore {
  private readonly writer: StoreWriter;

  constructor(private readonly deps: StoreWriterDeps) {
    // One writer for the whole store, because the queues live inside it: with a second one, two
    // writes about the same agent could run out of turn.
    this.writer = new StoreWriter(deps);
  }

  // Agents and connections

  async createAgent({
    agent,
    connection,
  }: {
    agent: connections.NewAgent;
    connection: connections.NewConnection;
  }) {
    // Comes before an id is made or a turn is taken. As the method is async, an error thrown here
    // reaches the caller as a rejected promise.
    connections.assertHandle(agent.handle);
    // Made out here and not inside the change, because the id is also the key of the queue.
    const agentId = this.deps.newId();
    return this.ofAgent(agentId, (write) => connections.createAgent(write, agentId, agent, connection));
  }

  createPendingConnection(agentId: string, connection: connections.NewConnection) {
    // The new connection has no row yet from which its agent could be looked up, so the caller
    // names the agent.
    return this.ofAgent(agentId, (write) => connections.createPendingConnection(write, agentId, connection));
  }

  completeConnectionCreate(id: string, outcome: ConnectOutcome): Promise<void> {
    // The outcome is handed in ready made, so neither a turn nor a transaction stays open while a
    // remote side answers.
    return this.ofConnection(id, (write) => connections.completeConnectionCreate(write, id, outcome));
  }

  abortConnectionCreate(id: string, reason: string) {
    return this.ofConnection(id, (write) => connections.abortConnectionCreate(write, id, reason));
  }

  applyVerifyOutcome(id: string, outcome: VerifyOutcome) {
    return this.ofConnection(id, (write) => connections.applyVerifyOutcome(write, id, outcome));
  }

  applyRepair(id: string, outcome: RepairOutcome): Promise<void> {
    return this.ofConnection(id, (write) => connections.applyRepair(write, id, outcome));
  }

  refreshDescriptor(id: string, descriptor: CapabilityDescriptor, version: number): Promise<void> {
    return this.ofConnection(id, (write) => connections.refreshDescriptor(write, id, descriptor, version));
  }

  patchRemote(id: string, patch: Record<string, unknown>): Promise<void> {
    return this.ofConnection(id, (write) => connections.patchRemote(write, id, patch));
  }

  setConnectionState(id: string, patch: connections.ConnectionPatch): Promise<void> {
    return this.ofConnection(id, (write) => connections.setConnectionState(write, id, patch));
  }

  markStale(now: Date): Promise<string[]> {
    // Not bound to one agent, so the ids it resolves to may belong to several.
    return this.writer.write(ALL_AGENTS, (write) => connections.markStale(write, now));
  }

  beginRemoteRevoke(id: string, nextAt: string): Promise<void> {
    return this.ofConnection(id, (write) => connections.beginRemoteRevoke(write, id, nextAt));
  }

  recordRemoteRevoke(id: string, attempt: connections.RevokeAttempt): Promise<void> {
    return this.ofConnection(id, (write) => connections.recordRemoteRevoke(write, id, attempt));
  }

  disconnectAgent(agentId: string) {
    return this.ofAgent(agentId, (write) => connections.disconnectAgent(write, agentId));
  }

  archiveAgent(agentId: string): Promise<void> {
    return this.ofAgent(agentId, (write) => connections.archiveAgent(write, agentId));
  }

  /**
   * Reads are arrow functions held in fields, so they keep their `this` when passed on as
   * callbacks. They return directly, without a promise.
   */
  getAgentRow = (id: string) => lookups.getAgentRow(this.deps.db, id);
  getConnectionRow = (id: string) => lookups.getConnectionRow(this.deps.db, id);
  getCurrentConnection = (agentId: string) => lookups.getCurrentConnection(this.deps.db, agentId);
  getSwapTarget = (agentId: string) => lookups.getSwapTarget(this.deps.db, agentId);
  listRevokeDue = (now: Date) => directory.listRevokeDue(this.deps.db, now);
  listUnfinishedConnections = () => directory.listUnfinishedConnections(this.deps.db);
  listConnectionsForConnector = (id: string) => directory.listConnectionsForConnector(this.deps.db, id);

  // The move to another connection. False when somebody else has moved it on before.

  markSwapState(id: string, from: SwapState, to: SwapState): Promise<boolean> {
    // In the swap methods `id` is the connection the agent is moving to, not the one it leaves.
    // Both sides of the move are changed in the queue of that agent.
    return this.ofConnection(id, (write) => swaps.markSwapState(write, id, from, to));
  }

  fenceSwap(id: string): Promise<boolean> {
    return this.ofConnection(id, (write) => swaps.fenceSwap(write, id));
  }

  failSwap(
    id: string,
    reason: string,
    options: { revokeNew: boolean; fromStates: readonly SwapState[] },
  ): Promise<boolean> {
    // `fromStates` limits the states in which the swap may still be failed. In another state
    // nothing is written and the result is false.
    return this.ofConnection(id, (write) => swaps.failSwap(write, id, reason, options));
  }

  activateSwap(id: string, names: { from: string; to: string }): Promise<boolean> {
    // The names serve only the note left in the thread; they do not choose the connections.
    return this.ofConnection(id, (write) => swaps.activateSwap(write, id, names));
  }

  // Threads

  enqueueOutbound(agentId: string, message: messages.NewOutbound) {
    return this.ofAgent(agentId, (write) => messages.enqueueOutbound(write, agentId, message));
  }

  /** With `connectionIds`, only over these. */
  claimOutbound(agentId: string, now: Date, connectionIds?: readonly string[]) {
    // Claiming goes through the queue of the agent, so of two callers the second sees what the
    // first has already committed.
    return this.ofAgent(agentId, (write) => messages.claimOutbound(write, agentId, now, connectionIds));
  }

  settleOutbound(agentId: string, messageId: string, settlement: messages.SendSettlement): Promise<void> {
    // The agent only picks the queue here, and the change gets the message id alone. Pass the
    // agent the message belongs to, or the order with its other writes is lost.
    return this.ofAgent(agentId, (write) => messages.settleOutbound(write, messageId, settlement));
  }

  requeueInFlightAsAmbiguous(): Promise<number> {
    return this.writer.write(ALL_AGENTS, messages.requeueInFlightAsAmbiguous);
  }

  demoteInFlightToAmbiguous(connectionId: string): Promise<number> {
    // Shares a queue with `claimOutbound` and `settleOutbound` of the same agent, so it runs
    // before or after such a write and not in the middle of one.
    return this.ofConnection(connectionId, (write) =>
      messages.demoteInFlightToAmbiguous(write, connectionId),
    );
  }

  applyReconcile(
    connectionId: string,
    results: readonly ReconcileResult[],
    nextAt: (attempts: number) => string,
  ): Promise<void> {
    // `nextAt` has to give its text straight away, as the transaction is open while the change
    // runs.
    return this.ofConnection(connectionId, (write) =>
      messages.applyReconcile(write, connectionId, results, nextAt),
    );
  }

  endWaitsOf(connectionId: string): Promise<boolean> {
    return this.ofConnection(connectionId, (write) => messages.endWaitsOf(write, connectionId));
  }

  /** `expectedRelayEpoch` is that of the handle the page was pulled with, also when it is null. */
  applyInboundBatch(
    connectionId: string,
    batch: InboundBatch,
    options?: { expectedRelayEpoch?: number | null },
  ) {
    // The options are passed on untouched, so an epoch that was left out can still be told from
    // one that is null.
    return this.ofConnection(connectionId, (write) => applyInboundBatch(write, connectionId, batch, options));
  }

  markThreadRead(agentId: string, upToMessageId?: string | null) {
    return this.ofAgent(agentId, (write) => messages.markThreadRead(write, agentId, upToMessageId));
  }

  getThreadPage = (agentId: string, before: string | null, limit: number) =>
    messages.getThreadPage(this.deps.db, agentId, before, limit);
  unreadCount = (agentId: string) => messages.unreadCount(this.deps.db, agentId);
  countInFlight = (connectionId: string) => messages.countInFlight(this.deps.db, connectionId);
  hasQueuedProbe = (connectionId: string) => messages.hasQueuedProbe(this.deps.db, connectionId);
  listAmbiguous = (connectionId: string, now: Date | null, limit: number) =>
    messages.listAmbiguous(this.deps.db, connectionId, now, limit);
  listAgentsWithDueOutbound = (now: Date) => messages.listAgentsWithDueOutbound(this.deps.db, now);
  listConnectionsWithDue = (agentId: string, now: Date) =>
    messages.listConnectionsWithDue(this.deps.db, agentId, now);
  listPumpTargets = () => directory.listPumpTargets(this.deps.db);

  // Keys

  insertCredential(credential: credentials.NewCredential): Promise<{ id: string }> {
    // Key writes share one queue whichever key they concern, since a key is not tied to one agent.
    return this.ofCredentials((write) => credentials.insertCredential(write, credential));
  }

  rotateCredential(id: string, cipher: Buffer, fingerprint: string) {
    return this.ofCredentials((write) => credentials.rotateCredential(write, id, cipher, fingerprint));
  }

  setCredentialState(id: string, state: CredentialState, lastError: string | null): Promise<void> {
    return this.ofCredentials((write) => credentials.setCredentialState(write, id, state, lastError));
  }

  forgetCredential(id: string, detach: boolean): Promise<credentials.ForgetResult> {
    return this.ofCredentials((write) => credentials.forgetCredential(write, id, detach));
  }

  getCredentialRow = (id: string) => credentials.getCredentialRow(this.deps.db, id);
  listCredentialRows = () => credentials.listCredentialRows(this.deps.db);
  listCredentialReferenceRows = (id: string | null) =>
    credentials.listCredentialReferenceRows(this.deps.db, id);

  // Lists

  listAgentsWithConnections = (includeArchived: boolean) =>
    directory.listAgentsWithConnections(this.deps.db, includeArchived);
  listHandleRows = (connectorId: string) => directory.listHandleRows(this.deps.db, connectorId);
  /** The connection as its connector sees it. */
  toHandle = (connection: ConnectionRow) => directory.toHandle(this.deps.db, connection);
  getHandle = (connectionId: string) => {
    // A missing row is returned as it is, without building a handle, so callers have to expect no
    // result.
    const row = this.getConnectionRow(connectionId);
    return row && this.toHandle(row);
  };
  listActivity = (agentId: string, scope: string | null, limit: number) =>
    directory.listActivity(this.deps.db, agentId, scope, limit);
  listUsage = (agentId: string) => directory.listUsage(this.deps.db, agentId);

  /** Activity that is too old to be of interest. */
  deleteActivityBefore(time: Date): Promise<number> {
    // The change takes only `db` and tells nothing, so listeners do not hear of this removal.
    return this.writer.write(ALL_AGENTS, ({ db }) => directory.deleteActivityBefore(db, time));
  }

  private ofAgent<Result>(agentId: string, change: (write: StoreWrite) => Result): Promise<Result> {
    return this.writer.write(agentId, change);
  }

  /**
   * The agent is looked up when the method is called, not when the turn comes. For a connection
   * `c1` of agent `a1` the key is `a1`, the same as in `ofAgent`, so both kinds of write line up.
   * An unknown `c9` is queued under `c9` itself. This relies on a connection staying with its
   * agent.
   */
  private ofConnection<Result>(id: string, change: (write: StoreWrite) => Result): Promise<Result> {
    // One that is gone has no agent. The change itself finds out what that means.
    return this.writer.write(this.getConnectionRow(id)?.agent_id ?? id, change);
  }

  private ofCredentials<Result>(change: (write: StoreWrite) => Result): Promise<Result> {
    return this.writer.write(CREDENTIALS, change);
  }
}
