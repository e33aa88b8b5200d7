/*
 * Keeps one WebSocket to the relay open while the Bridge is operational and the signed-in device
 * has connections of its own, and turns each valid frame into a kick for the local connection it
 * names. `reconcile` compares the situation with the current state and starts or ends the socket;
 * `connect` opens it, and a close or a silence leads to a backoff, a probe over HTTP or a
 * sign-out. Repeated refusals while HTTP works switch the socket off for half an hour. Each change
 * of state goes through `become`, which passes it to the runtime.
 */
import type { LoggerLike } from '../../../../../../shared/types/seams';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../../shared/utils/parsedJson';
import type { ConnectionHandle } from '../../../../orchestrator/persistentAgents';
import { type CloudAccountHandle, type CloudDevice, computeBackoffMs } from '../../../cloud';
import type { CreateDoorbellSocket, DoorbellSocket } from './doorbellSocket';
import type { RelayClient } from './relayClient';
import {
  isSafeRelayOrigin,
  RELAY_BASE_PATH,
  RELAY_PROTOCOL_HEADER,
  RELAY_PROTOCOL_VERSION,
} from './relayProtocol';
import { bridgeRemoteMatchesAccount, parseBridgeRemote } from './remote';
import { type BridgeRuntime, type DoorbellState, isOperational } from './runtime';

export const DOORBELL_CLOSE_NORMAL = 1000;
/**
 * The WebSocket standard leaves 4000 to 4999 to applications. This one is sent from here after a
 * silence; 4401 and 4410 are acted on when the relay closes with them.
 */
export const DOORBELL_CLOSE_HEARTBEAT = 4000;
export const DOORBELL_CLOSE_DEVICE_REVOKED = 4401;
export const DOORBELL_CLOSE_ACCOUNT_DELETED = 4410;
const DOORBELL_BACKOFF = { baseMs: 1_000, capMs: 60_000 };
/**
 * Counts only failures to open during which the HTTP probe succeeded; the third one disables the
 * doorbell.
 */
const DOORBELL_MAX_UNEXPLAINED_FAILURES = 3;
const DOORBELL_DISABLE_MS = 30 * 60_000;
const DOORBELL_PING_INTERVAL_MS = 30_000;
/**
 * Must stay longer than the ping interval. With pings at 30 s and 60 s after opening, a socket
 * that hears nothing is given up at 75 s.
 */
const DOORBELL_LIVENESS_TIMEOUT_MS = 75_000;
const DOORBELL_BUDGET_MAX_WAIT_MS = 30_000;
/** Its drop is no sign of trouble. */
const LONG_OPEN_MS = 5 * 60_000;
const CATCH_UP_SPREAD_MS = 900;

export interface DoorbellOptions {
  /** Null where there is no client for it. */
  createSocket: CreateDoorbellSocket | null;
  cloud: CloudAccountHandle;
  runtime: BridgeRuntime;
  relay: RelayClient;
  listHandles: () => ConnectionHandle[];
  findLocalId: (relayId: string) => string | null;
  kick: (connectionId: string) => void;
  reportConnectionGone: (connectionId: string, reason: string) => void;
  appVersion: string;
  logger: LoggerLike;
  now?: () => number;
  random?: () => number;
}

/**
 * Rings when something waits on the relay, so that it is fetched at once. Messages come without it too, only later.
 *
 * Whatever was begun for one socket carries the number of its generation, and does nothing once that has passed.
 */
export class Doorbell {
  private current: DoorbellState = 'off';
  /**
   * Raised by `connect` and `tearDown`. Async work keeps the number it began with and compares it
   * after each await.
   */
  private generation = 0;
  /**
   * `openedAt` stays null until the socket opens, which is how `onClose` tells a refused upgrade
   * from a dropped connection. `device` is the sign-in the socket was opened with, which may no
   * longer be the present one.
   */
  private socket: { socket: DoorbellSocket; device: CloudDevice; openedAt: number | null } | null = null;
  /**
   * Feeds the backoff. Opening does not reset it; only a connection that lasted long enough or a
   * pause does, so a socket that opens and soon drops keeps waiting longer.
   */
  private attempt = 0;
  private unexplainedFailures = 0;
  private disabledUntil = 0;
  /**
   * Never reset, so the warning appears once in the life of this object even if the doorbell is
   * disabled again.
   */
  private hasWarned = false;
  /** All of the present socket, or of the wait for the next. */
  private timers: NodeJS.Timeout[] = [];
  private liveness: NodeJS.Timeout | undefined;
  private disableTimer: NodeJS.Timeout | undefined;
  private isReconciling = false;

  constructor(private readonly options: DoorbellOptions) {}

  state(): DoorbellState {
    return this.current;
  }

  /** Opens or closes it as the situation asks. */
  reconcile(): void {
    // A stopped or paused doorbell ignores changes in the situation. The flag keeps a call that
    // comes back here while the states are being changed from acting on a half-finished step.
    if (this.current === 'stopped' || this.current === 'paused' || this.isReconciling) return;
    this.isReconciling = true;
    try {
      if (!this.options.createSocket) this.become('unavailable');
      else if (this.isDisabled()) {
        if (this.current !== 'unavailable') this.tearDown(DOORBELL_CLOSE_NORMAL, 'not needed');
        this.become('unavailable');
      } else if (this.shouldRun()) {
        // The connecting, open and backoff states are left alone, since each already has a socket
        // or a retry under way. `connect` sets its state before its first await, so a second call
        // cannot start another.
        if (this.current === 'off' || this.current === 'unavailable') void this.connect();
      } else if (this.current !== 'off') {
        this.tearDown(DOORBELL_CLOSE_NORMAL, 'not needed');
        this.become('off');
      }
    } catch (error) {
      const name = error instanceof Error ? error.name : 'unknown';
      this.options.logger.warn('[bridge] doorbell reconcile failed', { error: name });
    } finally {
      this.isReconciling = false;
    }
  }

  /**
   * Also forgets the failures, the attempt count and any disabled period, so that `resume` starts
   * afresh.
   */
  pause(): void {
    if (this.current === 'stopped' || this.current === 'paused') return;
    this.tearDown(DOORBELL_CLOSE_NORMAL, 'paused');
    clearTimeout(this.disableTimer);
    this.disabledUntil = 0;
    this.unexplainedFailures = 0;
    this.attempt = 0;
    this.become('paused');
  }

  resume(): void {
    if (this.current !== 'paused') return;
    this.become('off');
    this.reconcile();
  }

  /** For good. */
  stop(): void {
    // Raising the generation here makes a pending `connect` or `classify` return without effect,
    // and the final state blocks `reconcile`, `pause`, `resume` and `scheduleBackoff`.
    this.tearDown(DOORBELL_CLOSE_NORMAL, 'stopped');
    clearTimeout(this.disableTimer);
    this.become('stopped');
  }

  private shouldRun(): boolean {
    const { createSocket, runtime } = this.options;
    if (!createSocket || !runtime.isSettled || this.isDisabled() || !isOperational(runtime.status()))
      return false;
    return this.ownHandles().length > 0;
  }

  /**
   * Keeps the handles whose saved remote can be parsed and matches the device's account. The
   * default is the present device; `onSignedOut` passes the one its socket was opened with.
   */
  private ownHandles(device: CloudDevice | null = this.options.cloud.getDevice()): ConnectionHandle[] {
    return this.options.listHandles().filter(({ remote }) => {
      const record = parseBridgeRemote(remote);
      return record !== null && bridgeRemoteMatchesAccount(record, device);
    });
  }

  private isDisabled(): boolean {
    return this.disabledUntil > this.now();
  }

  private async connect(): Promise<void> {
    const generation = ++this.generation;
    this.become('connecting');
    const { runtime, cloud, createSocket, appVersion } = this.options;
    try {
      await runtime.budget.acquire('high', DOORBELL_BUDGET_MAX_WAIT_MS, runtime.signal);
    } catch {
      // A budget not granted in time is retried without raising `attempt`, as the relay has not
      // been asked for anything yet.
      if (generation === this.generation) this.scheduleBackoff();
      return;
    }
    // The wait may have lasted up to 30 s, so the state, the device and the token are all looked
    // at anew before use.
    if (generation !== this.generation || this.current !== 'connecting') return;
    const [device, token] = [cloud.getDevice(), cloud.getToken()];
    if (!this.shouldRun() || !createSocket || !device || !token) return this.become('off');
    const url = doorbellUrl(device.origin);
    if (!url) return this.become('unavailable');
    try {
      const socket = createSocket(url, {
        Authorization: `Bearer ${token}`,
        [RELAY_PROTOCOL_HEADER]: String(RELAY_PROTOCOL_VERSION),
        'Halvoran-App-Version': appVersion,
      });
      this.socket = { socket, device, openedAt: null };
      this.listen(socket, generation);
      this.expectLife(); // also of one that never says whether it opens
    } catch {
      void this.classify(generation);
    }
  }

  private listen(socket: DoorbellSocket, generation: number): void {
    // Compares the socket itself: once it is forgotten or replaced, its late events find no match
    // and are dropped.
    const isCurrent = () => this.socket?.socket === socket;
    socket.onopen = () => isCurrent() && this.onOpen(socket);
    socket.onerror = () => {}; // its close tells the rest
    socket.onmessage = ({ data }) => {
      if (!isCurrent()) return;
      // Any message is a sign of life, even a pong or one that `onData` then ignores.
      this.expectLife();
      this.onData(data);
    };
    socket.onclose = ({ code }) => {
      if (isCurrent()) this.onClose(code, generation);
    };
  }

  private onOpen(socket: DoorbellSocket): void {
    if (!this.socket) return;
    this.socket.openedAt = this.now();
    this.unexplainedFailures = 0;
    this.options.logger.info('[bridge] doorbell open');
    const ping = setInterval(() => {
      try {
        socket.send('ping');
      } catch {
        // the silence that follows ends the socket
      }
    }, DOORBELL_PING_INTERVAL_MS);
    this.timers.push(ping.unref());
    this.expectLife();
    this.become('open');
    // What came before the doorbell could ring.
    const handles = this.ownHandles();
    handles.forEach(({ connectionId }, index) => {
      // Spreads the kicks evenly below 900 ms: three handles are kicked at 0, 300 and 600 ms.
      const inMs = (index / handles.length) * CATCH_UP_SPREAD_MS;
      this.timers.push(setTimeout(() => this.options.kick(connectionId), inMs).unref());
    });
  }

  private expectLife(): void {
    clearTimeout(this.liveness);
    this.liveness = setTimeout(() => {
      this.options.logger.info('[bridge] doorbell heartbeat timeout');
      const wasOpen = this.current === 'open';
      // Must come before `tearDown`, which clears the socket that `countDrop` reads `openedAt`
      // from.
      if (wasOpen) this.countDrop();
      this.tearDown(DOORBELL_CLOSE_HEARTBEAT, 'heartbeat timeout');
      if (wasOpen) this.scheduleBackoff();
      else void this.classify(this.generation);
    }, DOORBELL_LIVENESS_TIMEOUT_MS).unref();
  }

  private onData(data: unknown): void {
    const { logger, findLocalId, kick } = this.options;
    if (typeof data !== 'string' || data === 'pong') return;
    const frame = parsedJson(data);
    if (frame === undefined) return logger.debug('[bridge] doorbell frame malformed');
    const { connectionId: relayId, head } = isRecord(frame) ? frame : {};
    const isRing = typeof relayId === 'string' && relayId.length > 0 && relayId.length <= 128;
    // `head` is only checked for being a whole number from 0 up and is not used further: the frame
    // says that something waits, and the kick leads to the fetching.
    if (!isRing || !Number.isSafeInteger(head) || (head as number) < 0) return;
    const connectionId = findLocalId(relayId);
    if (!connectionId) return;
    logger.debug('[bridge] doorbell frame', { connectionId });
    kick(connectionId);
  }

  private onClose(code: number, generation: number): void {
    // Taken before `forgetSocket` clears the field, as the device and the opening time are needed
    // below.
    const closed = this.socket;
    this.forgetSocket();
    if (!closed) return;
    if (code === DOORBELL_CLOSE_DEVICE_REVOKED || code === DOORBELL_CLOSE_ACCOUNT_DELETED) {
      return this.onSignedOut(closed.device, code === DOORBELL_CLOSE_ACCOUNT_DELETED);
    }
    // The state stays "connecting" during the probe, which keeps `reconcile` from opening a second
    // socket meanwhile.
    if (closed.openedAt === null) return void this.classify(generation);
    this.countDrop(closed.openedAt);
    this.scheduleBackoff();
  }

  private onSignedOut(device: CloudDevice, isAccountDeleted: boolean): void {
    const { cloud, reportConnectionGone } = this.options;
    // Comes first because `reconcile` opens a new socket only from "off" or "unavailable".
    this.become('off');
    const now = cloud.getDevice();
    const isSame =
      now?.deviceId === device.deviceId && now.accountId === device.accountId && now.origin === device.origin;
    if (!isSame) return this.reconcile(); // it was said of an earlier sign-in
    // Gathered before the account is marked revoked, and only for a deleted account; a revoked
    // device reports no connection as gone.
    const gone = isAccountDeleted ? this.ownHandles(device) : [];
    cloud.markRevoked(isAccountDeleted ? 'account_deleted' : 'device_revoked');
    for (const { connectionId } of gone) reportConnectionGone(connectionId, 'account_deleted');
  }

  /** A refused upgrade does not say why, so the relay is asked in the ordinary way. */
  private async classify(generation: number): Promise<void> {
    const { relay, runtime, logger } = this.options;
    const isReachable = await relay.listConnections({ probe: true, signal: runtime.signal }).then(
      () => true,
      () => false,
    );
    if (generation !== this.generation) return;
    // A failed probe does not count towards disabling. With HTTP working, the first two failures
    // lead to backoffs and the third to `unavailable` for 30 minutes; failed probes in between
    // leave the count as it is.
    if (isReachable) this.unexplainedFailures += 1;
    else if (!isOperational(runtime.status())) return this.become('off');
    if (this.unexplainedFailures < DOORBELL_MAX_UNEXPLAINED_FAILURES) {
      this.attempt += 1;
      return this.scheduleBackoff();
    }
    this.disabledUntil = this.now() + DOORBELL_DISABLE_MS;
    if (!this.hasWarned) logger.warn('[bridge] doorbell upgrade fails while HTTP works; pull-only for now');
    this.hasWarned = true;
    this.disableTimer = setTimeout(() => {
      this.disabledUntil = 0;
      this.unexplainedFailures = 0;
      if (this.current !== 'unavailable') return;
      this.become('off');
      this.reconcile();
    }, DOORBELL_DISABLE_MS).unref();
    this.become('unavailable');
  }

  private countDrop(openedAt = this.socket?.openedAt ?? null): void {
    // A socket open for 6 minutes resets the count to 0; one open for 2 minutes takes it from 2 to
    // 3.
    const wasLongOpen = openedAt !== null && this.now() - openedAt >= LONG_OPEN_MS;
    this.attempt = wasLongOpen ? 0 : this.attempt + 1;
  }

  private scheduleBackoff(): void {
    if (this.current === 'stopped' || this.current === 'paused') return;
    const backoff = { attempt: this.attempt, ...DOORBELL_BACKOFF, random: this.options.random };
    // Before the push below, or it would cancel the new retry too. The retry sits in `timers`, so
    // `tearDown` also ends a wait.
    this.clearTimers();
    const next = () => {
      if (this.current !== 'backoff') return;
      if (this.shouldRun()) void this.connect();
      else this.become('off');
    };
    this.timers.push(setTimeout(next, Math.round(computeBackoffMs(backoff))).unref());
    this.become('backoff');
  }

  private tearDown(code: number, reason: string): void {
    this.generation += 1;
    const { socket } = this.socket ?? {};
    this.forgetSocket();
    if (!socket) return;
    // Detached before closing, so that a close made here is not handled as a drop and followed by
    // a retry.
    Object.assign(socket, { onopen: null, onmessage: null, onclose: null, onerror: null });
    try {
      // 0 is connecting and 1 is open; later states are already closing or closed.
      if (socket.readyState <= 1) socket.close(code, reason);
    } catch {
      // nobody is left to care
    }
  }

  private forgetSocket(): void {
    this.socket = null;
    this.clearTimers();
  }

  private clearTimers(): void {
    clearTimeout(this.liveness);
    // Node's `clearTimeout` also ends the ping interval kept in this list.
    for (const timer of this.timers) clearTimeout(timer);
    this.timers = [];
  }

  private become(state: DoorbellState): void {
    // The runtime hears only of real changes, so repeated calls with the same state are harmless.
    if (this.current === state) return;
    this.current = state;
    this.options.runtime.setDoorbell(state);
  }

  private now(): number {
    return (this.options.now ?? Date.now)();
  }
}

/** Null for an origin that may not have the device's token. */
export function doorbellUrl(origin: string): string | null {
  if (!isSafeRelayOrigin(origin)) return null;
  const url = new URL(`${RELAY_BASE_PATH}/doorbell`, origin);
  // https becomes wss and anything else ws, so the socket is encrypted just when the origin is.
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  return url.href;
}
