/*
 * Polls live connections for inbound pages and drives the periodic sweeps from one interval of a
 * second. A tick reads the store anew when something has changed or a minute has passed, starts
 * the sweeps that are due, then pulls what is due. A pull goes from runDue through pullIfPossible,
 * which checks access and budget, to pullOnce and takePage, and its outcome sets the next due time
 * of the entry. The entries map holds that schedule in memory, while pulls and draining keep a
 * timed pull and a drain off the same connection. Kicks have no effect before start or after stop,
 * whereas drainNow works regardless.
 */
import { type ConnectionState, type PersistentAgentsChange } from '../../../../shared/types/persistentAgents';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { AgentConnector, ConnectionHandle, InboundBatch } from '../../orchestrator/persistentAgents';
import {
  availabilityOf,
  ConnectorError,
  isCallable,
  toConnectionState,
} from '../../orchestrator/persistentAgents';
import { PERSISTENT_AGENTS_CHANNEL, persistentAgentEvents } from '../../orchestrator/rpc/events';
import { callWithin, noteFailure, rateLimitEnd, type TrafficDeps } from './connectorCalls';
import type { ConnectionAddress } from './connectorWiring';
import { errorName, judgeFailure, orWarn } from './failures';
import type { OutboxWorker } from './outboxWorker';
import { budgetKeyFor } from './tokenBuckets';

const SECOND_MS = 1_000;
const MINUTE_MS = 60 * SECOND_MS;
const PUMP_TICK_MS = SECOND_MS;
const CATCH_UP_DELAY_MS = 5 * SECOND_MS;
const CATCH_UP_SPREAD_MAX_MS = 30 * SECOND_MS;
const CATCH_UP_STEP_MAX_MS = 2 * SECOND_MS;
const TARGET_REFRESH_MS = MINUTE_MS;
const STALE_SWEEP_MS = 10 * MINUTE_MS;
const OUTBOX_SWEEP_MS = 5 * SECOND_MS;
const REVOKE_SWEEP_MS = 30 * SECOND_MS;
/**
 * Counts the pulls in the pulls map; pages taken by drainNow are not in it and come on top.
 */
const MAX_CONCURRENT_PULLS = 4;
const ACTIVE_POLL_MS = 5 * SECOND_MS;
const IDLE_POLL_MIN_MS = 30 * SECOND_MS;
const IDLE_POLL_MAX_MS = 10 * MINUTE_MS;
/** After a message of the person. */
const ACTIVE_WINDOW_MS = 5 * MINUTE_MS;
/** After a pairing. */
const PENDING_ACTIVE_WINDOW_MS = 10 * MINUTE_MS;
/**
 * Bounds the acknowledgement as well as the pull, separately for the two calls.
 */
const PULL_TIMEOUT_MS = 20 * SECOND_MS;
const DRAIN_MAX_PAGES = 20;
const DRAIN_TOKEN_WAIT_MS = 5 * SECOND_MS;

export interface InboundPumpDeps extends TrafficDeps {
  outbox: Pick<OutboxWorker, 'sweep' | 'resume'>;
  revokes: { runRevokeRetries(): Promise<void> };
}

/** When a connection is pulled next, and what decides it. Times in milliseconds since the epoch. */
interface PumpEntry extends ConnectionAddress {
  state: ConnectionState;
  createdAtMs: number;
  remoteStatus: string | null;
  nextDueAt: number;
  idleIntervalMs: number;
  activeUntilMs: number;
  /**
   * Zero when there is no limit. It is checked apart from nextDueAt, so a kick, which moves
   * nextDueAt to now, still waits for the limit to end.
   */
  rateLimitedUntilMs: number;
  authRetryAtMs: number | null;
  /**
   * Set by a pull that rejected; the next one that does not reject clears it and has the outbox
   * end its waits.
   */
  hasFailed: boolean;
  /** Somebody asked for a pull while one was under way. */
  rerun: boolean;
}

interface Page extends Pick<InboundBatch, 'hasMore' | 'remoteStatus'> {
  isEmpty: boolean;
  /**
   * The store did not take the batch under the relay epoch the handle was read with. Such a page
   * is not acknowledged and does not complete a drain.
   */
  fenced: boolean;
}

/**
 * Brings what agents say into the store: pulls every live connection, often while something happens there and
 * seldom otherwise, and acknowledges a page only once it is stored. Its one timer is the clock of the whole feature.
 */
export class InboundPump {
  private readonly entries = new Map<string, PumpEntry>();
  /** By connection, and kept when an entry goes, so that no connection is ever pulled twice at once. */
  private readonly pulls = new Map<string, Promise<void>>();
  private readonly draining = new Set<string>();
  /**
   * By agent, not by connection, since a message makes all connections of its agent active.
   */
  private readonly lastOutbound = new Map<string, number>();
  /** Until when connections are active that have no entry yet. */
  private readonly pendingActive = new Map<string, number>();
  /**
   * Zero makes a sweep due at the first tick. seedCatchUp moves them to the start time instead, so
   * that after a normal start the sweeps wait a full period.
   */
  private readonly lastSweeps = { refresh: 0, stale: 0, outbox: 0, revoke: 0 };
  /**
   * Change events merely set this flag, so many changes between two ticks cost one reading of the
   * store.
   */
  private isDirty = true;
  private isPassScheduled = false;
  private stopPumping: (() => void) | undefined;

  constructor(private readonly deps: InboundPumpDeps) {}

  /** Pulls nothing before `recovered` has settled: what the last run left half done comes first. */
  start(recovered: Promise<unknown> = Promise.resolve()): void {
    if (this.stopPumping) return;
    const listener = (_: PersistentAgentsChange) => void (this.isDirty = true);
    persistentAgentEvents.on(PERSISTENT_AGENTS_CHANNEL, listener);
    let timer: NodeJS.Timeout | undefined;
    const stop = () => {
      clearInterval(timer);
      persistentAgentEvents.off(PERSISTENT_AGENTS_CHANNEL, listener);
    };
    // Serves as the mark of this particular start too: arm compares it with its own closure, and
    // isPumping takes its presence as a sign that the pump is on.
    this.stopPumping = stop;
    const arm = () => {
      if (this.stopPumping !== stop) return; // stopped, and perhaps started again
      if (this.deps.isRunning()) this.guarded(() => this.seedCatchUp());
      timer = setInterval(() => this.guarded(() => this.tick()), PUMP_TICK_MS).unref();
    };
    // Arms on rejection as well, so a failed recovery does not keep the pump from starting.
    recovered.then(arm, arm);
  }

  /**
   * Pulls under way are not aborted. They stay in the pulls map, where settled can wait for them,
   * and the passes they ask for find isPumping false.
   */
  stop(): void {
    this.stopPumping?.();
    this.stopPumping = undefined;
    this.entries.clear();
    this.isDirty = true;
  }

  /** Once the pulls that are under way have ended. */
  async settled(): Promise<void> {
    await Promise.all(this.pulls.values());
  }

  /** Pulls the connection as soon as its budget allows. */
  kick(connectionId: string): void {
    if (!this.isPumping()) return;
    // A connection made a moment ago may have no entry yet, so the store is read at once instead
    // of at the next tick.
    if (!this.entries.has(connectionId)) this.refreshTargets();
    const entry = this.entries.get(connectionId);
    if (!entry) return;
    // The running pull may have read the other side before the reason for this kick arose, so one
    // more pull follows it. Several kicks meanwhile still lead to one.
    if (this.pulls.has(connectionId)) {
      entry.rerun = true;
      return;
    }
    entry.nextDueAt = this.now();
    // During a drain the due time is kept but no pass is asked for; drainNow schedules one when it
    // ends.
    if (!this.draining.has(connectionId)) this.schedulePass();
  }

  kickAll(filter: (connection: ConnectionAddress) => boolean = () => true): void {
    if (!this.isPumping()) return;
    if (this.isDirty) this.refreshTargets();
    for (const { connectionId, connectorId, agentId } of [...this.entries.values()]) {
      if (filter({ connectionId, connectorId, agentId })) this.kick(connectionId);
    }
  }

  /** The person has written to the agent, so an answer may come soon. */
  noteOutbound(agentId: string, at: number): void {
    // The later time wins, so a late report of an older message cannot shorten the active window.
    this.lastOutbound.set(agentId, Math.max(at, this.lastOutbound.get(agentId) ?? 0));
    for (const entry of this.entries.values()) if (entry.agentId === agentId) this.bringForward(entry);
  }

  /** Somebody is about to let the agent in. */
  noteActive(connectionId: string): void {
    const end = this.now() + PENDING_ACTIVE_WINDOW_MS;
    this.pendingActive.set(connectionId, end);
    const entry = this.entries.get(connectionId);
    if (!entry) {
      // The next tick reads the store, and refreshTargets gives a new entry the window kept in
      // pendingActive.
      this.isDirty = true;
      return;
    }
    entry.activeUntilMs = Math.max(entry.activeUntilMs, end);
    this.bringForward(entry);
  }

  /** A last look before the connection ends. Nothing else pulls it meanwhile. Never rejects. */
  async drainNow(
    connectionId: string,
    { maxPages = DRAIN_MAX_PAGES, signal }: { maxPages?: number; signal?: AbortSignal } = {},
  ): Promise<{ pages: number; complete: boolean }> {
    let pages = 0;
    let complete = false;
    // Marked before the wait for the running pull. Otherwise a pass could start another pull
    // between the end of that one and the first drained page.
    this.draining.add(connectionId);
    try {
      await this.pulls.get(connectionId);
      // With hasMore true, true, false the result is three pages and complete. A fenced page
      // counts towards maxPages but leaves complete false, and a missing page ends the loop the
      // same way.
      while (!complete && pages < maxPages && !signal?.aborted) {
        const page = await this.drainPage(connectionId, signal);
        if (!page) break;
        pages += 1;
        complete = !page.hasMore && !page.fenced;
      }
    } catch (error) {
      const context = { connectionId, error: errorName(error) };
      this.deps.logger.warn('[persistent-agents] last pull failed', context);
    } finally {
      this.draining.delete(connectionId);
      this.schedulePass();
    }
    return { pages, complete };
  }

  private async drainPage(connectionId: string, signal: AbortSignal | undefined): Promise<Page | undefined> {
    const { store, registry, budget } = this.deps;
    // Read anew for each page, so that a pull uses the cursor and relay epoch the store holds by
    // then.
    const handle = store.getHandle(connectionId);
    const connector = handle && registry.get(handle.connectorId);
    if (!connector) return undefined;
    // A drain allows some time for a token, whereas a timed pull uses tryTake and postpones
    // itself.
    const hasToken = await budget.take(budgetKeyFor(budget, connector, handle), DRAIN_TOKEN_WAIT_MS);
    return hasToken ? this.takePage(connector, handle, signal) : undefined;
  }

  private isPumping(): boolean {
    return this.stopPumping !== undefined && this.deps.isRunning();
  }

  private now(): number {
    return this.deps.now().getTime();
  }

  /** Nobody waits for the timer, so a failure here must not end the program. */
  private guarded(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.deps.logger.warn('[persistent-agents] pump failed', { error: errorName(error) });
    }
  }

  /** Once for all that ask for it in the same step. */
  private schedulePass(): void {
    if (this.isPassScheduled) return;
    this.isPassScheduled = true;
    queueMicrotask(() => {
      // Cleared before the work, so that a request made during the pass schedules another one.
      this.isPassScheduled = false;
      this.guarded(() => this.runDue());
    });
  }

  /** After a start all connections are due, those first that were silent for the longest time, one after the other. */
  private seedCatchUp(): void {
    const now = this.now();
    Object.assign(this.lastSweeps, { stale: now, outbox: now, revoke: now });
    // Known entries would keep their old schedule in refreshTargets, so they are dropped and built
    // afresh.
    this.entries.clear();
    const lastSeen = this.refreshTargets();
    const silentFirst = [...this.entries.values()].toSorted((one, other) => {
      // A connection never heard of has the empty string here, which sorts before any time. Both
      // lookups succeed because entries and lastSeen come from the same rows.
      const [seen, otherSeen] = [lastSeen.get(one.connectionId)!, lastSeen.get(other.connectionId)!];
      return seen < otherSeen ? -1 : Number(seen > otherSeen);
    });
    // Ten connections start 2 s apart, the last 23 s after the start. Sixty start 500 ms apart,
    // the last after 34.5 s.
    const stepMs = Math.min(CATCH_UP_STEP_MAX_MS, CATCH_UP_SPREAD_MAX_MS / Math.max(1, silentFirst.length));
    for (const [index, entry] of silentFirst.entries()) {
      entry.nextDueAt = now + CATCH_UP_DELAY_MS + Math.floor(index * stepMs);
    }
  }

  /** Follows the store; answers when each connection was last heard of. */
  private refreshTargets(): Map<string, string> {
    const rows = this.deps.store.listPumpTargets();
    const now = this.now();
    this.lastSweeps.refresh = now;
    this.isDirty = false;
    const listed = new Set(rows.map(({ id }) => id));
    // Pulls of a dropped connection go on, and their key stays in the pulls map until they end.
    for (const id of this.entries.keys()) if (!listed.has(id)) this.entries.delete(id);
    for (const row of rows) {
      const remoteStatus = parsedJson(row.remote_status_json);
      // A known entry keeps its due time, idle interval and flags, while the fields below are
      // overwritten from the row. Missing or unreadable times parse to NaN and become 0 or null.
      const schedule = this.entries.get(row.id) ?? {
        nextDueAt: now,
        idleIntervalMs: IDLE_POLL_MIN_MS,
        activeUntilMs: this.pendingActive.get(row.id) ?? 0,
        hasFailed: false,
        rerun: false,
      };
      // The same record as before: a pull that is under way writes into it.
      const entry: PumpEntry = Object.assign(schedule, {
        connectionId: row.id,
        connectorId: row.connector_id,
        agentId: row.agent_id,
        state: toConnectionState(row.state),
        createdAtMs: Date.parse(row.created_at),
        remoteStatus: typeof remoteStatus === 'string' ? remoteStatus : null,
        rateLimitedUntilMs: Date.parse(row.rate_limited_until ?? '') || 0,
        authRetryAtMs: Date.parse(row.auth_retry_at ?? '') || null,
      });
      this.entries.set(row.id, entry);
    }
    return new Map(rows.map((row) => [row.id, row.last_seen_at ?? '']));
  }

  private tick(): void {
    if (!this.isPumping()) return;
    const { store, outbox, revokes, logger, now } = this.deps;
    // Comes before runDue, so that what is due is judged by the current rows.
    if (this.isDirty || this.isDue('refresh', TARGET_REFRESH_MS)) this.refreshTargets();
    if (this.isDue('stale', STALE_SWEEP_MS)) {
      // Not awaited, so a slow or failing sweep does not hold up the pulls of this tick.
      void orWarn(logger, 'stale sweep failed', () => store.markStale(now()));
    }
    if (this.isDue('outbox', OUTBOX_SWEEP_MS)) outbox.sweep();
    if (this.isDue('revoke', REVOKE_SWEEP_MS)) {
      void orWarn(logger, 'revoke retries failed', () => revokes.runRevokeRetries());
    }
    this.runDue();
  }

  /** Notes the time when it is. */
  private isDue(sweep: keyof typeof this.lastSweeps, periodMs: number): boolean {
    const now = this.now();
    if (now - this.lastSweeps[sweep] < periodMs) return false;
    // Noted when the sweep begins, so one that fails is tried again after a full period, not at
    // the next tick.
    this.lastSweeps[sweep] = now;
    return true;
  }

  private runDue(): void {
    if (!this.isPumping()) return;
    const now = this.now();
    const due = [...this.entries.values()]
      .filter(
        ({ connectionId, nextDueAt, rateLimitedUntilMs }) =>
          nextDueAt <= now &&
          rateLimitedUntilMs <= now &&
          !this.pulls.has(connectionId) &&
          !this.draining.has(connectionId),
      )
      .toSorted((one, other) => one.nextDueAt - other.nextDueAt);
    for (const entry of due) {
      // pullIfPossible registers a pull before it returns, so this counts the ones just started.
      // The rest stay due, and the longest overdue go first in the next pass.
      if (this.pulls.size >= MAX_CONCURRENT_PULLS) return;
      this.pullIfPossible(entry);
    }
  }

  private pullIfPossible(entry: PumpEntry): void {
    const { registry, store, budget } = this.deps;
    const now = this.now();
    const connector = registry.get(entry.connectorId);
    // After failed authentication a pull is tried again once the stored retry time has passed;
    // without such a time the connection stays locked out until its row changes.
    const isLockedOut =
      entry.state === 'auth_failed' && !(entry.authRetryAtMs !== null && entry.authRetryAtMs <= now);
    if (!connector || isLockedOut) {
      entry.nextDueAt = now + IDLE_POLL_MIN_MS;
      return;
    }
    const handle = store.getHandle(entry.connectionId);
    if (!handle) {
      // The entry has outlived its connection, or the row has changed; the next tick reads the
      // store again.
      this.isDirty = true;
      return;
    }
    if (!isCallable(connector, handle)) {
      entry.nextDueAt = this.retryAtOrIdle(entry, connector, handle);
      return;
    }
    const budgetKey = budgetKeyFor(budget, connector, handle);
    // Asked last, so that no token is spent on a pull the checks above would prevent.
    if (!budget.tryTake(budgetKey)) {
      entry.nextDueAt = budget.nextAvailableAt(budgetKey);
      return;
    }
    const pull = this.pullOnce(entry, connector, handle);
    // pullOnce has run up to its first await by now, and its finally block comes in a later
    // microtask. So the key is set before it is deleted; the other way round it would stay and
    // block the connection for good.
    this.pulls.set(entry.connectionId, pull);
  }

  /** Never rejects. */
  private async pullOnce(
    entry: PumpEntry,
    connector: AgentConnector,
    handle: ConnectionHandle,
  ): Promise<void> {
    try {
      const page = await this.takePage(connector, handle);
      entry.nextDueAt = this.now() + (page ? this.delayAfter(entry, page) : IDLE_POLL_MIN_MS);
      // The pass runs in a microtask, after the finally block has removed this pull. An await in
      // between would let it find the connection still busy and skip it until a later pass.
      if (page?.hasMore) this.schedulePass();
      if (entry.hasFailed) {
        void orWarn(this.deps.logger, 'outbox not resumed', () => this.deps.outbox.resume(entry));
      }
      entry.hasFailed = false;
    } catch (error) {
      entry.hasFailed = true;
      await this.onPullError(entry, connector, handle, error);
    } finally {
      this.pulls.delete(entry.connectionId);
      if (entry.rerun) {
        entry.rerun = false;
        // Overrides the wait that the result or the error has just set, though a rate limit still
        // holds.
        entry.nextDueAt = this.now();
        this.schedulePass();
      }
    }
  }

  private delayAfter(entry: PumpEntry, { isEmpty, fenced, hasMore, remoteStatus }: Page): number {
    // Due again at once, with status and idle interval untouched, as nothing of the batch was
    // taken.
    if (fenced) return 0;
    entry.remoteStatus = remoteStatus ?? entry.remoteStatus;
    entry.rateLimitedUntilMs = 0;
    if (hasMore) return 0;
    // Empty pages in a row give 60, 120, 240, 480 and then 600 s; a page with content goes back to
    // 30 s. The interval grows during an active window too, although the wait is 5 s then.
    entry.idleIntervalMs = isEmpty ? longerIdle(entry) : IDLE_POLL_MIN_MS;
    return this.isActive(entry) ? ACTIVE_POLL_MS : entry.idleIntervalMs;
  }

  /**
   * One page: pulled, stored, and only then acknowledged. Undefined when it could not be stored; the connector will
   * serve it again. Rejects when it could not be pulled.
   */
  private async takePage(
    connector: AgentConnector,
    handle: ConnectionHandle,
    signal?: AbortSignal,
  ): Promise<Page | undefined> {
    const { store, connections, logger, captureSeamError } = this.deps;
    const { connectionId, connectorId, connectorVersion } = handle;
    const batch = await callWithin(
      PULL_TIMEOUT_MS,
      (options) => connector.pull(handle, handle.inboundCursor, options),
      signal,
    );
    let applied: Awaited<ReturnType<typeof store.applyInboundBatch>>;
    try {
      // The epoch is the one of the handle that was pulled with, so the store can tell a batch
      // fetched under an earlier one.
      applied = await store.applyInboundBatch(connectionId, batch, { expectedRelayEpoch: handle.relayEpoch });
    } catch (error) {
      const tags = { connectorId, connectorVersion: String(connectorVersion), errorKind: 'apply' };
      captureSeamError('connector-inbound', error, tags);
      return undefined;
    }
    const { messages, receipts, activity, remotePatch, hasMore, remoteStatus } = batch;
    if (!applied.fenced) {
      // Awaited, so that the next page is not pulled while this acknowledgement is still out.
      await this.acknowledge(connector, handle, batch);
      const isSeen = applied.insertedMessageIds.length > 0 || Boolean(remotePatch?.pairedClient);
      // Not awaited, so the pull does not wait for the connection to move on. Verification takes
      // precedence; merely being seen matters while the handle was still pending.
      void orWarn(logger, 'connection not moved on', async () => {
        if (applied.becameVerified) await connections.onConnectionVerified(connectionId);
        else if (isSeen && handle.state === 'pending') await connections.onAgentSeen(connectionId);
      });
    }
    // A page with nothing but a remote patch or a status counts as empty and lengthens the idle
    // interval.
    const isEmpty = messages.length + receipts.length + activity.length === 0;
    return { hasMore, isEmpty, fenced: applied.fenced, ...(remoteStatus !== undefined && { remoteStatus }) };
  }

  private async acknowledge(
    connector: AgentConnector,
    handle: ConnectionHandle,
    { ackToken }: InboundBatch,
  ): Promise<void> {
    if (ackToken === undefined || !connector.acknowledge) return;
    try {
      await callWithin(PULL_TIMEOUT_MS, async (options) =>
        connector.acknowledge?.(handle, ackToken, options),
      );
    } catch (error) {
      // A failure ends here as a warning, because the page is already stored and the pull has
      // succeeded.
      const kind = error instanceof ConnectorError ? error.kind : 'unexpected';
      const context = { connectionId: handle.connectionId, kind };
      this.deps.logger.warn('[persistent-agents] acknowledge failed', context);
    }
  }

  private async onPullError(
    entry: PumpEntry,
    connector: AgentConnector,
    handle: ConnectionHandle,
    thrown: unknown,
  ): Promise<void> {
    const { captureSeamError, now } = this.deps;
    // Also reports the kind 'invalid', which judgeFailure leaves out by default: here it concerns
    // a pull, not the content of a message.
    const error = judgeFailure(thrown, 'connector-inbound', handle, captureSeamError, [
      'permanent',
      'invalid',
    ]);
    switch (error.kind) {
      case 'auth':
      case 'device_auth':
      case 'upgrade_required':
        // Just the time of the next look; pullIfPossible then decides by state and retry time
        // whether a pull is made.
        entry.nextDueAt = this.now() + IDLE_POLL_MIN_MS;
        break;
      case 'rate_limited':
        entry.rateLimitedUntilMs = rateLimitEnd(error, now()).getTime();
        entry.nextDueAt = entry.rateLimitedUntilMs;
        break;
      case 'retryable':
      case 'conflict':
        // The doubled wait is not written back to the entry, so with an interval of 30 s each
        // failure in a row waits 60 s.
        entry.nextDueAt = this.now() + longerIdle(entry);
        break;
      case 'paused':
        entry.nextDueAt = this.retryAtOrIdle(entry, connector, handle);
        break;
      default:
        // Kinds such as 'permanent', 'invalid' or 'revoked' end up here, where a quick retry has
        // little prospect.
        entry.nextDueAt = this.now() + IDLE_POLL_MAX_MS;
    }
    await noteFailure(this.deps, entry.connectionId, error);
  }

  private retryAtOrIdle(entry: PumpEntry, connector: AgentConnector, handle: ConnectionHandle): number {
    const { retryAt } = availabilityOf(connector, handle);
    // Without a readable retry time the parse gives NaN, and the current idle interval applies.
    return Date.parse(retryAt ?? '') || this.now() + entry.idleIntervalMs;
  }

  private isActive({ agentId, remoteStatus, state, createdAtMs, activeUntilMs }: PumpEntry): boolean {
    const now = this.now();
    // An agent never written to counts as written to at time zero, far outside the window.
    return (
      now - (this.lastOutbound.get(agentId) ?? 0) < ACTIVE_WINDOW_MS ||
      remoteStatus === 'working' ||
      (state === 'pending' && now - createdAtMs < PENDING_ACTIVE_WINDOW_MS) ||
      now < activeUntilMs
    );
  }

  private bringForward(entry: PumpEntry): void {
    // The running pull sets the due time itself when it ends, and delayAfter looks at isActive
    // then. Otherwise the minimum only ever moves a pull earlier.
    if (this.pulls.has(entry.connectionId)) return;
    entry.nextDueAt = Math.min(entry.nextDueAt, this.now() + ACTIVE_POLL_MS);
  }
}

function longerIdle({ idleIntervalMs }: PumpEntry): number {
  return Math.min(2 * idleIntervalMs, IDLE_POLL_MAX_MS);
}
