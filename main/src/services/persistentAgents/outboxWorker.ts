import type {
  ConnectorError,
  MessageRow,
  OutboundMessage,
  ReconcileItem,
  ReconcileResult,
  SendSettlement,
} from '../../orchestrator/persistentAgents';
import { availabilityOf, parseLinks } from '../../orchestrator/persistentAgents';
import {
  callWithin,
  noteFailure,
  openRoute,
  type Route,
  rateLimitEnd,
  type TrafficDeps,
} from './connectorCalls';
import type { ConnectionAddress } from './connectorWiring';
import { judgeFailure, orWarn } from './failures';
import { budgetKeyFor } from './tokenBuckets';

const RECONCILE_BATCH = 20;
const BUDGET_WAIT_MS = 5_000;
const SEND_TIMEOUT_MS = 20_000;
/** For a message that never came to an attempt. */
const PAUSED_RETRY_MS = 30_000;
const BACKOFF_SECONDS = [5, 15, 60, 5 * 60, 15 * 60];

/** The wait after so many attempts. */
export function outboxBackoffMs(attempts: number): number {
  const step = Math.min(Math.max(attempts, 1), BACKOFF_SECONDS.length) - 1;
  return BACKOFF_SECONDS[step]! * 1_000;
}

/**
 * Delivers what waits for agents. The messages of one agent leave in order, one at a time. When nobody knows whether
 * one has arrived, the other side is asked before anything more is sent.
 */
export class OutboxWorker {
  /** What runs for each agent. */
  private readonly chains = new Map<string, Promise<void>>();
  /** Agents for whom there is more to do than the present pass has seen. */
  private readonly rerun = new Set<string>();
  private recovered: Promise<unknown> | undefined;

  constructor(private readonly deps: TrafficDeps) {}

  /** Sends nothing before `recovered` has settled: what the last run left half done comes first. */
  start(recovered: Promise<unknown> = Promise.resolve()): void {
    this.recovered = recovered.catch(() => undefined); // whoever began it has told
  }

  /** What is on its way may still arrive. */
  stop(): void {
    this.recovered = undefined;
  }

  /** Once what is being sent has ended. */
  async settled(): Promise<void> {
    await Promise.all(this.chains.values());
  }

  /** Goes on with every agent for whom something is due. */
  sweep(): void {
    if (!this.isSending()) return;
    const { store, logger, now } = this.deps;
    void orWarn(logger, 'outbox sweep failed', () => {
      for (const agentId of store.listAgentsWithDueOutbound(now())) this.kick(agentId);
    });
  }

  kick(agentId: string): void {
    void this.kickAndWait(agentId);
  }

  /** Settles once there is nothing more to do for the agent now. Never rejects. */
  kickAndWait(agentId: string): Promise<void> {
    let chain = this.chains.get(agentId);
    if (chain) {
      this.rerun.add(agentId);
      return chain;
    }
    chain = this.runChain(agentId);
    this.chains.set(agentId, chain);
    return chain;
  }

  /** The connection works again, so its messages do not sit out the waits that grew while it was away. */
  async resume({
    connectionId,
    agentId,
  }: Pick<ConnectionAddress, 'connectionId' | 'agentId'>): Promise<void> {
    if (await this.deps.store.endWaitsOf(connectionId)) this.kick(agentId);
  }

  /** Finds out what has become of messages that may have arrived over the connection. */
  async reconcileConnection(connectionId: string): Promise<void> {
    const { store, budget, captureSeamError, now } = this.deps;
    const route = openRoute(this.deps, connectionId);
    const inDoubt = route ? store.listAmbiguous(connectionId, now(), RECONCILE_BATCH) : [];
    if (!route || inDoubt.length === 0) return;
    const budgetKey = budgetKeyFor(budget, route.connector, route.handle);
    let affordable = 0;
    while (affordable < inDoubt.length && (await budget.take(budgetKey, BUDGET_WAIT_MS))) affordable += 1;
    if (affordable === 0) return;
    const items = inDoubt.slice(0, affordable).map(toReconcileItem);
    let results: ReconcileResult[] = [];
    try {
      results = await askWhatArrived(route, items, SEND_TIMEOUT_MS);
    } catch (error) {
      judgeFailure(error, 'connector-send', route.handle, captureSeamError);
    }
    await store.applyReconcile(connectionId, completeResults(items, results), (attempts) =>
      new Date(now().getTime() + outboxBackoffMs(attempts)).toISOString(),
    );
  }

  private isSending(): boolean {
    return this.recovered !== undefined && this.deps.isRunning();
  }

  private async runChain(agentId: string): Promise<void> {
    await this.recovered;
    do {
      this.rerun.delete(agentId);
      if (!this.isSending()) break;
      await orWarn(this.deps.logger, 'outbox run failed', () => this.run(agentId), { agentId });
    } while (this.rerun.has(agentId));
    this.chains.delete(agentId); // in the same step as the last look, or a kick between the two would be lost
  }

  private async run(agentId: string): Promise<void> {
    const { store, now } = this.deps;
    for (const id of store.listConnectionsWithDue(agentId, now())) await this.reconcileConnection(id);
    while (this.isSending()) {
      // Each message goes over its own connection, and waits while that one cannot be used.
      const routes = new Map(
        store.listConnectionsWithDue(agentId, now()).flatMap((id) => {
          const route = openRoute(this.deps, id);
          return route ? [[id, route]] : [];
        }),
      );
      const message = await store.claimOutbound(agentId, now(), [...routes.keys()]);
      const route = message && routes.get(message.connection_id);
      if (!route) return;
      await store.settleOutbound(agentId, message.id, await this.send(route, message));
    }
  }

  /** Never rejects: the answer says what has become of the message. */
  private async send(route: Route, message: MessageRow): Promise<SendSettlement> {
    const { budget, captureSeamError, now } = this.deps;
    const { handle, connector } = route;
    const pausedUntil = () => new Date(now().getTime() + PAUSED_RETRY_MS).toISOString();
    try {
      if (!(await budget.take(budgetKeyFor(budget, connector, handle), BUDGET_WAIT_MS))) {
        return { state: 'queued', nextAttemptAt: pausedUntil(), error: null, takesBackAttempt: true };
      }
      return await callWithin(SEND_TIMEOUT_MS, (options) =>
        connector.send(handle, toOutboundMessage(message), options),
      );
    } catch (thrown) {
      const error = judgeFailure(thrown, 'connector-send', handle, captureSeamError);
      await noteFailure(this.deps, handle.connectionId, error);
      const retryAt = availabilityOf(connector, handle).retryAt ?? pausedUntil();
      return judgeFailedSend(error, message.send_attempts, now(), retryAt);
    }
  }
}

/** What becomes of a message that its connector did not take. `attempts` counts this one. */
export function judgeFailedSend(
  error: ConnectorError,
  attempts: number,
  now: Date,
  /** When a connector that was paused may be asked again. */
  retryAt: string,
): SendSettlement {
  const { kind, message, maybeDelivered } = error;
  const nextAttemptAt = new Date(now.getTime() + outboxBackoffMs(attempts)).toISOString();
  switch (kind) {
    case 'paused':
      return { state: 'queued', nextAttemptAt: retryAt, error: message, takesBackAttempt: true };
    case 'rate_limited':
      return { state: 'queued', nextAttemptAt: rateLimitEnd(error, now).toISOString(), error: message };
    // It waits for the connection to come back, or for the next one.
    case 'not_found':
    case 'revoked':
    case 'auth':
    case 'device_auth':
    case 'upgrade_required':
      return { state: 'queued', nextAttemptAt, error: message };
    case 'invalid':
      return { state: 'failed', error: message };
    default:
      if (maybeDelivered) return { state: 'ambiguous', nextAttemptAt, error: message };
      return kind === 'permanent'
        ? { state: 'failed', error: message }
        : { state: 'queued', nextAttemptAt, error: message };
  }
}

/** The oldest item comes first. */
export function askWhatArrived(
  { handle, connector }: Route,
  items: ReconcileItem[],
  timeoutMs: number,
): Promise<ReconcileResult[]> {
  const since = items[0]?.createdAt ?? '';
  return callWithin(timeoutMs, (options) => connector.reconcile(handle, items, since, options));
}

/** Of what the connector says nothing about, nothing is known. */
export function completeResults(
  items: readonly ReconcileItem[],
  results: readonly ReconcileResult[],
): ReconcileResult[] {
  return items.map(
    ({ messageId }) =>
      results.find((result) => result.messageId === messageId) ?? { messageId, outcome: 'unknown' },
  );
}

export function toReconcileItem(row: MessageRow): ReconcileItem {
  return {
    messageId: row.id,
    contentHash: row.content_hash ?? '',
    createdAt: row.created_at,
    body: row.body,
    links: parseLinks(row.links_json),
    kind: row.kind === 'brief' ? 'brief' : 'text',
  };
}

function toOutboundMessage(row: MessageRow): OutboundMessage {
  const { messageId: id, ...content } = toReconcileItem(row);
  return { id, ...content, isProbe: row.is_probe === 1 };
}
