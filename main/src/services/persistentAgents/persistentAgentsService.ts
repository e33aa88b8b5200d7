/*
 * Answers calls about outside agents, either from the store or by handing them to the service that
 * does the work. The reads are synchronous and also answer while the feature is off; the async
 * methods call guard first, which rejects unless status reports `running`. Where the store is
 * asked about one agent, requireAgent comes first, so an unknown id ends in an error. Sending
 * stores the message before the pump and the outbox hear of it. No state is kept here beyond the
 * deps.
 */
import {
  isValidLink,
  PERSISTENT_AGENT_MAX_LINKS,
  PERSISTENT_AGENT_MAX_MESSAGE_BYTES,
  type PersistentAgentsStatus,
} from '../../../../shared/types/persistentAgents';
import {
  AgentNotFoundError,
  AgentNotSendableError,
  type AgentRow,
  availabilityOf,
  buildActivityView,
  buildAgentViews,
  buildCredentialView,
  buildThreadMessageView,
  buildUsageView,
  InvalidAgentInputError,
  type PersistentAgentStore,
  PersistentAgentsDisabledError,
} from '../../orchestrator/persistentAgents';
import type { PersistentAgentsFacade } from '../../orchestrator/rpc/contracts/persistentAgents';
import { isBridgeKilled, isPersistentAgentsKilled } from './agentSwitches';
import type { ConnectionService } from './connectionService';
import type { ConnectionSwitch } from './connectionSwitch';
import type { CredentialService } from './credentialService';
import type { InboundPump } from './inboundPump';
import type { OutboxWorker } from './outboxWorker';
import type { ConnectorRegistry } from './registry';

const MAX_THREAD_PAGE = 200;
const MAX_ACTIVITY_PAGE = 500;

export interface PersistentAgentsServiceDeps {
  store: PersistentAgentStore;
  registry: ConnectorRegistry;
  connections: ConnectionService;
  switches: ConnectionSwitch;
  credentials: CredentialService;
  pump: Pick<InboundPump, 'noteOutbound'>;
  outbox: Pick<OutboxWorker, 'kick'>;
  now: () => Date;
  /** Whether this build has the feature. */
  isAvailable: () => boolean;
  /** What the user has chosen. */
  isConfigEnabled: () => boolean;
  /**
   * Decides `running` together with the kill switch. The two answers above are reported beside it
   * and not checked by guard.
   */
  isEnabled: () => boolean;
}

type Facade = PersistentAgentsFacade;

/** The user's outside agents, for the page. */
export class PersistentAgentsService implements Facade {
  constructor(private readonly deps: PersistentAgentsServiceDeps) {}

  status(): PersistentAgentsStatus {
    // These are called detached from deps, so they must not rely on `this`. They are asked anew on
    // each call, so guard follows a changed setting at once.
    const { isAvailable, isConfigEnabled, isEnabled } = this.deps;
    const enabled = isEnabled();
    const killed = isPersistentAgentsKilled();
    return {
      devBuild: isAvailable(),
      configEnabled: isConfigEnabled(),
      enabled,
      killed,
      running: enabled && !killed,
      bridgeDisabled: isBridgeKilled(),
    };
  }

  listConnectors(): ReturnType<Facade['listConnectors']> {
    const { registry } = this.deps;
    // Asking for the availability makes a connector that does not exist yet, so listing can run
    // factories. One that could not be made is still listed.
    return registry
      .list()
      .map((definition) => ({ definition, availability: availabilityOf(registry.get(definition.id)) }));
  }

  listAgents({ includeArchived }: { includeArchived: boolean }): ReturnType<Facade['listAgents']> {
    const { store, registry } = this.deps;
    return buildAgentViews(store.listAgentsWithConnections(includeArchived), (id) => registry.get(id));
  }

  listCredentials(): ReturnType<Facade['listCredentials']> {
    const { store } = this.deps;
    return store
      .listCredentialRows()
      .map((row) => buildCredentialView(row, store.listCredentialReferenceRows(row.id)));
  }

  getThread({ agentId, before, limit }: Parameters<Facade['getThread']>[0]): ReturnType<Facade['getThread']> {
    // Called for its error alone: an unknown agent must not look like one with an empty thread.
    this.requireAgent(agentId);
    const size = clamp(limit, MAX_THREAD_PAGE);
    const { rows, hasMore } = this.deps.store.getThreadPage(agentId, before ?? null, size);
    return { agentId, messages: rows.map(buildThreadMessageView), hasMore };
  }

  getActivity({
    agentId,
    scope,
    limit,
  }: Parameters<Facade['getActivity']>[0]): ReturnType<Facade['getActivity']> {
    this.requireAgent(agentId);
    const rows = this.deps.store.listActivity(agentId, scope ?? null, clamp(limit, MAX_ACTIVITY_PAGE));
    return rows.map(buildActivityView);
  }

  getUsage(agentId: string): ReturnType<Facade['getUsage']> {
    this.requireAgent(agentId);
    return buildUsageView(agentId, this.deps.store.listUsage(agentId));
  }

  getPairing(connectionId: string): ReturnType<Facade['getPairing']> {
    return this.deps.connections.pairings.get(connectionId);
  }

  async markRead(agentId: string, messageId?: string): ReturnType<Facade['markRead']> {
    this.guard();
    this.requireAgent(agentId);
    return this.deps.store.markThreadRead(agentId, messageId);
  }

  /** Answers once the message is stored. It leaves as soon as it can. */
  async send({ agentId, text, links = [] }: Parameters<Facade['send']>[0]): ReturnType<Facade['send']> {
    this.guard();
    // Archived agents still have a row, so requireAgent lets them through and sending has to
    // refuse them itself.
    if (this.requireAgent(agentId).archived_at !== null) throw new AgentNotSendableError('archived');
    this.checkMessage(agentId, text, links);
    const { store, pump, outbox, now } = this.deps;
    // Must finish before the two calls below. If storing rejects, neither the pump nor the outbox
    // is told of a message that is not there.
    const sent = await store.enqueueOutbound(agentId, { kind: 'text', body: text, links });
    pump.noteOutbound(agentId, now().getTime());
    // Not awaited for a delivery: the caller gets what the store returned, whatever becomes of the
    // sending.
    outbox.kick(agentId);
    return sent;
  }

  async connect(input: Parameters<Facade['connect']>[0]): ReturnType<Facade['connect']> {
    this.guard();
    return this.deps.connections.connect(input);
  }

  async switchConnection(
    input: Parameters<Facade['switchConnection']>[0],
  ): ReturnType<Facade['switchConnection']> {
    this.guard();
    return this.deps.switches.switchConnection(input);
  }

  async cancelSwitch(agentId: string): Promise<void> {
    this.guard();
    await this.deps.switches.cancelSwitch(agentId);
  }

  async verify(connectionId: string): ReturnType<Facade['verify']> {
    this.guard();
    return this.deps.connections.verify(connectionId);
  }

  async repairPairing(connectionId: string): ReturnType<Facade['repairPairing']> {
    this.guard();
    return this.deps.connections.repairPairing(connectionId);
  }

  async disconnect(agentId: string): ReturnType<Facade['disconnect']> {
    this.guard();
    return this.deps.connections.disconnect(agentId);
  }

  async archiveAgent(agentId: string): Promise<void> {
    this.guard();
    await this.deps.connections.archive(agentId);
  }

  async control(agentId: string, verb: string): Promise<void> {
    this.guard();
    await this.deps.connections.control(agentId, verb);
  }

  async addCredential({
    vendor,
    label,
    secret,
  }: Parameters<Facade['addCredential']>[0]): ReturnType<Facade['addCredential']> {
    this.guard();
    return this.deps.credentials.add(vendor, label, secret);
  }

  async rotateCredential({
    id,
    secret,
  }: Parameters<Facade['rotateCredential']>[0]): ReturnType<Facade['rotateCredential']> {
    this.guard();
    return this.deps.credentials.rotate(id, secret);
  }

  async forgetCredential({
    id,
    detach,
  }: Parameters<Facade['forgetCredential']>[0]): ReturnType<Facade['forgetCredential']> {
    this.guard();
    return this.deps.credentials.forget(id, detach);
  }

  /**
   * Relies on being called inside async methods, where its throw becomes a rejected promise.
   */
  private guard(): void {
    if (!this.status().running) throw new PersistentAgentsDisabledError();
  }

  private requireAgent(agentId: string): AgentRow {
    const agent = this.deps.store.getAgentRow(agentId);
    if (agent) return agent;
    throw new AgentNotFoundError(agentId);
  }

  /**
   * Checks for empty text, then size, then links, and throws at the first that fails. Nothing has
   * been stored by then.
   */
  private checkMessage(agentId: string, text: string, links: readonly string[]): void {
    const { store, registry } = this.deps;
    const current = store.getCurrentConnection(agentId);
    // The limits come from the definition, so no connector is made for this check. An agent whose
    // connector has no definition gets the shared maxima.
    const { maxMessageBytes, maxLinks } = registry.getDefinition(current?.connector_id ?? '')?.limits ?? {
      maxMessageBytes: PERSISTENT_AGENT_MAX_MESSAGE_BYTES,
      maxLinks: PERSISTENT_AGENT_MAX_LINKS,
    };
    const field = 'text';
    if (text === '') throw new InvalidAgentInputError('Write a message first.', { reason: 'invalid', field });
    // Counts UTF-8 bytes, not characters: "é" takes two. A message of exactly the maximum passes.
    if (Buffer.byteLength(text) > maxMessageBytes) {
      const message = 'This message is too long for this agent.';
      throw new InvalidAgentInputError(message, { reason: 'too_large', field });
    }
    // One bad link refuses the whole message; none is dropped silently.
    if (links.length > maxLinks || !links.every(isValidLink)) {
      const message = 'Links must be http(s) addresses (at most 20).';
      throw new InvalidAgentInputError(message, { reason: 'invalid', field });
    }
  }
}

/**
 * Rounds down first, then keeps the result from 1 to `most`. With `most` at 200, 2.9 gives 2, 0
 * gives 1 and 900 gives 200.
 */
function clamp(limit: number, most: number): number {
  return Math.min(Math.max(Math.floor(limit), 1), most);
}
