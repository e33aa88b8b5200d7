import {
  asConnectorError,
  type ConnectorError,
  isCallable,
  type RevokeAttempt,
} from '../../orchestrator/persistentAgents';
import { callWithin, type TrafficDeps } from './connectorCalls';
import { orWarn } from './failures';
import type { InboundPump } from './inboundPump';

const REVOKE_TIMEOUT_MS = 15_000;
const DRAIN_BUDGET_MS = 20_000;
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const REVOKE_BACKOFF_MS = [MINUTE_MS / 2, 2 * MINUTE_MS, 10 * MINUTE_MS, HOUR_MS, 6 * HOUR_MS];
const REVOKE_MAX_ATTEMPTS = 20;
/** After a refusal that says nothing about the connection itself. */
const REVOKE_PAUSED_RETRY_MS = 10 * MINUTE_MS;
const REVOKE_MISSING_CONNECTOR_RETRY_MS = 6 * HOUR_MS;

export interface RemoteRevokesDeps
  extends Pick<TrafficDeps, 'store' | 'registry' | 'logger' | 'now' | 'isRunning'> {
  pump: Pick<InboundPump, 'drainNow'>;
}

export type RevokeOutcome = 'revoked' | 'missingConnector' | ConnectorError;

/** Takes away the access of agents that the user has disconnected, and tries again for days until that is done. */
export class RemoteRevokes {
  private readonly running = new Map<string, Promise<void>>();
  private isRetrying = false;

  constructor(private readonly deps: RemoteRevokesDeps) {}

  /** One attempt. What came of it is stored, so this never rejects. */
  revoke(connectionId: string, timeoutMs = REVOKE_TIMEOUT_MS): Promise<void> {
    const running = this.running.get(connectionId);
    if (running) return running;
    const { store, logger, now } = this.deps;
    const attempt = orWarn(
      logger,
      'revoke retry failed',
      async () => {
        const outcome = await this.revokeOnce(connectionId, timeoutMs);
        const failedBefore = store.getConnectionRow(connectionId)?.remote_revoke_attempts ?? 0;
        await store.recordRemoteRevoke(connectionId, judgeRevoke(outcome, failedBefore, now()));
      },
      { connectionId },
    ).finally(() => this.running.delete(connectionId));
    this.running.set(connectionId, attempt);
    return attempt;
  }

  /** Everything that is due, one after the other. */
  async runRevokeRetries(): Promise<void> {
    if (this.isRetrying) return;
    this.isRetrying = true;
    try {
      for (const { id } of this.deps.store.listRevokeDue(this.deps.now())) {
        if (this.deps.isRunning()) await this.revoke(id);
      }
    } finally {
      this.isRetrying = false;
    }
  }

  private async revokeOnce(connectionId: string, timeoutMs: number): Promise<RevokeOutcome> {
    const { store, registry, pump } = this.deps;
    const handle = store.getHandle(connectionId);
    const connector = handle && registry.get(handle.connectorId);
    if (!connector) return 'missingConnector';
    // What the agent has said until now is kept. One that goes on without end loses its access all the same.
    if (isCallable(connector, handle)) {
      await callWithin(DRAIN_BUDGET_MS, ({ signal }) => pump.drainNow(connectionId, { signal }));
    }
    try {
      await callWithin(timeoutMs, (options) => connector.disconnect(handle, options));
      return 'revoked';
    } catch (error) {
      return asConnectorError(error);
    }
  }
}

/** What is stored of an attempt. `failedBefore` counts the failures until now. */
export function judgeRevoke(outcome: RevokeOutcome, failedBefore: number, now: Date): RevokeAttempt {
  const after = (waitMs: number) => new Date(now.getTime() + waitMs).toISOString();
  if (outcome === 'revoked') return { ok: true };
  if (outcome === 'missingConnector') {
    const nextAt = after(REVOKE_MISSING_CONNECTOR_RETRY_MS);
    return { ok: false, error: 'Connector disabled', nextAt, countAttempt: false };
  }
  const { kind, message: error, retryAfterMs } = outcome;
  if (kind === 'paused' || kind === 'device_auth' || kind === 'upgrade_required') {
    return { ok: false, error, nextAt: after(REVOKE_PAUSED_RETRY_MS), countAttempt: false };
  }
  if (failedBefore + 1 >= REVOKE_MAX_ATTEMPTS) return { ok: false, error, nextAt: null };
  const backoffMs = REVOKE_BACKOFF_MS[failedBefore] ?? REVOKE_BACKOFF_MS.at(-1)!;
  return { ok: false, error, nextAt: after(Math.max(backoffMs, retryAfterMs ?? 0)) };
}
