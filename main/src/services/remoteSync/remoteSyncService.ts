/*
 * Decides when each linked project is synced and carries out what a person asks for: linking,
 * leaving, conflicts, held deletes and status. Local edits, a timer, waking up, account events and
 * direct calls all lead to `syncProject`, which lets the engine do the pass and then turns its
 * outcome into a wait, tracker claims and a checksum. Scheduling state lives in memory in one
 * runtime per project, while links, logs and the device go through the store. No pass begins
 * without the switch, a device and a token. Events are followed between `start` and `stop`; a pass
 * still running after `stop` is awaited with `idle`.
 */
import { EventEmitter } from 'node:events';
import { BACKLOG_ENTITY_TYPES, REMOTE_ACTOR, type TaskChangedEvent } from '../../../../shared/types/backlog';
import { isStagingOrigin } from '../../../../shared/types/cloudOrigins';
import type {
  ConflictAction,
  ConflictView,
  ProjectChoices,
  RemoteSyncProjectStatus,
  RemoteSyncStatus,
} from '../../../../shared/types/remoteSync';
import type { RemoteProject, WireClaim } from '../../../../shared/types/remoteSyncWire';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { statement } from '../../database/statement';
import { ENTITY_TABLE } from '../../orchestrator/backlog/entityTable';
import type {
  EnableAnswer,
  EnableProject,
  RemoteSyncFacade,
} from '../../orchestrator/rpc/contracts/remoteSync';
import { emitGuarded } from '../../orchestrator/rpc/events';
import {
  TASK_ALL_CHANNEL,
  type TaskChangeRouter,
  taskChangeEvents,
} from '../../orchestrator/taskChangeRouter';
import { every } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';
import { type CloudAccountHandle, type CloudDevice, computeBackoffMs } from '../cloud';
import type { ConfigManager } from '../configManager';
import { type ConflictDeps, listConflictViews, resolveConflict } from './conflicts';
import { fingerprintProject, type GitRunner, localFingerprint } from './fingerprint';
import { type PassOutcome, RemoteSyncEngine } from './remoteSyncEngine';
import * as store from './store';
import { NO_TOKEN, SyncHttpClient, SyncHttpError } from './syncHttpClient';
import { TrackerClaims } from './trackerClaims';

/**
 * Counted from the last local edit: each further edit of the project starts the wait again.
 */
export const SYNC_DEBOUNCE_MS = 2_000;
/**
 * The tick is also what retries after a failure. No timer is set for the end of a backoff, so the
 * project waits for the first trigger after it.
 */
export const SYNC_TICK_MS = 60_000;

export interface RemoteSyncServiceDeps {
  db: DatabaseLike;
  router: TaskChangeRouter;
  configManager: Pick<ConfigManager, 'isRemoteSyncAvailable' | 'isRemoteSyncEnabled' | 'on' | 'off'>;
  /**
   * With null, `readyClient` answers null and no pass can begin, while the status, the log and the
   * item count still work.
   */
  cloud: CloudAccountHandle | null;
  git: GitRunner;
  logger: LoggerLike;
  reportError: (kind: string, context: Record<string, string>) => void;
  /** Calls back when the computer wakes up. Answers how to end that. */
  subscribeWake: (listener: () => void) => () => void;
  fileFinding: (projectId: number, title: string, body: string) => void;
  restoreExportDir: string;
  now?: () => number;
}

/**
 * Held in memory for one project: made on first use, dropped when the project is disabled, and
 * forgotten at a restart together with its backoff.
 */
interface ProjectRuntime {
  /**
   * Shared by everyone who asks during a pass, and null at rest.
   */
  running: Promise<void> | null;
  /** Somebody wanted a pass while one was running. */
  rerun: boolean;
  /**
   * The handle stays here after the timer has fired, since `runChecksum` compares it to notice an
   * edit.
   */
  debounce: NodeJS.Timeout | undefined;
  /**
   * In milliseconds on the clock of `now`; 0 means there is nothing to wait for.
   */
  backoffUntil: number;
  /**
   * Failed passes since the last good one.
   */
  failures: number;
  /** Whether the last pass came to an end with something new. */
  isUnchecked: boolean;
}

type EnableRefusal = Extract<EnableAnswer, { ok: false }>;

const NOT_READY = 'Sync is not ready: turn it on and sign in to halvoran cloud first';

interface ProjectRow {
  id: number;
  name: string;
  path: string;
}

/**
 * A project without a display order sorts by its id, and the id also breaks ties: project 3
 * without an order comes before project 5 with order 3.
 */
const allProjects = statement<[], ProjectRow>(
  'SELECT id, name, path FROM projects ORDER BY coalesce(display_order, id), id',
);

/** Decides when which project is synced, and is what the page talks to. One pass at a time runs for a project. */
export class RemoteSyncService extends EventEmitter<{ changed: [] }> implements RemoteSyncFacade {
  readonly trackerClaims: TrackerClaims;
  private readonly now: () => number;
  private readonly runtimes = new Map<number, ProjectRuntime>();
  /**
   * Kept with the device it was built for, because its client gives out the token of that one
   * sign-in. `getEngine` replaces it when the device differs.
   */
  private engine: { deviceId: string; engine: RemoteSyncEngine } | null = null;
  /**
   * How to end what `start` began. A list that is not empty also means the service is started.
   */
  private undo: (() => void)[] = [];
  private wasEnabled = false;

  constructor(private readonly deps: RemoteSyncServiceDeps) {
    super();
    this.now = deps.now ?? Date.now;
    // The sign-in and the switch can change after construction, so the claims get functions that
    // look them up at each use instead of values.
    this.trackerClaims = new TrackerClaims({
      db: deps.db,
      now: this.now,
      getClient: () => this.readyClient(),
      getDevice: () => deps.cloud?.getDevice() ?? null,
      isSyncOn: () => deps.configManager.isRemoteSyncEnabled(),
      onClientError: (error) => this.handOffAuthFailure(error),
      log: (projectId, line) => store.appendLog(deps.db, projectId, line),
    });
  }

  start(): void {
    // A second start would double the listeners and the tick, so it does nothing until `stop` has
    // emptied the list.
    if (this.undo.length > 0) return;
    const { configManager, cloud, subscribeWake, logger } = this.deps;
    this.wasEnabled = configManager.isRemoteSyncEnabled();
    // The listeners are kept in constants because `off` needs the very function that was given to
    // `on`.
    const onChange = (event: TaskChangedEvent) => this.handleTaskChanged(event);
    const onSettings = () => this.followSwitch();
    const onDevice = () => this.reconcileDevice();
    const onAccount = () => {
      // The stored device is brought up to date before a pass may begin under the new account
      // state.
      this.reconcileDevice();
      this.syncSoon('unlocked');
    };
    taskChangeEvents.on(TASK_ALL_CHANNEL, onChange);
    configManager.on('config-updated', onSettings);
    cloud?.on('signedOut', onDevice);
    cloud?.on('stateChanged', onAccount);
    // The sign-out hook hands back the promise of `flush`, and an empty function takes its place
    // when there is no cloud, so `stop` can call each entry alike.
    this.undo = [
      () => taskChangeEvents.off(TASK_ALL_CHANNEL, onChange),
      () => configManager.off('config-updated', onSettings),
      () => cloud?.off('signedOut', onDevice),
      () => cloud?.off('stateChanged', onAccount),
      cloud?.onBeforeSignOut(() => this.flush()) ?? (() => {}),
      subscribeWake(() => this.syncSoon('wake')),
      every(SYNC_TICK_MS, logger, () => this.syncAll('tick')),
    ];
    // The sign-in or the switch may have changed while nobody listened, so the stored device is
    // corrected once at the start.
    this.reconcileDevice();
  }

  stop(): void {
    // Ends the newest first. A running pass is not broken off, which is why a caller that needs
    // quiet goes on to await `idle`.
    for (const end of this.undo.toReversed()) end();
    this.undo = [];
    for (const runtime of this.runtimes.values()) clearTimeout(runtime.debounce);
  }

  /** Resolves once no pass is running. */
  async idle(): Promise<void> {
    // Takes the passes that run at this moment; one that begins later is not waited for. A project
    // at rest contributes null, which `Promise.all` accepts.
    await Promise.all([...this.runtimes.values()].map(({ running }) => running));
  }

  // ---- passes

  async syncAll(trigger: string, { force = false } = {}): Promise<void> {
    if (!this.canSync()) return;
    // A project can have a row without a remote id, and such a row has nothing to sync with.
    const linked = store.listProjects(this.deps.db).filter(({ remoteProjectId }) => remoteProjectId);
    // Different projects run side by side, and a backoff of one does not hold up the others.
    await Promise.all(linked.map(({ projectId }) => this.syncProject(projectId, trigger, { force })));
  }

  syncNow(projectId: number): Promise<void> {
    return this.syncProject(projectId, 'now', { force: true });
  }

  private syncSoon(trigger: string): void {
    void this.syncAll(trigger); // a pass never rejects
  }

  /**
   * However many calls arrive during a pass, they set one flag and share one promise, which also
   * covers the extra round. Three calls at once therefore make two passes. The backoff is looked
   * at only when no pass is running, and `force` skips it.
   */
  async syncProject(projectId: number, trigger: string, { force = false } = {}): Promise<void> {
    const runtime = this.runtimeOf(projectId);
    if (runtime.running) {
      runtime.rerun = true;
      return runtime.running;
    }
    const engine = this.getEngine();
    if (!engine || (!force && this.now() < runtime.backoffUntil)) return;
    // There is no await between the check above and this assignment, so two callers cannot both
    // start a pass for the project.
    runtime.running = this.runPasses(projectId, runtime, engine, trigger);
    // Comes after the assignment, so a listener that asks for the status sees the project as
    // syncing.
    this.emitChanged();
    await runtime.running;
  }

  private async runPasses(
    projectId: number,
    runtime: ProjectRuntime,
    engine: RemoteSyncEngine,
    trigger: string,
  ): Promise<void> {
    try {
      // Another round needs a request made meanwhile, the same engine still in place and no wait
      // set by the round before. After a change of device the old engine therefore stops here.
      do {
        // Cleared before the round and not after it, or a request that arrives while the round
        // runs would be lost.
        runtime.rerun = false;
        this.deps.logger.debug('[remoteSync] pass', { projectId, trigger });
        await this.afterPass(projectId, runtime, engine, await engine.syncProject(projectId));
      } while (runtime.rerun && this.engine?.engine === engine && this.now() >= runtime.backoffUntil);
    } catch (error) {
      // Swallowing the error keeps the shared promise from rejecting, on which the callers that
      // start a pass without awaiting it rely.
      this.deps.logger.error('[remoteSync] pass failed', { projectId, error: errorMessage(error) });
    } finally {
      // Reset before the event, so that listeners find the project at rest and a new call can
      // start a pass.
      runtime.running = null;
      this.emitChanged();
    }
  }

  private async afterPass(
    projectId: number,
    runtime: ProjectRuntime,
    engine: RemoteSyncEngine,
    outcome: PassOutcome,
  ): Promise<void> {
    // A paused outcome leaves the wait and the count of failures as they were; a revoked device is
    // also reported to the sign-in.
    if (outcome.status === 'paused' && outcome.reason === 'revoked') this.revoked('device_revoked');
    if (outcome.status === 'failed') {
      const { error } = outcome;
      this.handOffAuthFailure(error);
      // Errors of another kind carry no wait named by the service, so the backoff then rests on
      // the attempt and the cap.
      const retryAfterMs = error instanceof SyncHttpError ? error.retryAfterMs : undefined;
      // The count is raised only afterwards, so the first failure is attempt 0 and the third is
      // attempt 2. The cap of 10 * 60,000 ms is ten minutes.
      const wait = computeBackoffMs({ attempt: runtime.failures, capMs: 10 * 60_000, retryAfterMs });
      runtime.backoffUntil = this.now() + wait;
      runtime.failures += 1;
    }
    if (outcome.status !== 'ok') return;
    runtime.failures = 0;
    runtime.backoffUntil = 0;
    // The counterpart of `holdForJoin` in `enableProject`. It is reached only after a good pass,
    // so a join whose first pass fails keeps its trackers on hold.
    await this.trackerClaims.resumeAfterJoin(projectId);
    await this.refreshClaims(projectId, outcome.claims);
    // A check still owed from an earlier pass stays owed, even if this one pushed nothing.
    runtime.isUnchecked ||= outcome.pushed > 0;
    // When another round is already wanted, the check is left to it, since the data is about to
    // move again.
    if (runtime.isUnchecked && !runtime.rerun) await this.runChecksum(projectId, runtime, engine);
  }

  private async refreshClaims(projectId: number, claims: readonly WireClaim[]): Promise<void> {
    await this.trackerClaims.refresh(projectId, claims);
    // Rows without a remote id drop out through the empty array: ids "a", null and "b" give "a"
    // and "b". All projects are read, not just the one that was synced.
    const linked = store.listProjects(this.deps.db).flatMap(({ remoteProjectId }) => remoteProjectId ?? []);
    this.trackerClaims.releaseForgotten(linked, claims);
  }

  /** Whether this computer and the service hold the same. What still waits would only seem to be a difference. */
  private async runChecksum(
    projectId: number,
    runtime: ProjectRuntime,
    engine: RemoteSyncEngine,
  ): Promise<void> {
    const { db, logger, reportError } = this.deps;
    // Returning here leaves `isUnchecked` set, so the next good pass tries again.
    if (store.listWaiting(db, projectId).length + store.listTombstones(db, projectId).length > 0) return;
    try {
      // Each local edit puts a new timer in `debounce`. As long as the handle is the one
      // remembered here, nobody has edited since, and the engine can ask for that through the
      // callback.
      const edit = runtime.debounce;
      const status = await engine.checksum(projectId, () => runtime.debounce === edit);
      if (status !== 'match' && status !== 'mismatch') return; // somebody was faster; a later pass asks again
      // Cleared for a mismatch too, so it is reported once and not after every pass; pushing
      // something makes a new check due.
      runtime.isUnchecked = false;
      store.appendLog(db, projectId, `checksum: ${status}`);
      if (status === 'mismatch') reportError('checksum_mismatch', { projectId: String(projectId) });
    } catch (error) {
      // The pass itself went well, so a failed check sets no backoff. It stays owed and is tried
      // after a later pass.
      logger.warn('[remoteSync] checksum failed', { projectId, error: errorMessage(error) });
    }
  }

  /** Pushes what is pending while the sign-in still holds. */
  async flush(): Promise<void> {
    // Forced, because a backoff would otherwise hold back pending edits beyond the moment the
    // sign-in ends.
    await this.syncAll('sign_out', { force: true });
  }

  // ---- what makes a pass begin

  private handleTaskChanged({ projectId, taskId, action, actor, task }: TaskChangedEvent): void {
    // An event emitter runs its listeners inside the `emit` call, so an error thrown here would
    // land in the code that changed the task.
    try {
      // What a pass writes into the backlog comes back as an event with the remote actor. Without
      // this check each pull would set off another pass. Items of an experiment take no part in
      // sync.
      if (actor === REMOTE_ACTOR || task.experiment_id) return;
      const engine = this.getEngine();
      if (!engine || !store.getProject(this.deps.db, projectId)?.remoteProjectId) return;
      // A deletion is not noted with the engine, but it starts the timer below like any other
      // change.
      if (action !== 'deleted') engine.noteLocalChange(projectId, task.type, taskId);
      const runtime = this.runtimeOf(projectId);
      // Edits at 0 s and 1.5 s make one pass at 3.5 s. The new timer does not keep the process
      // alive by itself.
      clearTimeout(runtime.debounce);
      runtime.debounce = setTimeout(
        () => void this.syncProject(projectId, 'write'),
        SYNC_DEBOUNCE_MS,
      ).unref();
    } catch (error) {
      this.deps.logger.error('[remoteSync] change listener failed', { error: errorMessage(error) });
    }
  }

  private followSwitch(): void {
    const isEnabled = this.deps.configManager.isRemoteSyncEnabled();
    // The event also arrives when the switch has not moved, and then there is nothing to follow.
    if (isEnabled === this.wasEnabled) return;
    this.wasEnabled = isEnabled;
    // Runs for both directions: the stored device must be active before the first pass begins, and
    // inactive once sync is off.
    this.reconcileDevice();
    if (isEnabled) this.syncSoon('enabled');
  }

  /** New refs bear the code of this computer exactly while it syncs. */
  private reconcileDevice(): void {
    const { db, cloud, configManager } = this.deps;
    const device = cloud?.getDevice();
    const known = store.getDevice(db);
    // Signed in, the stored device follows the switch. Signed out, the row is kept and merely set
    // inactive, because `conflictDeps` still reads the device id from it.
    if (device) store.putDevice(db, { ...device, active: configManager.isRemoteSyncEnabled() });
    else if (known?.active) store.putDevice(db, { ...known, active: false });
    this.emitChanged();
  }

  // ---- who may talk to the service

  private canSync(): boolean {
    return this.readyClient() !== null;
  }

  private readyClient(): SyncHttpClient | null {
    const { cloud, configManager } = this.deps;
    const device = cloud?.getDevice();
    // The single gate for talking to the service. The token is checked here too, so a device
    // without one counts as not ready.
    if (!cloud || !device || !configManager.isRemoteSyncEnabled() || !cloud.getToken()) return null;
    return this.clientOf(cloud, device);
  }

  /** Of one sign-in: a later one's token never goes to an earlier one's service. */
  private clientOf(cloud: CloudAccountHandle, { origin, deviceId }: CloudDevice): SyncHttpClient {
    return new SyncHttpClient({
      ...{ origin, fetch: cloud.fetch, appVersion: cloud.appVersion },
      // Looked up for each use, so a client that the engine keeps for long gets a renewed token,
      // while a client of an earlier device gets null.
      getToken: () => (cloud.getDevice()?.deviceId === deviceId ? cloud.getToken() : null),
    });
  }

  private getEngine(): RemoteSyncEngine | null {
    const client = this.readyClient();
    const deviceId = this.deps.cloud?.getDevice()?.deviceId;
    if (!client || !deviceId) return null;
    // Making a new engine here is also the signal for `runPasses` to end the loop of the old one.
    if (this.engine?.deviceId !== deviceId) {
      const { db, router, now, restoreExportDir, fileFinding } = this.deps;
      const deps = { db, router, client, deviceId, now, restoreExportDir, onFinding: fileFinding };
      this.engine = { deviceId, engine: new RemoteSyncEngine(deps) };
    }
    return this.engine.engine;
  }

  handOffAuthFailure(error: unknown): void {
    // An error about a missing token is no refusal of the current device by the service, so it
    // must not mark the sign-in as revoked.
    if (!(error instanceof SyncHttpError) || error.code === NO_TOKEN) return;
    if (error.kind === 'auth') this.revoked('unauthorized');
    if (error.kind === 'revoked') this.revoked('device_revoked');
  }

  private revoked(reason: string): void {
    this.deps.cloud?.markRevoked(reason);
  }

  // ---- taking part

  async getProjectChoices(projectId: number): Promise<ProjectChoices> {
    const client = this.readyClient();
    if (!client) throw new Error(NOT_READY);
    const project = this.requireProject(projectId);
    const fingerprint = await fingerprintProject(project.path, this.deps.git);
    const { projects } = (await client.listProjects()).body;
    // Projects linked to another local project are not offered, because `refusalToJoin` would turn
    // them down. The link of this very project stays in the list.
    const linked = store
      .listProjects(this.deps.db)
      .flatMap((known) => (known.projectId === projectId ? [] : (known.remoteProjectId ?? [])));
    const offered = projects.filter(({ id }) => !linked.includes(id));
    const toChoice = ({ id, name, createdAt }: RemoteProject) => ({ id, name, createdAt });
    // Without a fingerprint the right side is undefined, which equals no text, so every project
    // ends up among the others.
    const isMatch = (remote: RemoteProject) => remote.fingerprint === fingerprint?.wire;
    return {
      projectId,
      fingerprint: fingerprint?.canonical ?? null,
      localItemCount: this.localItemCount(projectId),
      matches: offered.filter(isMatch).map(toChoice),
      others: offered.filter((remote) => !isMatch(remote)).map(toChoice),
    };
  }

  async enableProject(choice: EnableProject): Promise<EnableAnswer> {
    const { db, git } = this.deps;
    const { projectId } = choice;
    const client = this.readyClient();
    if (!client) return { ok: false, reason: 'not_ready', message: NOT_READY };
    const project = this.requireProject(projectId);
    const fingerprint = (await fingerprintProject(project.path, git))?.wire ?? null;
    if (choice.mode === 'create') {
      // A folder without a usable fingerprint still needs one to create a project, so a local one
      // takes its place. A join stores null instead.
      const name = fingerprint ?? localFingerprint();
      const answer = await this.createRemote(client, project.name, name);
      // A refusal returns before `optIn`, so the store keeps no link to a project that was not
      // created.
      if (!('remoteId' in answer)) return answer;
      store.optIn(db, projectId, answer.remoteId, name);
      store.appendLog(db, projectId, `created remote project ${answer.remoteId}`);
    } else {
      const refusal = await this.refusalToJoin(client, projectId, choice.remoteProjectId);
      if (refusal) return refusal;
      store.optIn(db, projectId, choice.remoteProjectId, fingerprint);
      // Done before the pass starts and before the caller gets its answer, so a tracker is already
      // on hold when the backlogs begin to merge.
      this.trackerClaims.holdForJoin(projectId);
    }
    // It may have taken part before, and the service remembers how far it was.
    store.updateProject(db, projectId, { resetNextPull: true });
    // Not awaited: the answer means that the project is linked, not that it is synced. Force skips
    // a backoff left from before.
    void this.syncProject(projectId, 'linked', { force: true });
    return { ok: true };
  }

  /** Two projects of one computer would take each other's items away. */
  private async refusalToJoin(
    client: SyncHttpClient,
    projectId: number,
    remoteId: string,
  ): Promise<EnableRefusal | null> {
    const refuse = (message: string): EnableRefusal => ({ ok: false, reason: 'refused', message });
    const known = store
      .listProjects(this.deps.db)
      .find(({ remoteProjectId }) => remoteProjectId === remoteId);
    // Checked first because it needs no request. Joining the project it is already linked to is
    // allowed.
    if (known && known.projectId !== projectId)
      return refuse('Another project on this computer is joined to it already.');
    try {
      const { projects } = (await client.listProjects()).body;
      // An unknown id and one of another account look alike here, since neither is in the list of
      // this account.
      if (projects.some(({ id }) => id === remoteId)) return null;
      return refuse('Your account does not have that project.');
    } catch (error) {
      return this.refusalOf(error);
    }
  }

  private async createRemote(
    client: SyncHttpClient,
    name: string,
    fingerprint: string,
  ): Promise<{ remoteId: string } | EnableRefusal> {
    try {
      return { remoteId: (await client.createProject(name, fingerprint)).body.project.id };
    } catch (error) {
      return this.refusalOf(error);
    }
  }

  private refusalOf(error: unknown): EnableRefusal {
    // Anything but an error of the sync client is passed on to the caller, so a programming error
    // does not show up as a refusal.
    if (!(error instanceof SyncHttpError)) throw error;
    this.handOffAuthFailure(error);
    const project = error.details?.['project'];
    // The existing project goes along so that the caller can offer to join it. If the details lack
    // it, the general refusal below is used.
    if (error.code === 'project_exists' && isRecord(project)) {
      const message = 'Another computer already syncs this repository.';
      return { ok: false, reason: 'project_exists', message, project: project as unknown as RemoteProject };
    }
    const message = error.kind === 'network' ? 'The cloud cannot be reached.' : 'The cloud refused it.';
    return { ok: false, reason: 'refused', message };
  }

  /** The backlog here and the project at the service stay as they are. */
  async disableProject(projectId: number): Promise<void> {
    // The order matters. The timer goes first so that it starts no new pass, then the running pass
    // ends, and conflicts and claims are dealt with while the link still exists. Dropping the
    // runtime last lets a later link begin without an old backoff.
    const runtime = this.runtimes.get(projectId);
    clearTimeout(runtime?.debounce);
    await runtime?.running;
    await this.uploadConflicts(projectId);
    await this.trackerClaims.releaseAll(projectId);
    store.optOut(this.deps.db, projectId);
    this.runtimes.delete(projectId);
    this.emitChanged();
  }

  /** Only this computer has them, and with them the values that a deletion elsewhere took. */
  private async uploadConflicts(projectId: number): Promise<void> {
    const remoteId = store.getProject(this.deps.db, projectId)?.remoteProjectId;
    if (!remoteId) return;
    try {
      // A failure here is logged and does not keep the project from being disabled.
      await this.getEngine()?.uploadConflicts(projectId, remoteId);
    } catch (error) {
      this.handOffAuthFailure(error);
      this.deps.logger.warn('[remoteSync] conflicts wait until the project is synced again', {
        ...{ projectId, error: errorMessage(error) },
      });
    }
  }

  // ---- what a person decides

  listConflicts(projectId: number, view: 'open' | 'resolved'): ConflictView[] {
    return listConflictViews(this.conflictDeps(), projectId, view);
  }

  async resolveConflict(
    conflictId: string,
    action: ConflictAction,
  ): Promise<{ ok: true } | { ok: false; message: string }> {
    const answer = await resolveConflict(this.conflictDeps(), conflictId, action);
    if (!answer.ok) return answer;
    // The decision is stored by now, so the page is told at once and the pass that follows is not
    // awaited.
    this.emitChanged();
    void this.syncProject(answer.projectId, 'resolved', { force: true });
    return { ok: true };
  }

  private conflictDeps(): ConflictDeps {
    const { db, router, cloud } = this.deps;
    // Without a sign-in the id comes from the stored device, so conflicts can be decided while
    // signed out.
    const deviceId = cloud?.getDevice()?.deviceId ?? store.getDevice(db)?.deviceId ?? '';
    return { db, router, deviceId, deviceName: (id) => cloud?.deviceName(id) ?? null, now: this.now };
  }

  async confirmHeldDeletes(projectId: number): Promise<void> {
    // The approval comes first and the forced pass after it, so that this pass already finds the
    // deletes released.
    (await this.engineAtRest(projectId)).approveHeldDeletes(projectId);
    this.emitChanged();
    await this.syncNow(projectId);
  }

  async restoreHeldDeletes(projectId: number): Promise<number> {
    // Waits for a running pass first, then answers how many were restored. It starts no pass of
    // its own.
    const restored = await (await this.engineAtRest(projectId)).restoreHeldDeletes(projectId);
    this.emitChanged();
    return restored;
  }

  /** The database here is older than what was synced, and a person wants to go on. */
  async resumeAfterRewind(projectId: number): Promise<void> {
    (await this.engineAtRest(projectId)).resumeAfterRewind(projectId);
    await this.syncNow(projectId);
  }

  private async engineAtRest(projectId: number): Promise<RemoteSyncEngine> {
    // The wait comes before the engine is fetched, because the sign-in can change during the pass
    // and with it the engine.
    await this.runtimes.get(projectId)?.running;
    const engine = this.getEngine();
    if (!engine) throw new Error('Sync is not ready');
    return engine;
  }

  // ---- what a person sees

  getStatus(): RemoteSyncStatus {
    const { db, cloud, configManager } = this.deps;
    // Where sync is not available, nothing else is read, neither the account nor the database.
    if (!configManager.isRemoteSyncAvailable()) return { available: false };
    const device = cloud?.getDevice() ?? null;
    return {
      available: true,
      enabled: configManager.isRemoteSyncEnabled(),
      cloudState: cloud?.getState() ?? 'signed_out',
      device: device && { name: device.deviceName, code: device.deviceCode },
      serverOrigin: device?.origin ?? null,
      staging: device !== null && isStagingOrigin(device.origin),
      signedIn: device !== null,
      projects: allProjects(db)
        .all()
        .map(({ id, name }) => this.projectStatus(id, name)),
    };
  }

  private projectStatus(projectId: number, name: string): RemoteSyncProjectStatus {
    const { db } = this.deps;
    const project = store.getProject(db, projectId);
    // A plain lookup, so that asking for the status does not create a runtime.
    const runtime = this.runtimes.get(projectId);
    // A wait that has run out stays in the runtime until a good pass resets it, so the time is
    // compared here and shown as null once it is over.
    const waits = runtime && runtime.backoffUntil > this.now();
    const open = project ? store.listConflictRows(db, projectId, { open: true }) : [];
    const claims = project ? store.listClaims(db, projectId) : [];
    // A conflict that has a decision pending is no longer counted as open. A claim is listed if
    // its state begins with "held" and its holder has a label, and it is ours only in the state
    // `held_by_you`.
    return {
      ...{ projectId, name },
      remoteProjectId: project?.remoteProjectId ?? null,
      status: project?.status ?? null,
      statusDetail: project?.statusDetail ?? null,
      lastSyncAt: project?.lastSyncAt ?? null,
      syncing: Boolean(runtime?.running),
      backoffUntil: waits ? new Date(runtime.backoffUntil).toISOString() : null,
      openConflicts: open.filter(({ pendingResolution }) => pendingResolution === null).length,
      heldDeletes: project?.deleteHold.held ?? 0,
      trackerClaims: claims.flatMap(({ state, holderLabel }) =>
        holderLabel && state.startsWith('held')
          ? [{ label: holderLabel, mine: state === 'held_by_you' }]
          : [],
      ),
    };
  }

  getLog(projectId: number): string[] {
    return store.readLog(this.deps.db, projectId);
  }

  localItemCount(projectId: number): number {
    // A count query returns a row even for an empty table, so the result is present for each type.
    // Two types with 3 and 2 rows add up to 5.
    const counts = itemCounts.map((count) => count(this.deps.db).get(projectId)!.count);
    return counts.reduce((sum, count) => sum + count, 0);
  }

  private requireProject(projectId: number): ProjectRow {
    const project = allProjects(this.deps.db)
      .all()
      .find(({ id }) => id === projectId);
    if (!project) throw new Error(`Project ${projectId} not found`);
    return project;
  }

  private runtimeOf(projectId: number): ProjectRuntime {
    const known = this.runtimes.get(projectId);
    if (known) return known;
    const idle = { running: null, rerun: false, debounce: undefined, backoffUntil: 0, failures: 0 };
    // Starts as true, so the first good pass after a restart or a new link runs the checksum even
    // if it pushed nothing.
    const runtime: ProjectRuntime = { ...idle, isUnchecked: true };
    this.runtimes.set(projectId, runtime);
    return runtime;
  }

  private emitChanged(): void {
    emitGuarded(this, 'changed', undefined);
  }
}

/**
 * One statement for each entity type. A table name cannot be bound as a parameter, so it comes
 * from the fixed map, while the project id is bound. Experiment items are left out, as they are in
 * `handleTaskChanged`.
 */
const itemCounts = BACKLOG_ENTITY_TYPES.map((type) =>
  statement<[projectId: number], { count: number }>(
    `SELECT count(*) AS count FROM ${ENTITY_TABLE[type]} WHERE project_id = ? AND experiment_id IS NULL`,
  ),
);
