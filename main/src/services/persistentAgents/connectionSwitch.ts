import type { ConnectionInput, PairingPayload } from '../../../../shared/types/persistentAgents';
import {
  AgentNotFoundError,
  AgentNotSendableError,
  type ConnectionRow,
  ConnectorError,
  NoSwapInProgressError,
  SwapInProgressError,
  toSwapState,
  toVendor,
} from '../../orchestrator/persistentAgents';
import type { ConnectionService } from './connectionService';
import { openRoute, type TrafficDeps } from './connectorCalls';
import { orWarn } from './failures';
import type { InboundPump } from './inboundPump';
import {
  askWhatArrived,
  completeResults,
  type OutboxWorker,
  outboxBackoffMs,
  toReconcileItem,
} from './outboxWorker';
import type { ConnectorRegistry } from './registry';
import type { RemoteRevokes } from './remoteRevokes';
import { sleep } from './sleep';

const SWAP_INFLIGHT_STEPS = 60;
const SWAP_INFLIGHT_STEP_MS = 1_000;
const SWAP_RECONCILE_ROUNDS = 3;
const SWAP_RECONCILE_GAP_MS = 5_000;
const RECONCILE_BATCH = 20;
const RECONCILE_TIMEOUT_MS = 30_000;
const SWAP_REVOKE_TIMEOUT_MS = 10_000;

export interface ConnectionSwitchDeps extends Pick<TrafficDeps, 'store' | 'logger' | 'now'> {
  registry: ConnectorRegistry;
  connections: Pick<ConnectionService, 'prepare' | 'connectRemote' | 'pairings'>;
  revokes: RemoteRevokes;
  pump: Pick<InboundPump, 'kick'>;
  outbox: Pick<OutboxWorker, 'kick'>;
}

/**
 * Moves an agent to another connection. The old one stays in use until the agent has answered over the new one; then
 * what is still on its way is settled, the old access is revoked, and thread and waiting messages move. Every step is
 * stored first, so that a move goes on after a crash.
 */
export class ConnectionSwitch {
  /** By the new connection. */
  private readonly chains = new Map<string, Promise<void>>();

  constructor(private readonly deps: ConnectionSwitchDeps) {}

  /** Answers once the agent can be let in over the new connection. */
  async switchConnection({ agentId, connection }: { agentId: string; connection: ConnectionInput }): Promise<{
    agentId: string;
    connectionId: string;
    pairing: PairingPayload | null;
  }> {
    const { store, connections, logger } = this.deps;
    const agent = store.getAgentRow(agentId);
    if (!agent) throw new AgentNotFoundError(agentId);
    if (agent.archived_at !== null) throw new AgentNotSendableError('archived');
    if (!store.getCurrentConnection(agentId)) throw new AgentNotSendableError('no_connection');
    if (store.getSwapTarget(agentId)) throw new SwapInProgressError(agentId);
    const { handle, display_name: displayName } = agent;
    const vendor = toVendor(agent.vendor);
    const prepared = await connections.prepare(connection, vendor);
    const { connectionId } = await store.createPendingConnection(agentId, prepared.row);
    const pairing = await connections.connectRemote(prepared, connectionId, {
      id: agentId,
      handle,
      displayName,
      vendor,
    });
    logger.info('[persistent-agents] switch started', { agentId, connectionId });
    return { agentId, connectionId, pairing };
  }

  async cancelSwitch(agentId: string): Promise<void> {
    const { store, connections } = this.deps;
    const target = store.getSwapTarget(agentId);
    if (!target) throw new NoSwapInProgressError(agentId);
    const hasFailed = await store.failSwap(target.id, 'Switch cancelled', {
      revokeNew: true,
      fromStates: ['connecting', 'awaiting_verify'],
    });
    if (!hasFailed) throw new NoSwapInProgressError(agentId, 'The switch is already finishing.');
    connections.pairings.forget(target.id);
  }

  /** The agent has answered over the connection. Settles when the agent has moved there, if it was to. */
  async onConnectionVerified(connectionId: string): Promise<void> {
    const hasBegun = await this.deps.store.markSwapState(connectionId, 'awaiting_verify', 'fencing');
    if (hasBegun) await this.continueSwap(connectionId);
  }

  /** Goes on at the step that is stored. Never rejects. */
  continueSwap(connectionId: string): Promise<void> {
    let chain = this.chains.get(connectionId);
    if (chain) return chain;
    chain = orWarn(
      this.deps.logger,
      'swap step failed; it resumes at the next boot',
      () => this.runSwapChain(connectionId),
      { connectionId },
    ).finally(() => this.chains.delete(connectionId));
    this.chains.set(connectionId, chain);
    return chain;
  }

  /** After a start, with a move that the last run left unfinished. */
  async resumeSwap({ id, state, swap_state: swapState }: ConnectionRow): Promise<void> {
    switch (toSwapState(swapState)) {
      case null:
        return;
      case 'connecting':
        await this.deps.store.failSwap(id, 'Interrupted while connecting', {
          revokeNew: true,
          fromStates: ['connecting'],
        });
        return;
      case 'awaiting_verify':
        if (state === 'verified') await this.onConnectionVerified(id);
        return;
      default:
        await this.continueSwap(id);
    }
  }

  /** Each step ends the chain when somebody else has ended the move meanwhile. */
  private async runSwapChain(connectionId: string): Promise<void> {
    const { store } = this.deps;
    const stepOf = () => toSwapState(store.getConnectionRow(connectionId)?.swap_state ?? null);
    const replacedId = store.getConnectionRow(connectionId)?.swap_from_connection_id ?? null;
    if (stepOf() === 'fencing' && !(await store.fenceSwap(connectionId))) return;
    if (stepOf() === 'reconciling') {
      if (replacedId !== null) await this.settleOldMessages(replacedId);
      if (!(await store.markSwapState(connectionId, 'reconciling', 'revoking_remote'))) return;
    }
    if (stepOf() === 'revoking_remote') {
      if (replacedId !== null) await this.revokeOld(replacedId);
      if (!(await store.markSwapState(connectionId, 'revoking_remote', 'activating'))) return;
    }
    if (stepOf() === 'activating') await this.activate(connectionId, replacedId);
  }

  /** What was sent over the old connection must be known to have arrived or not before the new one sends. */
  private async settleOldMessages(replacedId: string): Promise<void> {
    const { store, logger, now } = this.deps;
    for (let step = 0; step < SWAP_INFLIGHT_STEPS && store.countInFlight(replacedId) > 0; step += 1) {
      await sleep(SWAP_INFLIGHT_STEP_MS);
    }
    await store.demoteInFlightToAmbiguous(replacedId);
    if (store.getConnectionRow(replacedId)?.state === 'revoked') return; // nobody can tell any more
    for (let round = 1; round <= SWAP_RECONCILE_ROUNDS; round += 1) {
      const items = store.listAmbiguous(replacedId, null, RECONCILE_BATCH).map(toReconcileItem);
      const route = items.length > 0 ? openRoute(this.deps, replacedId) : undefined;
      if (!route) return;
      try {
        const results = await askWhatArrived(route, items, RECONCILE_TIMEOUT_MS);
        await store.applyReconcile(replacedId, completeResults(items, results), (attempts) =>
          new Date(now().getTime() + outboxBackoffMs(attempts)).toISOString(),
        );
      } catch (error) {
        const kind = error instanceof ConnectorError ? error.kind : 'unexpected';
        const context = { connectionId: replacedId, kind };
        logger.warn('[persistent-agents] swap reconcile round failed', context);
      }
      const isSettled = store.listAmbiguous(replacedId, null, 1).length === 0;
      if (isSettled) return;
      if (round < SWAP_RECONCILE_ROUNDS) await sleep(SWAP_RECONCILE_GAP_MS);
    }
  }

  /** The move goes on whether it succeeds or not; it is tried again until it does. */
  private async revokeOld(replacedId: string): Promise<void> {
    const { store, revokes, now } = this.deps;
    if (store.getConnectionRow(replacedId)?.remote_revoke_state !== null) return;
    await store.beginRemoteRevoke(replacedId, now().toISOString());
    await revokes.revoke(replacedId, SWAP_REVOKE_TIMEOUT_MS);
  }

  private async activate(connectionId: string, replacedId: string | null): Promise<void> {
    const { store, connections, pump, outbox, logger } = this.deps;
    const target = store.getConnectionRow(connectionId);
    if (!target) return;
    const replaced = replacedId === null ? undefined : store.getConnectionRow(replacedId);
    const names = {
      to: this.nameOf(target),
      from: replaced ? this.nameOf(replaced) : 'the previous connection',
    };
    if (!(await store.activateSwap(connectionId, names))) return;
    if (replacedId !== null) connections.pairings.forget(replacedId);
    pump.kick(connectionId);
    outbox.kick(target.agent_id);
    logger.info('[persistent-agents] switch completed', { agentId: target.agent_id, connectionId });
  }

  private nameOf({ connector_id: connectorId }: ConnectionRow): string {
    return this.deps.registry.getDefinition(connectorId)?.displayName ?? connectorId;
  }
}
