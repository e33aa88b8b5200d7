/*
 * Works out whether requests to the relay may go out and tells the owner when the answer changes.
 * A request passes gate first and reports its outcome through the on... methods, which update the
 * failure record, the wanted protocol, the block in the budget or the account. Nothing stores the
 * status itself: it is computed from these and the clock on each call, and emit compares it with
 * what was last reported. Because time alone can change it, timers call emit when the grace period
 * or a block runs out. Budget and abort signal last for one run, from start to stop.
 */
import type { ConnectorAvailability } from '../../../../../../shared/types/persistentAgents';
import type { Environment } from '../../../../utils/spawnMarker';
import type { CloudAccountHandle } from '../../../cloud';
import { isBridgeKilled } from '../../agentSwitches';
import { BRIDGE_COPY, type BridgeCopyKey } from './copy';
import type { RelayClientHooks } from './relayClient';
import { RelayHttpError, type TransientKind } from './relayProtocol';
import { RELAY_BUDGET_CAPACITY, RELAY_BUDGET_REFILL_PER_MIN, RequestBudget } from './requestBudget';

export const BRIDGE_START_DELAY_MS = 15_000;
/** Shorter trouble is nobody's concern. */
export const OFFLINE_GRACE_MS = 120_000;

export type DoorbellState = 'off' | 'connecting' | 'open' | 'backoff' | 'unavailable' | 'paused' | 'stopped';

type DegradedReason = 'offline' | 'rate_limited' | 'relay_unavailable';
type LockReason = 'locked' | 'secrets_unavailable' | 'undecryptable';

/**
 * Judged from the kill switch and the account alone, before any trouble with the relay is looked
 * at. gate passes the state on as its error code.
 */
type Refusal =
  | { state: 'disabled'; reason: 'kill_switch' }
  | { state: 'signed_out' }
  | { state: 'locked'; reason: LockReason }
  | { state: 'needs_sign_in'; reason: string };

export type BridgeStatus =
  | Refusal
  | { state: 'needs_update'; min: number; max: number }
  | {
      state: 'degraded';
      reason: DegradedReason;
      since: string;
      retryAt: string | null;
      doorbell: DoorbellState;
    }
  | { state: 'ready'; doorbell: DoorbellState };

/**
 * The code is finer than the availability: 'blocked' and 'degraded' both appear as 'unavailable',
 * the first with a time to retry.
 */
export interface AvailabilityDetail {
  availability: ConnectorAvailability;
  code: string;
}

export type SweepReason = 'became_ready' | 'signed_in';

export interface BridgeRuntimeOptions {
  cloud: CloudAccountHandle;
  env?: Environment;
  now?: () => number;
  onStatus: (status: BridgeStatus) => void;
  /** The Bridge can be reached, so whatever waits there should be fetched. */
  onSweepRequested: (reason: SweepReason) => void;
}

const DEGRADED_BY: Record<TransientKind, DegradedReason> = {
  rate_limited: 'rate_limited',
  unavailable: 'relay_unavailable',
  server_error: 'relay_unavailable',
  bad_response: 'relay_unavailable',
  network: 'offline',
};

/** Whether the Bridge can be used on this computer. Every request to the relay asks here first and tells what came of it. */
export class BridgeRuntime implements RelayClientHooks {
  /**
   * Until the first start, budget and signal are already ended ones. Whoever uses them too early
   * is refused at once, and callers need no check for null.
   */
  budget = disposedBudget();
  private abort = abortedController();
  private isRunning = false;
  private hasDelayElapsed = false;
  private timers: { start?: NodeJS.Timeout; grace?: NodeJS.Timeout; block?: NodeJS.Timeout } = {};
  private undo: (() => void)[] = [];
  /** What the relay accepts, once it has refused this program. */
  private wantedProtocol: { min: number; max: number } | null = null;
  /**
   * The unbroken run of failures: since stays at the first one, kind follows the latest.
   */
  private failing: { since: number; kind: TransientKind } | null = null;
  private lastRevokeReason: string | null = null;
  private doorbell: DoorbellState = 'off';
  /**
   * Null until the first emit after a start, which therefore tells the status in any case but does
   * not take it for a recovery.
   */
  private reported: { key: string; isOperational: boolean } | null = null;

  constructor(private readonly options: BridgeRuntimeOptions) {}

  get signal(): AbortSignal {
    return this.abort.signal;
  }

  /** Whether anything may begin by itself. */
  get isSettled(): boolean {
    return this.isRunning && this.hasDelayElapsed;
  }

  start(): void {
    if (this.isRunning) return;
    const { cloud } = this.options;
    this.isRunning = true;
    this.reported = null;
    this.abort = new AbortController();
    // A disposed budget cannot be revived, so each run gets a new one with a full bucket and no
    // block.
    this.budget = new RequestBudget(RELAY_BUDGET_CAPACITY, RELAY_BUDGET_REFILL_PER_MIN, () => this.now());
    const onRevoked = (reason: string) => {
      this.lastRevokeReason = reason;
      this.emit();
    };
    const onSignedIn = () => this.emit('signed_in');
    const onChange = () => this.emit();
    cloud.on('revoked', onRevoked);
    cloud.on('signedIn', onSignedIn);
    cloud.on('signedOut', onChange);
    cloud.on('stateChanged', onChange);
    this.undo = [
      () => cloud.off('revoked', onRevoked),
      () => cloud.off('signedIn', onSignedIn),
      () => cloud.off('signedOut', onChange),
      () => cloud.off('stateChanged', onChange),
    ];
    this.timers.start = setTimeout(() => {
      this.hasDelayElapsed = true;
      this.emit();
      // The first emit of start has often reported an operational status already, so the emit
      // above sees no crossing and asks for nothing. The sweep held back during the delay is
      // therefore requested here.
      if (isOperational(this.status())) this.options.onSweepRequested('became_ready');
    }, BRIDGE_START_DELAY_MS).unref();
    this.emit();
  }

  stop(): void {
    // Cleared first, so that whatever the abort and the disposal below set off finds the runtime
    // stopped and emit stays silent.
    this.isRunning = false;
    this.hasDelayElapsed = false;
    for (const timer of Object.values(this.timers)) clearTimeout(timer);
    this.timers = {};
    for (const end of this.undo) end();
    this.undo = [];
    this.abort.abort();
    this.budget.dispose();
    this.wantedProtocol = null;
    this.failing = null;
  }

  setDoorbell(state: DoorbellState): void {
    this.doorbell = state;
    this.emit();
  }

  /**
   * The first match wins: refusal, then protocol, then failures. Trouble shows only after the
   * grace period: with a first failure at 0 ms the state is 'ready' at 119,999 and 'degraded' at
   * 120,000. Whether the runtime is started is not considered here; gate and availabilityDetail
   * check that themselves.
   */
  status(): BridgeStatus {
    const refusal = this.refusal();
    if (refusal) return refusal;
    if (this.wantedProtocol) return { state: 'needs_update', ...this.wantedProtocol };
    const { failing, doorbell } = this;
    if (!failing || this.now() - failing.since < OFFLINE_GRACE_MS) return { state: 'ready', doorbell };
    const since = new Date(failing.since).toISOString();
    return {
      state: 'degraded',
      reason: DEGRADED_BY[failing.kind],
      since,
      retryAt: this.blockEnd(),
      doorbell,
    };
  }

  private refusal(): Refusal | null {
    const { cloud, env = process.env } = this.options;
    if (isBridgeKilled(env)) return { state: 'disabled', reason: 'kill_switch' };
    const account = cloud.getState();
    switch (account) {
      case 'locked':
      case 'secrets_unavailable':
      case 'undecryptable':
        return { state: 'locked', reason: account };
      case 'revoked':
        // The reason is known only if the event was heard by this object; an account found revoked
        // at the start gets the general one.
        return { state: 'needs_sign_in', reason: this.lastRevokeReason ?? 'device_revoked' };
      case 'signed_out':
        return { state: 'signed_out' };
      case 'ok':
      case 'needs_update':
        // An account in 'needs_update' is no refusal as long as it has a device. The state of the
        // same name in status comes from wantedProtocol instead.
        return cloud.getDevice() ? null : { state: 'signed_out' };
    }
  }

  availability(): ConnectorAvailability {
    return this.availabilityDetail().availability;
  }

  availabilityDetail(): AvailabilityDetail {
    const say = (
      state: ConnectorAvailability['state'],
      copy: BridgeCopyKey | null,
      code: string,
      retryAt: string | null = null,
    ) => ({ availability: { state, message: copy && BRIDGE_COPY[copy], retryAt }, code });
    const status = this.status();
    if (!this.isRunning || status.state === 'disabled') return say('disabled', 'disabled', 'disabled');
    switch (status.state) {
      case 'signed_out':
        return say('signed_out', 'signed_out', 'signed_out');
      case 'locked':
        return say('locked', status.reason, 'locked');
      case 'needs_sign_in':
        return say('device_revoked', 'needs_sign_in', 'needs_sign_in');
      case 'needs_update':
        return say('needs_update', 'needs_update', 'needs_update');
    }
    // A success clears failing but leaves the block in the budget, so a block can outlast its
    // cause; it is then put down to the rate limit.
    const reason = this.failing ? DEGRADED_BY[this.failing.kind] : 'rate_limited';
    const retryAt = this.blockEnd();
    // Unlike status, this does not wait for the grace period. After a rate limit of 30 seconds the
    // status is still 'ready', while the availability is 'unavailable' with retryAt at once.
    if (retryAt) return say('unavailable', reason, 'blocked', retryAt);
    return status.state === 'degraded' ? say('unavailable', reason, 'degraded') : say('ok', null, 'ok');
  }

  private blockEnd(): string | null {
    const end = this.budget.blockedUntil();
    return end > 0 ? new Date(end).toISOString() : null;
  }

  // ---- what requests ask and tell

  gate(kind: 'normal' | 'probe'): { ok: true } | { ok: false; error: RelayHttpError } {
    const refuse = (code: string) => ({ ok: false as const, error: new RelayHttpError(0, code, 'paused') });
    if (!this.isRunning) return refuse('stopped');
    const refusal = this.refusal();
    if (refusal) return refuse(refusal.state);
    // A probe may pass, because within a run only a success clears wantedProtocol. If probes were
    // refused too, the state would last until the next start.
    if (this.wantedProtocol && kind === 'normal') return refuse('needs_update');
    const blockedUntil = this.budget.blockedUntil();
    if (blockedUntil === 0) return { ok: true };
    const cause = this.failing?.kind === 'unavailable' ? 'unavailable' : 'rate_limited';
    // What is left of the block, not its full length: 10 seconds into a block of 30, the caller is
    // told 20,000 ms.
    const retryAfterMs = blockedUntil - this.now();
    return { ok: false, error: new RelayHttpError(0, cause, cause, { retryAfterMs }) };
  }

  onTransientFailure(kind: TransientKind, retryAfterMs: number): void {
    if (!this.isRunning) return;
    // Keeping the first since lets the grace period run out under repeated failures; starting it
    // anew each time would hide lasting trouble.
    this.failing = { since: this.failing?.since ?? this.now(), kind };
    // These two kinds hold back the requests of everybody through the budget. The others merely
    // count towards the grace period.
    if (kind === 'rate_limited' || kind === 'unavailable') {
      const waitMs = Math.max(0, retryAfterMs);
      this.budget.blockUntil(this.now() + waitMs);
      clearTimeout(this.timers.block);
      // The extra millisecond keeps the timer off the very edge, where the block could still be in
      // force and emit would find nothing new.
      this.timers.block = setTimeout(() => this.emit(), waitMs + 1).unref();
    }
    const graceMs = Math.max(0, this.failing.since + OFFLINE_GRACE_MS - this.now());
    // One timer serves the whole run of failures, since its end does not move: failures at 0 and
    // 50,000 ms both lead to 120,000.
    this.timers.grace ??= setTimeout(() => this.emit(), graceMs).unref();
    this.emit();
  }

  onRelaySuccess(): void {
    this.failing = null;
    this.wantedProtocol = null;
    clearTimeout(this.timers.grace);
    // Removed as well as cleared, or the ??= in onTransientFailure would set no timer for the next
    // run of failures.
    delete this.timers.grace;
    this.emit();
  }

  onUpdateRequired(min: number, max: number): void {
    this.wantedProtocol = { min, max };
    this.emit();
  }

  /** Said of the device that had asked. Meanwhile somebody may have signed in anew. */
  onUnauthorized(kind: 'device_revoked' | 'unauthorized', deviceId: string): void {
    const { cloud } = this.options;
    if (cloud.getDevice()?.deviceId === deviceId) cloud.markRevoked(kind);
  }

  private emit(reason?: 'signed_in'): void {
    if (!this.isRunning) return;
    const status = this.status();
    // The availability belongs to the key because a block can begin or end while the status stays
    // 'ready'.
    const key = JSON.stringify([status, this.availability()]);
    const before = this.reported;
    const now = { key, isOperational: isOperational(status) };
    // Stored before the callbacks, which may lead back into emit and must then be compared with
    // the new state.
    this.reported = now;
    if (before?.key !== key) this.options.onStatus(status);
    if (!this.hasDelayElapsed || !now.isOperational) return;
    // A sign-in asks for a sweep even if the status is unchanged. Otherwise it takes a crossing
    // from not operational to operational; going from 'degraded' to 'ready' is none.
    if (reason === 'signed_in') this.options.onSweepRequested('signed_in');
    else if (before && !before.isOperational) this.options.onSweepRequested('became_ready');
  }

  private now(): number {
    return (this.options.now ?? Date.now)();
  }
}

/** Requests go out in these states. */
export function isOperational({ state }: BridgeStatus): boolean {
  return state === 'ready' || state === 'degraded';
}

function abortedController(): AbortController {
  const controller = new AbortController();
  controller.abort();
  return controller;
}

function disposedBudget(): RequestBudget {
  const budget = new RequestBudget(RELAY_BUDGET_CAPACITY, RELAY_BUDGET_REFILL_PER_MIN);
  budget.dispose();
  return budget;
}
