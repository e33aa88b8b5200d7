/*
 * Decides whether this computer may run a tracker connection, by claiming its key at the sync
 * service and storing the last answer in the local database. `acquire` and `refresh` both go
 * through `claim`, which asks the service, and `record`, which turns the answer into a stored
 * state; `holdReason` reads that state without asking anybody. `setConnections` has to come first,
 * since `refresh` and the holds around a join do nothing without it. A join calls `holdForJoin`
 * before and `resumeAfterJoin` after.
 */
import type { WireClaim } from '../../../../shared/types/remoteSyncWire';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { TRACKER_NAMES } from '../../../../shared/types/trackerSync';
import type {
  ClaimDecision,
  ClaimGate,
  ClaimSubject,
  LiveConnection,
  TrackerConnectionControl,
} from '../trackerSync/claimGate';
import { deleteClaim, getClaim, getProject, listClaims, putClaim, type TrackerClaimRecord } from './store';
import type { SyncHttpClient } from './syncHttpClient';

/** The service takes no longer one. */
export const MAX_LABEL = 200;
export const UNCONFIRMED_REASON =
  'Paused: halvoran sync could not confirm which computer runs this tracker. Resume it once sync is back online.';
const OTHER_COMPUTER = 'another computer runs it';

export interface TrackerClaimsDeps {
  db: DatabaseLike;
  /** Null while nobody can be asked. */
  getClient: () => SyncHttpClient | null;
  getDevice: () => { deviceId: string; deviceName: string } | null;
  isSyncOn: () => boolean;
  /** A sign-in that is over has to be told. */
  onClientError: (error: unknown) => void;
  log: (projectId: number, line: string) => void;
  now: () => number;
}

/**
 * Sees to it that one computer at a time runs each tracker of a project that several have. When nobody can be asked,
 * only the one that ran it last goes on.
 */
export class TrackerClaims implements ClaimGate {
  private connections: TrackerConnectionControl | null = null;
  /** By project, the connections that wait until it has been joined. */
  private readonly joinHolds = new Map<number, string[]>();

  constructor(private readonly deps: TrackerClaimsDeps) {}

  setConnections(control: TrackerConnectionControl): void {
    this.connections = control;
  }

  /**
   * A project that is not synced needs no claim. Otherwise a fresh answer of the service wins, and
   * the stored record counts only when `claim` returned null. So `held_by_you` from an earlier
   * answer lets the tracker go on offline, while each other state refuses.
   */
  async acquire(subject: ClaimSubject): Promise<ClaimDecision> {
    const remoteId = this.remoteIdOf(subject.projectId);
    if (!remoteId) return { allowed: true };
    const key = claimKey(remoteId, subject);
    const { db, now } = this.deps;
    const record = (await this.claim(key, subject)) ?? getClaim(db, key);
    if (record?.state === 'held_by_you') return { allowed: true };
    // Leaves a trace of the refusal, so that `holdReason` can explain the pause later on.
    if (!record) {
      const about = { key, projectId: subject.projectId, holderDevice: null, holderLabel: null };
      putClaim(db, { ...about, state: 'unconfirmed', checkedAt: new Date(now()).toISOString() });
    }
    // `holdText` is null for a stored `free` too: free at the last look does not mean free now.
    return { allowed: false, reason: holdText(record) ?? UNCONFIRMED_REASON };
  }

  release(subject: ClaimSubject): void {
    const remoteId = this.remoteIdOf(subject.projectId);
    if (!remoteId) return;
    const key = claimKey(remoteId, subject);
    const live = this.connections?.listLive(subject.projectId) ?? [];
    // Connections to the same workspace share one key, and the claim has to last as long as one of
    // them lives. The caller must have taken the released connection off the live list before, or
    // it would find itself here and keep the claim.
    if (live.some((other) => claimKey(remoteId, other) === key)) return;
    void this.giveBack(key);
  }

  holdReason(subject: ClaimSubject): string | null {
    const remoteId = this.remoteIdOf(subject.projectId);
    return remoteId ? holdText(getClaim(this.deps.db, claimKey(remoteId, subject))) : null;
  }

  /** Resolves once the service has answered each, so that no other computer has to wait for them. */
  async releaseAll(projectId: number): Promise<void> {
    const held = listClaims(this.deps.db, projectId).filter(({ state }) => state === 'held_by_you');
    await Promise.all(held.map(({ key }) => this.giveBack(key)));
  }

  /** `claims` is what the service says of all computers. */
  async refresh(projectId: number, claims: readonly WireClaim[]): Promise<void> {
    const { db, log } = this.deps;
    const remoteId = this.remoteIdOf(projectId);
    const device = this.deps.getDevice();
    if (!remoteId || !device || !this.connections) return;
    // The list covers every project. The `|` belongs to the prefix, or the id `p1` would also
    // match keys of `p10`.
    const held = new Map(
      claims.filter(({ key }) => key.startsWith(`${remoteId}|`)).map((claim) => [claim.key, claim]),
    );
    // One decision per key and pass, so connections that share a key do not ask twice. A claim
    // that got no answer is not entered, and the next connection with that key asks again.
    const decided = new Map<string, TrackerClaimRecord | null>();
    for (const connection of this.connections.listLive(projectId)) {
      const key = claimKey(remoteId, connection);
      // Only an active connection reaches for a claim that nobody holds. For a paused one the list
      // of the service is merely written down, which leaves the tracker free for others.
      const isFree = connection.status === 'active' && !held.has(key);
      if (!decided.has(key)) {
        const answer = isFree
          ? await this.claim(key, connection)
          : this.record(key, projectId, held.get(key) ?? null);
        if (answer) decided.set(key, answer);
      }
      const decision = decided.get(key);
      // Without an answer there is no decision, and the connection keeps running.
      if (connection.status === 'active' && decision?.state === 'held_by_other') {
        this.connections.pause(connection.id);
        const holder = decision.holderLabel ?? OTHER_COMPUTER;
        log(projectId, `tracker ${nameOf(connection)} paused: ${holder}`);
      }
    }
    // Held in the name of this computer, though no live connection here uses it: others would wait
    // for nothing.
    for (const { key, deviceId } of held.values()) {
      if (deviceId === device.deviceId && !decided.has(key)) void this.giveBack(key);
    }
    for (const { key } of listClaims(db, projectId)) {
      // Looks at the live connections once more, because a claim without an answer is missing from
      // both maps. Its record must survive: it is what `acquire` falls back on when nobody can be
      // asked.
      const isAlive = decided.has(key) || held.has(key) || this.hasConnection(projectId, remoteId, key);
      if (!isAlive) deleteClaim(db, key);
    }
  }

  /** Claims that are held for projects which this computer no longer syncs: the word that gave them back was lost. */
  releaseForgotten(linkedRemoteIds: readonly string[], claims: readonly WireClaim[]): void {
    const device = this.deps.getDevice();
    for (const { key, deviceId } of claims) {
      const isLinked = linkedRemoteIds.some((remoteId) => key.startsWith(`${remoteId}|`));
      if (deviceId === device?.deviceId && !isLinked) void this.giveBack(key);
    }
  }

  /** What both computers had brought in from the tracker has to meet before anything new comes. */
  holdForJoin(projectId: number): void {
    // Connections that were paused already are left out, so `resumeAfterJoin` does not start what
    // had been stopped for another reason.
    const running = this.connections?.listLive(projectId).filter(({ status }) => status === 'active') ?? [];
    if (running.length === 0) return;
    for (const { id } of running) this.connections?.pause(id);
    this.joinHolds.set(
      projectId,
      running.map(({ id }) => id),
    );
    const count = `${running.length} tracker connection${running.length > 1 ? 's' : ''}`;
    this.deps.log(projectId, `paused ${count} while joining`);
  }

  async resumeAfterJoin(projectId: number): Promise<void> {
    const held = this.joinHolds.get(projectId) ?? [];
    // Removed before the first `await`, so a second call in the meantime finds nothing to resume.
    this.joinHolds.delete(projectId);
    for (const id of held) {
      const decision = await this.connections?.resume(id);
      // A refusal is only logged. The list is gone by now, so this class does not try that
      // connection again by itself.
      if (decision && !decision.allowed) {
        this.deps.log(projectId, `tracker connection stays paused: ${decision.reason}`);
      }
    }
  }

  /**
   * Null both while sync is off and for a project without a remote one. Callers take either to
   * mean that claims do not apply.
   */
  private remoteIdOf(projectId: number): string | null {
    if (!this.deps.isSyncOn()) return null;
    return getProject(this.deps.db, projectId)?.remoteProjectId ?? null;
  }

  private hasConnection(projectId: number, remoteId: string, key: string): boolean {
    const live = this.connections?.listLive(projectId) ?? [];
    return live.some((connection) => claimKey(remoteId, connection) === key);
  }

  /** Null when nobody could be asked. */
  private async claim(key: string, subject: ClaimSubject): Promise<TrackerClaimRecord | null> {
    const [client, device] = [this.deps.getClient(), this.deps.getDevice()];
    if (!client || !device) return null;
    try {
      const label = `${nameOf(subject)} runs on ${device.deviceName}`.slice(0, MAX_LABEL);
      const { body } = await client.trackerClaim(key, label, 'claim');
      // The service may say `held_by_you` without naming a holder; the last argument carries that
      // over.
      return this.record(key, subject.projectId, body.holder, body.state === 'held_by_you');
    } catch (error) {
      // The caller gets null and not the error, so a failed request is handled like having nobody
      // to ask.
      this.deps.onClientError(error);
      return null;
    }
  }

  /** A claim that could not be given back stays known, and the next pass tries again. */
  private async giveBack(key: string): Promise<void> {
    const client = this.deps.getClient();
    if (!client) return;
    deleteClaim(this.deps.db, key);
    await client.trackerClaim(key, '', 'release').catch(this.deps.onClientError);
  }

  private record(
    key: string,
    projectId: number,
    holder: WireClaim | null,
    isOursWithoutHolder = false,
  ): TrackerClaimRecord {
    const { db, getDevice, now } = this.deps;
    // A named holder decides by its device id. Without one the flag does: null and false give
    // `free`, null and true give `held_by_you` with an empty holder.
    const isOurs = holder ? holder.deviceId === getDevice()?.deviceId : isOursWithoutHolder;
    const record: TrackerClaimRecord = {
      ...{ key, projectId, holderDevice: holder?.deviceId ?? null, holderLabel: holder?.label ?? null },
      state: isOurs ? 'held_by_you' : holder ? 'held_by_other' : 'free',
      checkedAt: new Date(now()).toISOString(),
    };
    putClaim(db, record);
    return record;
  }
}

/**
 * Each computer has to build the same key for the same tracker, so order and separator are fixed.
 * Missing parts stay as empty places: `r1` with provider `x` alone gives `r1|x||`. The remote id
 * comes first because `refresh` and `releaseForgotten` search by that prefix.
 */
export function claimKey(remoteProjectId: string, { provider, workspaceId, baseUrl }: ClaimSubject): string {
  return [remoteProjectId, provider, workspaceId ?? '', baseUrl ?? ''].join('|');
}

function nameOf({ provider, workspaceName }: ClaimSubject | LiveConnection): string {
  return workspaceName ? `${TRACKER_NAMES[provider]} (${workspaceName})` : TRACKER_NAMES[provider];
}

/**
 * Text for the two states that hold a tracker back; null for `held_by_you`, `free` and no record.
 */
function holdText(record: TrackerClaimRecord | null): string | null {
  if (record?.state === 'held_by_other')
    return record.holderLabel
      ? `Paused: ${record.holderLabel}`
      : 'Paused: another computer runs this tracker';
  return record?.state === 'unconfirmed' ? UNCONFIRMED_REASON : null;
}
