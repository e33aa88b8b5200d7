/*
 * Carries one computer's sign-in from the browser to the store, unlocks it after a restart, checks
 * it with the cloud and ends it. `row` mirrors the stored record and `token` is the secret in
 * memory; the state told to others is derived from both and from whether the keychain is
 * available. Slow steps note the `generation` or the `SignInRun` before they wait and compare it
 * afterwards, so that a late answer doesn't undo a newer sign-in. Failed account requests pass
 * through one handler, which can revoke the sign-in or put off the next unforced check. Listeners
 * learn of changes through `stateChanged`.
 */
import { EventEmitter } from 'node:events';
import {
  type CloudAccountState,
  type CloudDeviceList,
  type CloudDeviceSummary,
  type CloudDisplayState,
  type CloudLastError,
  type CloudSignInFailure,
  type CloudStatus,
  DEVICE_TOKEN_RE,
  type StoredCloudState,
} from '../../../../shared/types/cloudAccount';
import { isStagingOrigin } from '../../../../shared/types/cloudOrigins';
import type { LoggerLike } from '../../../../shared/types/seams';
import { emitGuarded } from '../../orchestrator/rpc/events';
import type { SecretStore } from '../../shell';
import { inBackground } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';
import type { FetchLike } from '../../utils/httpRequest';
import type { CloudAccountEvents, CloudAccountHandle, CloudDevice } from './accountHandle';
import {
  type AccountsHttpClient,
  CloudHttpError,
  type ListedDevice,
  type Registration,
} from './accountsHttpClient';
import { computeBackoffMs, DEFAULT_RATE_LIMIT_BACKOFF_MS } from './backoff';
import type { CloudAccountRecord, CloudAccountStore } from './cloudAccountStore';
import {
  CloudAlreadySignedInError,
  CloudNotAvailableError,
  CloudNotSignedInError,
  CloudSignInInProgressError,
  CloudSignInStartError,
} from './cloudErrors';
import { startLoopbackCallbackServer } from './loopbackCallback';
import { SignInRun } from './signIn';

/**
 * Ten minutes for the person in the browser, five seconds for revoking a device.
 */
export const DEFAULT_CLOUD_TIMEOUTS = { browserMs: 10 * 60_000, signOutMs: 5_000 };
/**
 * Counts from the last good account check and holds back unforced checks only.
 */
export const MIN_ACCOUNT_REFRESH_GAP_MS = 60_000;
/**
 * For the hooks together, as they run side by side: two that take 4 seconds each still fit.
 */
export const BEFORE_SIGN_OUT_BUDGET_MS = 5_000;

export interface CloudAccountServiceDeps {
  store: CloudAccountStore;
  createHttpClient: (origin: string) => AccountsHttpClient;
  fetch: FetchLike;
  secrets: SecretStore;
  openExternal: (address: string) => Promise<unknown>;
  /**
   * A function, like the configured origin below, so that a changed setting takes effect without a
   * new service.
   */
  isEnabled: () => boolean;
  isDevBuild: () => boolean;
  getConfiguredOrigin: () => string;
  appVersion: string;
  platform: string;
  defaultDeviceName: () => string;
  logger: LoggerLike;
  captureError: (seam: string, error: unknown, tags: Record<string, string>) => void;
  timeouts?: Partial<typeof DEFAULT_CLOUD_TIMEOUTS>;
  startLoopback?: typeof startLoopbackCallbackServer;
  random?: () => number;
}

export type CloudSignInResult = { ok: true } | { ok: false; failure: CloudSignInFailure };

/**
 * Owns this computer's sign-in. The token stands here in memory and in the database as the keychain has encrypted it,
 * and nowhere else. The keychain is asked once at the start and otherwise only when a person wants it.
 */
export class CloudAccountService extends EventEmitter<CloudAccountEvents> implements CloudAccountHandle {
  readonly fetch: FetchLike;
  readonly appVersion: string;
  private readonly timeouts: typeof DEFAULT_CLOUD_TIMEOUTS;
  private row: CloudAccountRecord | null;
  private token: string | null = null;
  /**
   * The keychain can't be used for now, which says nothing about the ciphertext. Held in memory
   * and not in the row, so the next start tries afresh.
   */
  private areSecretsUnavailable = false;
  private hasTriedAtStart = false;
  private unlocking: Promise<CloudAccountState> | null = null;
  private bootUnlock: NodeJS.Timeout | undefined;

  private signInRun: SignInRun | null = null;
  /**
   * True as soon as a sign-in begins, while `signInRun` is set only once the run has started. This
   * keeps a second sign-in out in between.
   */
  private isSigningIn = false;
  private lastSignInFailure: CloudSignInFailure | null = null;

  /** Raised when what earlier requests were about is over. Their answers then change nothing. */
  private generation = 0;
  private readonly requests = new Set<AbortController>();
  /**
   * The generation stands beside the promise so that a check of an earlier sign-in isn't handed to
   * callers of the present one.
   */
  private refreshing: { generation: number; done: Promise<CloudStatus> } | null = null;
  private lastError: CloudLastError | null = null;
  /**
   * The `attempt` of the next backoff. A good account check sets it back to 0.
   */
  private consecutiveFailures = 0;
  private lastAccountOkMs: number | null = null;
  private readonly beforeSignOut = new Set<() => Promise<void>>();
  private readonly deviceNames = new Map<string, string>();
  /** Computers whose name was asked for, which happens once. */
  private readonly soughtNames = new Set<string>();

  constructor(private readonly deps: CloudAccountServiceDeps) {
    super();
    // Node warns of a possible leak above 10 listeners for one event.
    this.setMaxListeners(50);
    this.fetch = deps.fetch;
    this.appVersion = deps.appVersion;
    this.timeouts = { ...DEFAULT_CLOUD_TIMEOUTS, ...deps.timeouts };
    this.row = deps.store.read();
  }

  // ---- for everything that talks to the cloud

  getDevice(): CloudDevice | null {
    // `needs_update` still gives a device. An unavailable keychain takes it away although the row
    // is intact.
    if (!this.row || this.areSecretsUnavailable || !isUsable(this.row.state)) return null;
    const { origin, accountId, deviceId, deviceCode, deviceName } = this.row;
    return { origin, accountId, deviceId, deviceCode, deviceName };
  }

  getToken(): string | null {
    return this.token;
  }

  getState(): CloudAccountState {
    // The order matters. An unavailable keychain hides the stored state, and `revoked` and
    // `undecryptable` must come before the look at the token, which is null then and would read as
    // `locked`.
    if (!this.row) return 'signed_out';
    if (this.areSecretsUnavailable) return 'secrets_unavailable';
    if (this.row.state === 'revoked' || this.row.state === 'undecryptable') return this.row.state;
    return this.token === null ? 'locked' : this.row.state;
  }

  deviceName(deviceId: string): string | null {
    const known = this.deviceNames.get(deviceId);
    // Marking the id before the request means that one the cloud doesn't list won't start a new
    // request with each look.
    if (known === undefined && this.token && !this.soughtNames.has(deviceId)) {
      this.soughtNames.add(deviceId);
      inBackground('[cloud] names of computers', this.deps.logger, async () => {
        await this.listDevices();
        // Listeners ask again when they hear this. If the name is still unknown there is nothing
        // to tell.
        if (this.deviceNames.has(deviceId)) this.tellState();
      });
    }
    return known ?? null;
  }

  markRevoked(reason: string): void {
    // A second report of the same revocation ends here, so listeners hear of it once.
    if (!this.row || this.row.state === 'revoked') return;
    // The row stays in the store as `revoked`, so the next start knows it and the status can still
    // name the account. Raising the generation below makes answers to requests with the old token
    // count for nothing here.
    this.writeState('revoked');
    this.token = null;
    this.areSecretsUnavailable = false;
    this.generation += 1;
    this.deps.logger.warn('[cloud] device revoked', { reason });
    emitGuarded(this, 'revoked', reason);
    this.tellState();
  }

  requestAccountRefresh(): void {
    // `runRefresh` would throw with the cloud turned off, which a background caller can't use.
    if (!this.deps.isEnabled()) return;
    inBackground('[cloud] account check', this.deps.logger, () => this.runRefresh(false));
  }

  onBeforeSignOut(hook: () => Promise<void>): () => void {
    this.beforeSignOut.add(hook);
    return () => void this.beforeSignOut.delete(hook);
  }

  // ---- the saved sign-in

  scheduleBootUnlock(delayMs: number): void {
    // A second call replaces the earlier timer. `unref` lets the process end without waiting for
    // it, and whether the cloud is enabled is asked when it fires.
    clearTimeout(this.bootUnlock);
    this.bootUnlock = setTimeout(() => {
      if (this.deps.isEnabled()) inBackground('[cloud] unlock', this.deps.logger, () => this.unlock('boot'));
    }, delayMs).unref();
  }

  /** The keychain may ask the person, who can refuse and is then not asked again unasked. */
  async unlock(reason: 'boot' | 'user', { explicitRetry = false } = {}): Promise<CloudAccountState> {
    // Lets an unlock under way end first, so that the checks below see its outcome. If it found
    // the token, the keychain isn't asked a second time.
    await this.unlocking;
    const isRetry = reason === 'user' && explicitRetry;
    const { row } = this;
    if (!row || row.state === 'revoked' || this.token !== null) return this.getState();
    // After a failure `reason` 'user' is not enough by itself; the person must ask for a retry
    // expressly.
    if ((row.state === 'undecryptable' || this.areSecretsUnavailable) && !isRetry) return this.getState();
    if (reason === 'boot' && this.hasTriedAtStart) return this.getState();
    // Marked before the wait, so that a failed try at the start counts too.
    this.hasTriedAtStart ||= reason === 'boot';
    this.unlocking = this.decrypt(row, isRetry);
    try {
      return await this.unlocking;
    } finally {
      this.unlocking = null;
    }
  }

  /**
   * A text of the right form becomes the token. A text of another form or a refusal is stored as
   * `undecryptable` and outlasts a restart, while an unavailable keychain is only remembered in
   * memory.
   */
  private async decrypt(row: CloudAccountRecord, askAgain: boolean): Promise<CloudAccountState> {
    const { secrets, logger } = this.deps;
    const before = this.getState();
    const { generation } = this;
    await secrets.loadKey({ askAgain });
    // Loading the key may take as long as a person takes to answer. If the sign-in was ended or
    // replaced meanwhile, this ciphertext is out of date and is not decrypted.
    if (generation !== this.generation || this.row?.deviceId !== row.deviceId) return this.getState();
    try {
      const token = secrets.decrypt(row.tokenCiphertext);
      if (DEVICE_TOKEN_RE.test(token)) {
        this.token = token;
        this.areSecretsUnavailable = false;
        // Happens after an explicit retry, which withdraws the stored verdict. A row in
        // `needs_update` keeps its state.
        if (row.state === 'undecryptable') this.writeState('ok');
      } else {
        this.writeState('undecryptable');
      }
    } catch (error) {
      if (error instanceof Error && error.name === 'SecretsUnavailableError') {
        this.areSecretsUnavailable = true;
        logger.warn('[cloud] OS secret storage is unavailable; the saved sign-in stays locked');
      } else {
        this.areSecretsUnavailable = false;
        logger.warn('[cloud] the saved sign-in could not be decrypted');
        this.writeState('undecryptable');
      }
    }
    const after = this.getState();
    // Listeners run in a microtask, after this stretch of code has its result, and hear nothing if
    // the state is as before.
    if (after !== before) queueMicrotask(() => this.tellState());
    return after;
  }

  async unlockStatus(options?: { explicitRetry?: boolean }): Promise<CloudStatus> {
    this.requireEnabled();
    await this.unlock('user', options);
    return this.getStatus();
  }

  // ---- signing in and out

  async startSignIn(options: { deviceName?: string } = {}): Promise<{ expiresAt: string }> {
    // Returns once the run has started. The rest goes on in `followSignIn`, and its outcome shows
    // in events and in the status.
    const { run } = await this.beginSignIn(options);
    return { expiresAt: run.expiresAt };
  }

  async signIn(options: { deviceName?: string } = {}): Promise<CloudSignInResult> {
    return (await this.beginSignIn(options)).done;
  }

  /**
   * `done` comes inside an object on purpose: an async function that returned the promise itself
   * would wait for the whole sign-in, and `startSignIn` could not answer early.
   */
  private async beginSignIn({ deviceName }: { deviceName?: string }) {
    this.requireEnabled();
    if (this.isSigningIn) throw new CloudSignInInProgressError();
    // A locked sign-in still counts, as its row is usable. A `revoked` or `undecryptable` row
    // doesn't stand in the way and is replaced.
    if (this.row && isUsable(this.row.state)) throw new CloudAlreadySignedInError();
    const { deps } = this;
    const origin = deps.getConfiguredOrigin();
    // Set before the first wait, so that a second call meanwhile fails the check above.
    this.isSigningIn = true;
    try {
      const run = await SignInRun.start({
        ...{ origin, platform: deps.platform, appVersion: deps.appVersion, openExternal: deps.openExternal },
        isDevBuild: deps.isDevBuild(),
        deviceName: deviceName?.trim() || deps.defaultDeviceName(),
        browserMs: this.timeouts.browserMs,
        client: deps.createHttpClient(origin),
        startLoopback: deps.startLoopback ?? startLoopbackCallbackServer,
      });
      this.signInRun = run;
      this.tellState();
      return { run, done: this.followSignIn(run, origin) };
    } catch (error) {
      // Without this a failed start would block later sign-ins. `CloudSignInStartError` is also
      // kept for the status; other errors are just passed on.
      this.isSigningIn = false;
      if (error instanceof CloudSignInStartError) {
        this.lastSignInFailure = { code: error.code, httpStatus: null, at: now() };
        this.tellState();
      }
      throw error;
    }
  }

  private async followSignIn(run: SignInRun, origin: string): Promise<CloudSignInResult> {
    const outcome = await run.finish();
    // `cancelSignIn` and `stop` clear `signInRun`, so a run that no longer finds itself there must
    // not touch the shared state.
    const isCurrent = this.signInRun === run;
    if ('failure' in outcome) {
      const { code, httpStatus, error } = outcome.failure;
      const failure = { code: isCurrent ? code : ('cancelled' as const), httpStatus, at: now() };
      if (isCurrent) this.endSignIn(failure, error);
      return { ok: false, failure };
    }
    const { registration } = outcome;
    if (!isCurrent) {
      // The registration succeeded in spite of the cancellation, so the device it made is taken
      // back.
      await this.revokeUnkept(origin, registration.token);
      return { ok: false, failure: { code: 'cancelled', httpStatus: null, at: now() } };
    }
    return this.keepDevice(run, origin, registration);
  }

  private async keepDevice(
    run: SignInRun,
    origin: string,
    { token, ...device }: Registration,
  ): Promise<CloudSignInResult> {
    const { secrets, store } = this.deps;
    try {
      await secrets.loadKey({ askAgain: true });
      // A cancellation while the keychain was asking must keep the device out of the store. The
      // throw leads to the `catch`, which revokes it.
      if (this.signInRun !== run) throw new Error('the sign-in was cancelled');
      // Has to be worked out before `this.row` is replaced. It is false when the old row has the
      // same device id.
      const isNewDevice = this.row?.deviceId !== device.deviceId;
      const fresh = { displayLogin: null, state: 'ok', createdAt: now(), lastOkAt: null } as const;
      store.upsert({ origin, ...device, ...fresh, tokenCiphertext: secrets.encrypt(token) });
      this.row = store.read();
      this.token = token;
      this.areSecretsUnavailable = false;
      this.generation += 1;
      this.lastSignInFailure = null;
      this.lastError = null;
      this.lastAccountOkMs = null;
      // Cleared before the events, so that a listener who reads the status finds `signed_in` and
      // not `signing_in`.
      this.clearSignIn();
      emitGuarded(this, 'signedIn', { isNewDevice });
      this.tellState();
      this.requestAccountRefresh(); // tells the name of the account
      return { ok: true };
    } catch (error) {
      await this.revokeUnkept(origin, token);
      const isLocked = error instanceof Error && error.name === 'SecretsUnavailableError';
      const code = isLocked ? ('secrets_unavailable' as const) : ('unexpected' as const);
      const failure = { code, httpStatus: null, at: now() };
      // Asked again after the revocation, during which the person may have cancelled; the status
      // then keeps no failure of this run.
      if (this.signInRun === run) this.endSignIn(failure, error);
      return { ok: false, failure };
    }
  }

  private async revokeUnkept(origin: string, token: string): Promise<void> {
    try {
      await this.revoke(origin, token);
    } catch {
      this.deps.logger.warn('[cloud] could not revoke a device that was not kept');
    }
  }

  /**
   * Takes the token as an argument, so it also serves a device that was never stored. The origin
   * is that of the device, as the settings may name another by now.
   */
  private revoke(origin: string, token: string): Promise<unknown> {
    const client = this.deps.createHttpClient(origin);
    return client.revokeSelf(token, AbortSignal.timeout(this.timeouts.signOutMs));
  }

  private endSignIn(failure: CloudSignInFailure, error: unknown): void {
    this.clearSignIn();
    this.lastSignInFailure = failure;
    const { code, httpStatus } = failure;
    // Codes such as `cancelled` or `ref_code_taken` are ordinary outcomes and go to the log alone.
    if (['bad_response', 'bad_request', 'unexpected'].includes(code)) {
      this.deps.captureError('cloud-signin', error, { code, httpStatus: String(httpStatus ?? 'none') });
    }
    this.deps.logger.info('[cloud] sign-in did not complete', { code });
    this.tellState();
  }

  private clearSignIn(): void {
    this.signInRun = null;
    this.isSigningIn = false;
  }

  cancelSignIn(): { cancelled: boolean } {
    this.requireEnabled();
    const run = this.signInRun;
    if (!run) return { cancelled: false };
    // Cleared before `cancel`, so that `followSignIn` finds the run no longer current and doesn't
    // record a failure.
    this.clearSignIn();
    run.cancel();
    this.tellState();
    return { cancelled: true };
  }

  async reopenSignInPage(): Promise<{ opened: boolean }> {
    this.requireEnabled();
    try {
      return { opened: (await this.signInRun?.reopenPage()) ?? false };
    } catch {
      this.deps.logger.warn('[cloud] could not re-open the sign-in page');
      return { opened: false };
    }
  }

  /** This computer is signed out whatever the cloud says. */
  async signOut(): Promise<{ remoteRevoked: 'yes' | 'no' }> {
    this.requireEnabled();
    if (!this.row) throw new CloudNotSignedInError();
    // The hooks come before anything is cleared because they may still need the token. `row` and
    // `token` are read after them, as the sign-in can be revoked in that time.
    await this.runSignOutHooks();
    const { row, token } = this;
    let remoteRevoked: 'yes' | 'no' = 'no';
    if (row && token) {
      // If the cloud can't be reached the answer stays 'no' and the local sign-out goes on. A
      // locked sign-in has no token to send and gives 'no' as well.
      await this.revoke(row.origin, token).then(
        () => (remoteRevoked = 'yes'),
        () => {}, // the person sees it on the page of devices
      );
    }
    this.deps.store.clear();
    this.row = null;
    this.token = null;
    this.areSecretsUnavailable = false;
    this.generation += 1;
    this.lastError = null;
    emitGuarded(this, 'signedOut', undefined);
    this.tellState();
    return { remoteRevoked };
  }

  private async runSignOutHooks(): Promise<void> {
    if (this.beforeSignOut.size === 0) return;
    // The `async` wrapper turns a hook that throws at once into a rejected promise, so the others
    // still start.
    const hooks = [...this.beforeSignOut].map(async (hook) => hook());
    for (const hook of hooks) {
      hook.catch((error) =>
        this.deps.logger.warn('[cloud] a sign-out hook failed', { error: errorMessage(error) }),
      );
    }
    let budget: NodeJS.Timeout | undefined;
    const isOver = new Promise((resolve) => {
      budget = setTimeout(resolve, BEFORE_SIGN_OUT_BUDGET_MS);
    });
    // `allSettled` goes on waiting for the others when one fails. If the budget runs out first,
    // the remaining hooks are not stopped, just no longer waited for.
    await Promise.race([Promise.allSettled(hooks), isOver]);
    clearTimeout(budget);
  }

  // ---- the account

  async refreshAccount({ force = false } = {}): Promise<CloudStatus> {
    return this.runRefresh(force);
  }

  private runRefresh(force: boolean): Promise<CloudStatus> {
    this.requireEnabled();
    const { generation, token, row } = this;
    // Stands before the look at `force`, so a forced call also joins a check under way.
    if (this.refreshing?.generation === generation) return this.refreshing.done;
    if (!token || !row || (!force && this.isTooEarly())) return Promise.resolve(this.getStatus());
    const refresh = { generation, done: this.checkAccount(row, token) };
    this.refreshing = refresh;
    void refresh.done.finally(() => {
      // A check for a newer sign-in may have taken this place already and must stay.
      if (this.refreshing === refresh) this.refreshing = null;
    });
    return refresh.done;
  }

  private isTooEarly(): boolean {
    // Without a time to wait for, `Date.parse` gives NaN, which compares as false, and the gap
    // decides: 20 seconds after a good check is too early, 61 seconds is not.
    const retryAt = Date.parse(this.lastError?.retryNotBefore ?? '');
    if (retryAt > Date.now()) return true;
    return this.lastAccountOkMs !== null && Date.now() - this.lastAccountOkMs < MIN_ACCOUNT_REFRESH_GAP_MS;
  }

  private async checkAccount(row: CloudAccountRecord, token: string): Promise<CloudStatus> {
    const { generation } = this;
    try {
      const answer = await this.request(row, (client, signal) => client.getAccount(token, signal));
      if (generation !== this.generation) return this.getStatus();
      if (answer.accountId === row.accountId) {
        this.deps.store.recordAccountOk(answer.displayLogin, now());
        this.row = this.deps.store.read();
        this.lastError = null;
        this.consecutiveFailures = 0;
        this.lastAccountOkMs = Date.now();
      } else {
        // The sign-in and its row stay as they are, and the time of the last good check doesn't
        // move.
        this.lastError = failureRecord('terminal', 'account_mismatch', 0);
        this.deps.logger.warn('[cloud] account check returned a different account; ignoring it');
      }
      this.tellState();
    } catch (error) {
      if (generation === this.generation) this.handleAccountError(error);
    }
    return this.getStatus();
  }

  private async request<Answer>(
    { origin }: CloudAccountRecord,
    ask: (client: AccountsHttpClient, signal: AbortSignal) => Promise<Answer>,
  ): Promise<Answer> {
    const request = new AbortController();
    this.requests.add(request);
    try {
      // The `await` is needed: with a bare return, `finally` would run at once and `stop` could no
      // longer find the request to abort.
      return await ask(this.deps.createHttpClient(origin), request.signal);
    } finally {
      this.requests.delete(request);
    }
  }

  /**
   * Callers first make sure that the generation is still theirs, since this can revoke the
   * sign-in.
   */
  private handleAccountError(error: unknown): CloudLastError {
    const record = toFailureRecord(error);
    if (!(error instanceof CloudHttpError)) {
      this.deps.logger.warn('[cloud] account request failed unexpectedly');
      this.lastError = record;
      this.tellState();
      return record;
    }
    const { kind, status, retryAfterMs, code } = error;
    switch (kind) {
      case 'revoked':
        // Sets no `lastError`, as the state itself tells what happened and `markRevoked` informs
        // the listeners.
        this.markRevoked('device_revoked');
        return record;
      case 'auth':
        this.markRevoked('unauthorized');
        return record;
      case 'upgrade_required':
        // The token is kept, for `needs_update` is still a usable state.
        this.writeState('needs_update');
        break;
      case 'retryable':
      case 'network': {
        // A wait named by the cloud goes first, and a 429 without one counts as 60 seconds. At the
        // third failure in a row `attempt` is 2, so the longest wait is 1000 * 2 ** 2 = 4000 ms
        // and chance picks between 2 and 4 seconds; a requested 120 seconds would win over that.
        const asked = retryAfterMs ?? (status === 429 ? DEFAULT_RATE_LIMIT_BACKOFF_MS : undefined);
        const { random } = this.deps;
        const backoff = { attempt: this.consecutiveFailures, retryAfterMs: asked, random };
        record.retryNotBefore = new Date(Date.now() + computeBackoffMs(backoff)).toISOString();
        this.consecutiveFailures += 1;
        break;
      }
      case 'terminal':
        if (code === 'bad_response')
          this.deps.captureError('cloud-account', error, { kind, httpStatus: String(status) });
    }
    this.lastError = record;
    this.tellState();
    return record;
  }

  async listDevices(): Promise<CloudDeviceList> {
    this.requireEnabled();
    // The fields are read after the unlock, because it is what sets the token.
    if (this.getState() === 'locked') await this.unlock('user');
    const { row, token, generation } = this;
    if (!row || !token) return { ok: false, error: failureRecord('auth', 'not_signed_in', 0) };
    try {
      const devices = await this.request(row, (client, signal) => client.listDevices(token, signal));
      for (const { id, name } of devices) this.deviceNames.set(id, name);
      return { ok: true, devices: devices.toSorted(byImportance).map(toSummary) };
    } catch (error) {
      const isCurrent = generation === this.generation;
      // The caller gets the error in both cases, but one from an earlier sign-in no longer changes
      // the state.
      return { ok: false, error: isCurrent ? this.handleAccountError(error) : toFailureRecord(error) };
    }
  }

  async openDevicesPage(): Promise<void> {
    this.requireEnabled();
    if (!this.row) throw new CloudNotSignedInError();
    // Goes to the cloud where the device is registered, even if the settings name another. A
    // revoked row is enough.
    await this.deps.openExternal(`${this.row.origin}/devices`);
  }

  getStatus(): CloudStatus {
    const { deps, row, signInRun: run } = this;
    if (!deps.isEnabled()) return { available: false };
    const configuredOrigin = deps.getConfiguredOrigin();
    // `account.state` is the stored state, while `display` also weighs the token and the keychain:
    // a locked sign-in shows `locked` beside an account that is `ok`.
    return {
      available: true,
      display: this.displayState(),
      configuredOrigin,
      staging: isStagingOrigin(configuredOrigin),
      originMismatch: row !== null && row.origin !== configuredOrigin,
      signIn: run && { phase: run.phase, expiresAt: run.expiresAt },
      lastSignInFailure: this.lastSignInFailure,
      lastError: this.lastError,
      account: row && {
        ...{ state: row.state, origin: row.origin, displayLogin: row.displayLogin },
        ...{ deviceName: row.deviceName, deviceCode: row.deviceCode },
        ...{ signedInAt: row.createdAt, lastOkAt: row.lastOkAt },
      },
      defaultDeviceName: deps.defaultDeviceName(),
    };
  }

  private displayState(): CloudDisplayState {
    // Comes first, so that a new sign-in over a revoked row shows as such.
    if (this.isSigningIn) return 'signing_in';
    const state = this.getState();
    return state === 'ok' ? 'signed_in' : state;
  }

  stop(): void {
    // Raised before the requests are aborted, so that their failures count as out of date and set
    // neither an error nor a backoff.
    this.generation += 1;
    clearTimeout(this.bootUnlock);
    for (const request of this.requests) request.abort();
    this.requests.clear();
    const run = this.signInRun;
    this.clearSignIn();
    run?.cancel();
  }

  private requireEnabled(): void {
    if (!this.deps.isEnabled()) throw new CloudNotAvailableError();
  }

  /**
   * Writes to the store and reads back, so that `row` is what a restart would find.
   * `undecryptable` drops the token here; for `revoked` the caller does that.
   */
  private writeState(state: StoredCloudState): void {
    this.deps.store.setState(state, now());
    this.row = this.deps.store.read();
    if (state === 'undecryptable') this.token = null;
  }

  private tellState(): void {
    emitGuarded(this, 'stateChanged', this.getState());
  }
}

function isUsable(state: StoredCloudState): boolean {
  return state === 'ok' || state === 'needs_update';
}

function toFailureRecord(error: unknown): CloudLastError {
  if (!(error instanceof CloudHttpError)) return failureRecord('terminal', 'unexpected', 0);
  return failureRecord(error.kind, error.code, error.status);
}

function failureRecord(kind: string, code: string, httpStatus: number): CloudLastError {
  return { kind, code, httpStatus, at: now(), retryNotBefore: null };
}

/** This computer, then those that are still signed in, the latest seen first. */
function byImportance(one: ListedDevice, other: ListedDevice): number {
  // A tie gives 0 and passes on to the next rule. A revoked device against one that isn't gives 1
  // - 0 = 1 and goes behind it. If either was never seen, the two count as equal.
  return (
    Number(other.current) - Number(one.current) ||
    Number(one.revokedAt !== null) - Number(other.revokedAt !== null) ||
    (one.lastSeenAt !== null && other.lastSeenAt !== null ? other.lastSeenAt - one.lastSeenAt : 0)
  );
}

/**
 * Taking the id out as `_` keeps it from travelling along in `device`.
 */
function toSummary({ id: _, createdAt, lastSeenAt, revokedAt, ...device }: ListedDevice): CloudDeviceSummary {
  const time = (ms: number | null) => (ms === null ? null : new Date(ms).toISOString());
  return {
    ...device,
    createdAt: new Date(createdAt).toISOString(),
    lastSeenAt: time(lastSeenAt),
    revokedAt: time(revokedAt),
  };
}

function now(): string {
  return new Date().toISOString();
}
