/*
 * Decides when work is done for a connection between the backlog and a tracker, and leaves
 * reading, writing and storing to the modules it calls. The interval, a change in the backlog or a
 * call by the user leads to `lock`, which keeps one running promise for each connection. Changes
 * made here are queued first and sent by a delayed drain, which needs `start` to have run. The
 * stored status says which connections take part, and an optional claim gate can hold one back.
 * What changes is told through `announce`.
 */
import type { BacklogEntityType, TaskChangedEvent } from '../../../../shared/types/backlog';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  type AdoptionResult,
  type ConflictChoice,
  type ConflictSummary,
  type ConnectionSettingsPatch,
  type ConnectionSummary,
  type ConnectPayload,
  type CredentialSource,
  type EntityTrackerLink,
  type ReconcileRow,
  type RecoveryVerdict,
  type RemovalRuling,
  type SyncPassResult,
  type TrackerChange,
  type TrackerCredentials,
  type TrackerGroupListing,
  type TrackerIssueHead,
  type TrackerProvider,
  type TrackerSelection,
  type TrackerState,
  type TrackerWorkspaceIdentity,
  type WizardFieldOptions,
} from '../../../../shared/types/trackerSync';
import type { ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import {
  TASK_ALL_CHANNEL,
  type TaskChangeRouter,
  taskChangeEvents,
} from '../../orchestrator/taskChangeRouter';
import { inBackground } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';
import { seedDefaultCategoryMapping } from './categoryMapping';
import type {
  ClaimDecision,
  ClaimGate,
  ClaimSubject,
  LiveConnection,
  TrackerConnectionControl,
} from './claimGate';
import { listConflictSummaries, resolveConflictChoice } from './conflictRulings';
import * as connecting from './connecting';
import { type PassDeps, runDrain, runPass } from './connectionPass';
import { summarize } from './connectionSummaries';
import { drainKinds, type Trigger } from './directions';
import { seedDefaultPriorityMapping } from './priorityMapping';
import { reconcilePreview } from './reconcilePreview';
import { hasLinkedDescendants, linksForEntity, RemovalRulings } from './removalRulings';
import {
  type ConnectionRow,
  claimPushTarget,
  getConnection,
  hasPendingWrite,
  listConnections,
  listConnectionsByIdentity,
  listConnectionsForProviderProject,
  listDuplicatePushTargets,
  requeueInFlightAsAmbiguous,
  updateConnectionSettings,
} from './store';
import { TrackerAccess, type TrackerAccessDeps } from './trackerAccess';
import { adoptNewWorkspace, probeRecovery } from './workspaceRecovery';
import {
  createWriteBackListener,
  enqueueContentWriteBack,
  enqueueStageWriteBack,
  queueMissedWrites,
  type WriteBackDeps,
  type WriteBackListener,
} from './writeBack';

export const TICK_INTERVAL_MS = 5 * 60_000;
/** Longer than the page offers "Undo". */
export const WRITE_BACK_DEBOUNCE_MS = 10_000;

export interface TrackerSyncDeps extends TrackerAccessDeps {
  db: DatabaseLike;
  router: Pick<TaskChangeRouter, 'applyChange'>;
  reviewRouter?: Pick<ReviewItemRouter, 'applyReviewItem'>;
  logger: LoggerLike;
  /**
   * Called synchronously, also while a pass is being finished. An exception thrown there would
   * turn the result of that pass into a rejection.
   */
  announce: (change: TrackerChange) => void;
  nowIso?: () => string;
}

/**
 * Owns the schedule of every connection: a pass every five minutes, and a drain soon after something has changed here.
 * A connection does one of them at a time, and whoever asks meanwhile gets the result of that one.
 */
export class TrackerSyncService implements TrackerConnectionControl {
  /**
   * Also the sign that the service is running: `start` does nothing while it is set, and no drain
   * is armed without it.
   */
  private timer?: NodeJS.Timeout;
  private listener?: WriteBackListener;
  /**
   * By connection id. An entry is there from the moment work is asked for until it has succeeded
   * or failed, and `isSyncing` in the summaries is read from it.
   */
  private readonly passes = new Map<string, Promise<SyncPassResult>>();
  /**
   * At most one timer for each connection; a newer change replaces it.
   */
  private readonly drainTimers = new Map<string, NodeJS.Timeout>();
  private claimGate?: ClaimGate;

  private readonly access: TrackerAccess;
  private readonly writeBack: WriteBackDeps;
  private readonly rulings: RemovalRulings;
  private readonly passDeps: PassDeps;

  constructor(private readonly deps: TrackerSyncDeps) {
    const { db, logger, router, reviewRouter, nowIso = () => new Date().toISOString() } = deps;
    this.access = new TrackerAccess(deps);
    // A function and not a value, because the gate is set after construction and may be exchanged
    // later. Each question goes to the gate of that moment.
    this.writeBack = { db, logger, holdReason: (connection) => this.holdReason(connection) };
    this.rulings = new RemovalRulings(this.writeBack);
    this.passDeps = {
      ...{ db, logger, router, reviewRouter, nowIso, access: this.access, writeBack: this.writeBack },
      acquireClaim: (connection) => this.acquireClaim(claimSubject(connection)),
      pause: (connectionId) => this.pause(connectionId),
    };
  }

  // ---- schedule

  start(): void {
    if (this.timer) return;
    // Runs before this service has begun any work of its own, so writes marked as in flight must
    // stem from an earlier run.
    this.recoverInFlightWrites();
    this.reconcilePushTargets();
    // Made anew on each start, since `stop` disposes of the old one.
    this.listener = createWriteBackListener(this.writeBack);
    taskChangeEvents.on(TASK_ALL_CHANNEL, this.handleTaskChanged);
    // The interval ignores the promise, so a rejection has to be caught here; it would otherwise
    // count as unhandled and could end the process.
    const tick = () =>
      this.tick().catch((error: unknown) => this.logError('tick failed', { error: errorMessage(error) }));
    // `unref` lets the process exit although the interval is still set. The first tick comes after
    // five minutes, not at the start.
    this.timer = setInterval(tick, TICK_INTERVAL_MS).unref();
  }

  /** Passes under way go on; `idle` waits for them. */
  stop(): void {
    clearInterval(this.timer);
    // Has to be cleared, not only stopped: a pass that ends later still tries to schedule a drain,
    // and `armDrainTimer` refuses because of this.
    this.timer = undefined;
    for (const timer of this.drainTimers.values()) clearTimeout(timer);
    this.drainTimers.clear();
    this.rulings.clear();
    taskChangeEvents.off(TASK_ALL_CHANNEL, this.handleTaskChanged);
    this.listener?.dispose();
  }

  /**
   * Waits for the passes known at the time of the call, whether they succeed or fail, and never
   * rejects. Work that begins later is not covered, so call `stop` first for a clean end.
   */
  async idle(): Promise<void> {
    await Promise.allSettled(this.passes.values());
  }

  /** One connection after the other: nobody sees the difference, and the trackers are asked less at once. */
  async tick(): Promise<void> {
    let connections: ConnectionRow[];
    try {
      connections = listConnections(this.deps.db);
    } catch (error) {
      this.logError('tick: listing connections failed', { error: errorMessage(error) });
      return;
    }
    for (const { id, status } of connections) if (status === 'active') await this.syncConnection(id);
  }

  /**
   * Moves only what the settings leave to automatic sync. What is set to manual stays queued or
   * unread until `syncNow`.
   */
  syncConnection(connectionId: string): Promise<SyncPassResult> {
    return this.pass(connectionId, 'auto');
  }

  /**
   * While a pass is under way this returns that one's result, even if it is an automatic one.
   * Whoever needs a pass that surely begins afterwards must wait first, as `syncAfterwards` does.
   */
  syncNow(connectionId: string): Promise<SyncPassResult> {
    return this.pass(connectionId, 'manual');
  }

  /**
   * Uses the same lock as the passes: during a pass nothing new is started, and the caller gets
   * the result of the pass.
   */
  drainConnection(connectionId: string): Promise<SyncPassResult> {
    return this.lock(connectionId, () => runDrain(this.passDeps, connectionId));
  }

  private pass(connectionId: string, trigger: Trigger): Promise<SyncPassResult> {
    return this.lock(connectionId, async () => {
      const result = await runPass(this.passDeps, connectionId, trigger);
      // What came in may have something to answer.
      const connection = getConnection(this.deps.db, connectionId);
      // Read again after the pass, because the row may have changed or gone meanwhile. A drain is
      // armed only if writes are waiting that may go out automatically.
      if (connection) this.scheduleWriteBackDrain(connection.project_id);
      return result;
    });
  }

  /**
   * Not async on purpose of its contract: all who ask during a run get the very same promise, and
   * between looking it up and storing it nothing else can run.
   */
  private lock(connectionId: string, work: () => Promise<SyncPassResult>): Promise<SyncPassResult> {
    const running = this.passes.get(connectionId);
    if (running) return running;
    // Puts the work off until the current code has finished, so the entry in `passes` exists
    // before the work begins. An exception thrown at once by the work also becomes a rejection
    // this way.
    const pass = Promise.resolve()
      .then(work)
      .finally(() => {
        // Removed before the announcement: whoever reacts to it by asking for a summary must find
        // `isSyncing` false. For the same reason the entry is stored before the first
        // announcement.
        this.passes.delete(connectionId);
        this.announce(connectionId);
      });
    this.passes.set(connectionId, pass);
    this.announce(connectionId);
    return pass;
  }

  /** After a change that a pass under way may not know of yet. */
  private syncAfterwards(connectionId: string): void {
    // Without waiting, `syncConnection` would only return the pass under way. If that one has read
    // the old selection, for example, the new one would not be used until the next tick.
    inBackground('[trackerSync] sync after a change', this.deps.logger, async () => {
      await this.passes.get(connectionId);
      await this.syncConnection(connectionId);
    });
  }

  /**
   * An arrow function in a field, so that `on` and `off` get the same function and `this` stays
   * bound.
   */
  private readonly handleTaskChanged = (event: TaskChangedEvent): void => {
    try {
      // A ruling is applied before the listener sees the event. It has its own try, so that a
      // failure here does not keep the change from being queued below.
      this.rulings.handleTaskChanged(event);
    } catch (error) {
      this.logError('applying a removal ruling failed', { error: errorMessage(error) });
    }
    this.listener?.handleTaskChanged(event);
    this.scheduleWriteBackDrain(event.projectId);
  };

  /** Never throws: whoever changed the backlog has succeeded. */
  private scheduleWriteBackDrain(projectId: number): void {
    try {
      const { db } = this.deps;
      for (const connection of listConnections(db, projectId)) {
        if (connection.status !== 'active') continue;
        // Asks only for the kinds of writes that go out automatically. A queue that holds nothing
        // but writes of a manual direction arms no timer.
        if (hasPendingWrite(db, connection.id, drainKinds(connection, 'auto')))
          this.armDrainTimer(connection.id);
      }
    } catch (error) {
      this.logError('scheduling write-back drain failed', { projectId, error: errorMessage(error) });
    }
  }

  private armDrainTimer(connectionId: string): void {
    if (!this.timer) return;
    // Each new change starts the ten seconds afresh: with changes at 0 s and 4 s the drain comes
    // at 14 s. Clearing a timer that does not exist does nothing.
    clearTimeout(this.drainTimers.get(connectionId));
    const drain = () => {
      // Done first, so that the map holds only timers still to come; arming again below enters a
      // new one.
      this.drainTimers.delete(connectionId);
      // A pass under way may have sent everything before the newest write was there.
      if (this.passes.has(connectionId)) return this.armDrainTimer(connectionId);
      this.drainConnection(connectionId).catch((error: unknown) =>
        this.logError('debounced write-back drain failed', { connectionId, error: errorMessage(error) }),
      );
    };
    this.drainTimers.set(connectionId, setTimeout(drain, WRITE_BACK_DEBOUNCE_MS).unref());
  }

  private recoverInFlightWrites(): void {
    const { db, logger } = this.deps;
    let connections: ConnectionRow[];
    try {
      connections = listConnections(db);
    } catch (error) {
      this.logError('boot recovery: listing connections failed', { error: errorMessage(error) });
      return;
    }
    for (const { id: connectionId, status } of connections) {
      // Connections that are not active are left as they are here; their rows stay marked.
      if (status !== 'active') continue;
      try {
        // Nobody can tell whether such a write reached the tracker before the process ended.
        // Marked as ambiguous, it is kept apart from a write that was never sent.
        const requeued = requeueInFlightAsAmbiguous(db, connectionId);
        const news = '[trackerSync] boot recovery: requeued in-flight writes as ambiguous';
        if (requeued > 0) logger.warn(news, { connectionId, requeued });
      } catch (error) {
        this.logError('boot recovery failed for a connection', { connectionId, error: errorMessage(error) });
      }
    }
  }

  private reconcilePushTargets(): void {
    const { db, logger } = this.deps;
    try {
      for (const { project_id: projectId, provider } of listDuplicatePushTargets(db)) {
        // Of several push targets for the same project and provider, the first in the order of the
        // list stays; claiming it again takes the role from the others.
        const armed = listConnectionsForProviderProject(db, projectId, provider).find(
          ({ push_target }) => push_target === 1,
        );
        if (!armed) continue;
        claimPushTarget(db, projectId, provider, armed.id);
        const about = { projectId, provider, keptConnectionId: armed.id };
        logger.warn('[trackerSync] boot recovery: demoted duplicate push targets', about);
      }
    } catch (error) {
      this.logError('boot recovery: push-target reconciliation failed', { error: errorMessage(error) });
    }
  }

  // ---- which computer runs a connection

  setClaimGate(gate: ClaimGate | undefined): void {
    this.claimGate = gate;
  }

  private async acquireClaim(subject: ClaimSubject): Promise<ClaimDecision> {
    // Without a gate there is no other computer to ask about, so each connection may run.
    if (!this.claimGate) return { allowed: true };
    try {
      return await this.claimGate.acquire(subject);
    } catch (error) {
      const { projectId, provider } = subject;
      this.logError('tracker claim check failed', { projectId, provider, error: errorMessage(error) });
      // A check that fails counts as a refusal: two computers must not run the same tracker merely
      // because the question got no answer.
      return { allowed: false, reason: 'Could not check which device runs this tracker' };
    }
  }

  private holdReason(connection: ConnectionRow): string | null {
    return this.claimGate?.holdReason(claimSubject(connection)) ?? null;
  }

  listLive(projectId: number): LiveConnection[] {
    return listConnections(this.deps.db, projectId).flatMap((connection) => {
      const { id, status } = connection;
      // `flatMap` drops the empty array and keeps the object as one entry. Paused connections are
      // included, with their status.
      return status === 'disconnected' ? [] : { ...claimSubject(connection), id, status };
    });
  }

  pause(connectionId: string): void {
    const { db } = this.deps;
    // Only an active connection can be paused. A missing, retired or already paused one is left
    // alone and nothing is announced, so a repeated call does no harm.
    if (getConnection(db, connectionId)?.status !== 'active') return;
    updateConnectionSettings(db, connectionId, { status: 'paused' });
    // The queued writes stay in the store; only the timer that would send them goes. A pass under
    // way is not broken off.
    clearTimeout(this.drainTimers.get(connectionId));
    this.drainTimers.delete(connectionId);
    this.announce(connectionId);
  }

  async resume(connectionId: string): Promise<ClaimDecision> {
    const { db } = this.deps;
    const paused = getConnection(db, connectionId);
    const settled = decidedByStatus(paused);
    if (!paused || settled) return settled ?? NOT_PAUSED;
    // Asked before the claim is acquired, since a granted claim can lift the hold and the answer
    // would then be lost.
    const wasHeld = this.holdReason(paused) !== null;
    const decision = await this.acquireClaim(claimSubject(paused));
    // Acquiring takes time, in which the user may have disconnected or another call may have
    // resumed the connection. Writing "active" without looking again would bring a retired
    // connection back.
    const settledMeanwhile = decidedByStatus(getConnection(db, connectionId));
    if (settledMeanwhile) return settledMeanwhile;
    if (decision.allowed) {
      updateConnectionSettings(db, connectionId, { status: 'active' });
      // Otherwise another computer has written what changed meanwhile.
      if (!wasHeld) queueMissedWrites(this.writeBack, getConnection(db, connectionId)!);
    }
    // Announced after a refusal as well, because the reason for the hold may have changed.
    this.announce(connectionId);
    if (decision.allowed)
      this.syncNow(connectionId).catch((error: unknown) =>
        this.logError('sync after a tracker claim resumed a connection failed', {
          connectionId,
          error: errorMessage(error),
        }),
      );
    return decision;
  }

  // ---- connections

  async connect(payload: ConnectPayload): Promise<{ connectionId: string }> {
    const { id } = await connecting.connect(this.connectingDeps, payload);
    this.announce(id);
    // The first pass runs in the background, so the id is returned before any issue has been read.
    this.syncAfterwards(id);
    return { connectionId: id };
  }

  updateSettings(connectionId: string, patch: ConnectionSettingsPatch): void {
    const isReadAnew = connecting.updateSettings(this.connectingDeps, connectionId, patch);
    const { project_id } = connecting.requireConnection(this.deps.db, connectionId);
    this.announce(connectionId);
    // A direction that has just become automatic may have writes waiting, which no new change
    // would set in motion.
    this.scheduleWriteBackDrain(project_id);
    if (isReadAnew) this.syncAfterwards(connectionId);
  }

  async rotateCredentials(connectionId: string, credentials: TrackerCredentials): Promise<void> {
    const waiting = await connecting.rotateCredentials(this.connectingDeps, connectionId, credentials);
    // One after the other. `resume` starts the sync itself, so what waited for the new key goes
    // out without another call.
    for (const { id } of waiting) await this.resume(id);
    this.announce(connectionId);
  }

  disconnect(connectionId: string): void {
    this.retired(connecting.disconnect(this.connectingDeps, connectionId));
  }

  /**
   * Shared by disconnecting and by moving to a new workspace. The claim is released here, so that
   * another computer can take the tracker over.
   */
  private retired(connection: ConnectionRow): void {
    clearTimeout(this.drainTimers.get(connection.id));
    this.drainTimers.delete(connection.id);
    this.claimGate?.release(claimSubject(connection));
    this.announce(connection.id);
  }

  probeRecovery(connectionId: string): Promise<RecoveryVerdict> {
    return probeRecovery({ db: this.deps.db, access: this.access }, connectionId);
  }

  async adoptNewWorkspace(connectionId: string): Promise<AdoptionResult> {
    // Lets a pass under way finish, so that it does not write to the old connection while the new
    // one takes its place.
    await this.passes.get(connectionId);
    const result = await adoptNewWorkspace({ ...this.deps, access: this.access }, connectionId);
    // The old row must still be there, as its workspace tells the gate which claim to release.
    this.retired(connecting.requireConnection(this.deps.db, connectionId));
    this.announce(result.newConnectionId);
    this.syncAfterwards(result.newConnectionId);
    return result;
  }

  private get connectingDeps(): connecting.ConnectingDeps {
    return { db: this.deps.db, access: this.access, writeBack: this.writeBack };
  }

  connections(projectId: number): ConnectionSummary[] {
    return listConnections(this.deps.db, projectId).map((connection) => this.summaryOf(connection));
  }

  /** All connections to the same workspace, in every project. */
  mappings(connectionId: string): ConnectionSummary[] {
    const { db } = this.deps;
    const named = connecting.requireConnection(db, connectionId);
    const { provider, workspace_id: workspaceId, base_url: baseUrl, status } = named;
    // Without a workspace there is nothing to match others by, so the connection stands alone.
    if (workspaceId === null) return [this.summaryOf(named)];
    const siblings = listConnectionsByIdentity(db, { provider, workspaceId, baseUrl });
    // A retired connection is put in front by hand; any other is expected among those found and
    // would otherwise be listed twice.
    return [...(status === 'disconnected' ? [named] : []), ...siblings].map((row) => this.summaryOf(row));
  }

  private summaryOf(connection: ConnectionRow): ConnectionSummary {
    return summarize(connection, {
      holdReason: this.holdReason(connection),
      isSyncing: this.passes.has(connection.id),
    });
  }

  // ---- questions before a connection exists

  wizardValidate(credentials: TrackerCredentials): Promise<TrackerWorkspaceIdentity> {
    return this.access.adapterForCredentials(credentials).validateCredentials();
  }

  async wizardGroups(source: CredentialSource): Promise<TrackerGroupListing> {
    return (await this.access.adapterForSource(source)).listGroups();
  }

  async wizardStates(source: CredentialSource, selection: TrackerSelection): Promise<TrackerState[]> {
    return (await this.access.adapterForSource(source)).listStates(selection);
  }

  async wizardIssues(source: CredentialSource, selection: TrackerSelection): Promise<TrackerIssueHead[]> {
    const adapter = await this.access.adapterForSource(source);
    // `listIssueHeads` is optional. Where a client lacks it, the call yields undefined and the
    // full issues are read instead.
    const issues = await (adapter.listIssueHeads?.(selection) ?? adapter.listIssues(selection));
    // Picks the five fields by name, so that the long texts of full issues do not travel on to the
    // caller.
    return issues.map(({ externalId, identifier, title, assignee, stateId }) => ({
      ...{ externalId, identifier, title, assignee, stateId },
    }));
  }

  async wizardFieldOptions(source: CredentialSource): Promise<WizardFieldOptions> {
    const adapter = await this.access.adapterForSource(source);
    const options = await adapter.listFieldOptions();
    // The defaults are worked out from the options just read, so they refer to what this workspace
    // really offers.
    return {
      ...options,
      defaultPriorityMapping: seedDefaultPriorityMapping(adapter.provider, options.priorities),
      defaultCategoryMapping: seedDefaultCategoryMapping(adapter.provider, options.categories),
    };
  }

  wizardPickWorkspace(provider: TrackerProvider): Promise<{ token: string; path: string } | null> {
    return this.access.pickWorkspace(provider);
  }

  wizardInitWorkspace(credentials: TrackerCredentials): Promise<void> {
    return this.access.initWorkspace(credentials);
  }

  reconcilePreview(
    projectId: number,
    issues: readonly Pick<TrackerIssueHead, 'externalId' | 'title'>[],
  ): Promise<ReconcileRow[]> {
    return reconcilePreview(this.deps.db, projectId, issues);
  }

  // ---- the user's rulings

  linksForEntity(entityType: BacklogEntityType, entityId: string): EntityTrackerLink[] {
    return linksForEntity(this.deps.db, entityType, entityId);
  }

  hasLinkedDescendants(entityType: BacklogEntityType, entityId: string): boolean {
    return hasLinkedDescendants(this.deps.db, entityType, entityId);
  }

  stageUnlinkRuling(entityType: BacklogEntityType, entityId: string, ruling: RemovalRuling): void {
    // Only noted here. It takes effect when the event about the item arrives, so it must be staged
    // before the item is removed, and `stop` forgets it.
    this.rulings.stage(entityType, entityId, ruling);
  }

  conflicts(connectionId: string): ConflictSummary[] {
    return listConflictSummaries(this.deps.db, connectionId);
  }

  async resolveConflictChoice(conflictId: number, choice: ConflictChoice): Promise<void> {
    const { db, router } = this.deps;
    const change = await resolveConflictChoice(
      {
        ...{ db, router },
        // Passes the choice on with this service's own write-back, so that it is queued like any
        // other change and sent by the drain scheduled below.
        enqueueStageWriteBack: (...ruled) => enqueueStageWriteBack(this.writeBack, ...ruled),
        enqueueContentWriteBack: (...ruled) => enqueueContentWriteBack(this.writeBack, ...ruled),
      },
      conflictId,
      choice,
    );
    // Nothing to tell or to send if the ruling has changed nothing.
    if (!change) return;
    this.deps.announce(change);
    this.scheduleWriteBackDrain(change.projectId);
  }

  private announce(connectionId: string): void {
    const connection = getConnection(this.deps.db, connectionId);
    // A connection that no longer exists is passed over in silence, because the project to tell is
    // known only from its row.
    if (connection)
      this.deps.announce({ projectId: connection.project_id, connectionId, kind: 'connection' });
  }

  private logError(what: string, details: Record<string, unknown>): void {
    this.deps.logger.error(`[trackerSync] ${what}`, details);
  }
}

const NOT_PAUSED: ClaimDecision = { allowed: false, reason: 'Not paused' };

/**
 * Null means that the connection is paused and the gate has to be asked. In the other cases the
 * status alone answers: active is already allowed, missing or retired is not paused.
 */
function decidedByStatus(connection: ConnectionRow | null): ClaimDecision | null {
  if (!connection || connection.status === 'disconnected') return NOT_PAUSED;
  return connection.status === 'active' ? { allowed: true } : null;
}

/**
 * The gate gets the same description when it is asked, when it holds and when it releases, so it
 * can recognise the tracker without knowing the row or its id.
 */
function claimSubject(connection: ConnectionRow): ClaimSubject {
  return {
    projectId: connection.project_id,
    provider: connection.provider,
    workspaceId: connection.workspace_id,
    workspaceName: connection.workspace_name,
    baseUrl: connection.base_url,
  };
}
