/*
 * Keeps the table of machines that sessions and runs can work on, and the default machine of each
 * project. Reads go straight to the database, and toRow turns raw columns into typed records.
 * Every change goes through write(), which queues it, runs it in a transaction and tells the page
 * afterwards. The rules that depend on stored data, such as a free label, a live machine or no
 * active work, are checked inside that transaction, so no earlier change in the queue can make
 * them out of date. A refused change throws a HostsError, which leaves the table as it was and
 * sends no event.
 */
import PQueue from 'p-queue';
import {
  CAPABILITY_TIERS,
  type CapabilityTier,
  HOST_KINDS,
  HOST_LABEL_MAX_LENGTH,
  type HostKind,
  type HostsChangedEvent,
  LIFECYCLE_STATES,
  type LifecycleState,
  LOCAL_HOST_ID,
  type PreflightResult,
  SSH_TARGET_RE,
  SSH_TARGET_REFUSAL,
} from '../../../../shared/types/hosts';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { statement } from '../../database/statement';
import { emitHostsChanged } from '../rpc/events';
import { HostsError } from './hostsError';
import { clampUserCap } from './tierRule';

export interface HostRecord {
  id: string;
  label: string;
  kind: HostKind;
  sshTarget: string | null;
  /** The folder on the machine that is ours. */
  remoteRoot: string | null;
  arch: string | null;
  osVersion: string | null;
  toolchainHash: string | null;
  detectedTier: CapabilityTier | null;
  /**
   * Holds 'cli' or null when set through this store, and null means that no limit was asked for.
   */
  userCapTier: CapabilityTier | null;
  /** The last result that was complete. */
  preflight: PreflightResult | null;
  preflightAt: string | null;
  preflightAppVersion: string | null;
  /**
   * Null until a first check is recorded, and again after the machine gets a new SSH target.
   */
  lifecycleState: LifecycleState | null;
  /**
   * When a check last reached the machine. A check that fails to reach it leaves this time alone.
   */
  lastSeenAt: string | null;
  archivedAt: string | null;
  createdAt: string;
  updatedAt: string;
}

export interface HostStoreOptions {
  /** Also names the folder on the machine, so only characters that are safe in a path. */
  newId: () => string;
}

/**
 * The columns as SQLite returns them. Kind, tiers and lifecycle are plain strings here, because
 * nothing in the type system vouches for what is stored; toRow narrows them.
 */
interface HostRow {
  id: string;
  label: string;
  kind: string;
  config_json: string;
  arch: string | null;
  os_version: string | null;
  toolchain_hash: string | null;
  detected_tier: string | null;
  user_cap_tier: string | null;
  preflight_json: string | null;
  preflight_at: string | null;
  preflight_app_version: string | null;
  lifecycle_state: string | null;
  last_seen_at: string | null;
  archived_at: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * A 1 for the parameter lets every row through, a 0 only those that are not archived. The
 * comparison with 'local' gives 0 for the local machine and 1 for the others, which sorts it
 * first; the id settles ties between equal times.
 */
const selectHosts = statement<[withArchived: number], HostRow>(`
  SELECT * FROM hosts WHERE ? OR archived_at IS NULL
  ORDER BY kind <> 'local', created_at, id`);
const selectHost = statement<[id: string], HostRow>('SELECT * FROM hosts WHERE id = ?');
/**
 * An archived machine does not hold on to its label, and the excluded id keeps a machine from
 * clashing with itself.
 */
const selectOtherWithLabel = statement<[label: string, exceptId: string], { id: string }>(
  'SELECT id FROM hosts WHERE label = ? AND id <> ? AND archived_at IS NULL',
);
/**
 * Work without a host_id counts as work on the local machine. Sessions count only while pending or
 * running, but runs count in every state except the three final ones, so a run that waits for a
 * review still keeps its machine from being archived.
 */
const countWork = statement<[{ id: string }], { sessions: number; runs: number }>(`
  SELECT
    (SELECT count(*) FROM sessions
      WHERE coalesce(host_id, '${LOCAL_HOST_ID}') = @id AND status IN ('pending', 'running')) AS sessions,
    (SELECT count(*) FROM workflow_runs
      WHERE coalesce(host_id, '${LOCAL_HOST_ID}') = @id
        AND status NOT IN ('completed', 'failed', 'canceled')) AS runs`);

const insertHost = statement<[{ id: string; label: string; config: string; now: string }]>(`
  INSERT INTO hosts (id, label, kind, config_json, created_at, updated_at)
  VALUES (@id, @label, 'ssh', @config, @now, @now)`);
const rename = statement<[label: string, now: string, id: string]>(
  'UPDATE hosts SET label = ?, updated_at = ? WHERE id = ?',
);
/**
 * Clears what checks have found out, but keeps the label, the user's cap and last_seen_at.
 */
const retarget = statement<[config: string, now: string, id: string]>(`
  UPDATE hosts SET config_json = ?, detected_tier = NULL, preflight_json = NULL, preflight_at = NULL,
    preflight_app_version = NULL, arch = NULL, os_version = NULL, toolchain_hash = NULL,
    lifecycle_state = NULL, updated_at = ?
  WHERE id = ?`);
const limit = statement<[cap: string | null, now: string, id: string]>(
  'UPDATE hosts SET user_cap_tier = ?, updated_at = ? WHERE id = ?',
);
const archive = statement<[{ id: string; now: string }]>(
  'UPDATE hosts SET archived_at = @now, updated_at = @now WHERE id = @id',
);
const markUnreachable = statement<[now: string, id: string]>(
  "UPDATE hosts SET lifecycle_state = 'unreachable', updated_at = ? WHERE id = ?",
);
const markOnline = statement<[{ id: string; now: string }]>(`
  UPDATE hosts SET lifecycle_state = 'online', last_seen_at = @now, updated_at = @now WHERE id = @id`);
/**
 * Leaves updated_at alone, since markOnline has set it just before in the same transaction.
 */
const learn = statement<[Record<string, string | null>]>(`
  UPDATE hosts SET preflight_json = @json, preflight_at = @finishedAt, preflight_app_version = @appVersion,
    detected_tier = @detectedTier, arch = @arch, os_version = @osVersion, toolchain_hash = @toolchainHash
  WHERE id = @id`);

const chooseDefault = statement<[hostId: string | null, projectId: number]>(
  'UPDATE projects SET default_host_id = ? WHERE id = ?',
);
const dropDefaults = statement<[hostId: string]>(
  'UPDATE projects SET default_host_id = NULL WHERE default_host_id = ?',
);

/** The only writer of the machines. One write follows the other, and the page hears of each after its commit. */
export class HostStore {
  /**
   * A change that throws rejects only its own caller's promise; the next one in the queue still
   * runs.
   */
  private readonly writes = new PQueue({ concurrency: 1 });

  constructor(
    private readonly db: DatabaseLike,
    private readonly options: HostStoreOptions,
  ) {}

  /** This computer first, then in the order in which they were added. */
  list({ includeArchived = false } = {}): HostRecord[] {
    return selectHosts(this.db)
      .all(includeArchived ? 1 : 0)
      .map(toRow);
  }

  /** Also one that is archived. */
  get(id: string): HostRecord | null {
    const row = selectHost(this.db).get(id);
    return row ? toRow(row) : null;
  }

  /** What would lose its machine with this one. */
  activeWork(id: string): { sessions: number; runs: number } {
    return countWork(this.db).get({ id }) ?? { sessions: 0, runs: 0 };
  }

  /**
   * Label and target are checked for form before queueing, so malformed input costs no
   * transaction. Whether the label is free can only be told inside the write, as another machine
   * may have taken it while this one waited. The id is made first because both the config and the
   * event need it.
   */
  async addSsh({ label, sshTarget }: { label: string; sshTarget: string }): Promise<string> {
    const name = normalizeLabel(label);
    assertSshTarget(sshTarget);
    const id = this.options.newId();
    await this.write(id, (now) => {
      this.assertLabelFree(name, id);
      insertHost(this.db).run({ id, label: name, config: configOf(id, sshTarget), now });
    });
    return id;
  }

  /**
   * A field left undefined stays as it is. Both changes share one transaction, so a label that is
   * taken also keeps a new target from being stored. Values equal to the stored ones cause no
   * UPDATE; above all, saving the same target again does not throw away the preflight result.
   */
  async update(id: string, change: { label?: string; sshTarget?: string }): Promise<void> {
    const label = change.label === undefined ? undefined : normalizeLabel(change.label);
    const { sshTarget } = change;
    if (sshTarget !== undefined) assertSshTarget(sshTarget);
    await this.write(id, (now) => {
      const host = this.requireChangeable(id);
      if (label !== undefined && label !== host.label) {
        this.assertLabelFree(label, id);
        rename(this.db).run(label, now, id);
      }
      // What was learnt about the old machine says nothing about the new one.
      if (sshTarget !== undefined && sshTarget !== host.sshTarget) {
        // Hands on the current folder, so a new target keeps the path that the machine already
        // had.
        retarget(this.db).run(configOf(id, sshTarget, host.remoteRoot), now, id);
      }
    });
  }

  /**
   * Asks only for a live machine, not a changeable one, so the local computer can be limited too.
   */
  async setUserCap(id: string, cap: CapabilityTier | null): Promise<void> {
    await this.write(id, (now) => {
      const { detectedTier } = this.requireLive(id);
      limit(this.db).run(clampUserCap(detectedTier, cap), now, id);
    });
  }

  /** Keeps the last good result through every check that did not come to its end. */
  async recordPreflight(id: string, result: PreflightResult): Promise<void> {
    // There are three outcomes. An unreachable machine only changes its lifecycle state. One that
    // answers but whose probe was cut short becomes online and seen. Only a complete probe also
    // replaces the stored result and the columns derived from it. The early returns still commit
    // what was written before them.
    await this.write(id, (now) => {
      this.requireLive(id);
      if (!result.reachable) return void markUnreachable(this.db).run(now, id);
      markOnline(this.db).run({ id, now });
      if (!result.probeComplete) return;
      const { finishedAt, appVersion, detectedTier, arch, osVersion, toolchainHash } = result;
      const json = JSON.stringify(result);
      learn(this.db).run({
        id,
        json,
        finishedAt,
        appVersion,
        detectedTier,
        arch,
        osVersion,
        toolchainHash,
      });
    });
  }

  /**
   * The row stays, so get() still finds the machine for old sessions and runs. Work is counted in
   * the same transaction that archives, and projects that had the machine as default fall back to
   * none, so that no default points to an archived one.
   */
  async archive(id: string): Promise<void> {
    await this.write(id, (now) => {
      this.requireChangeable(id);
      const { sessions, runs } = this.activeWork(id);
      if (sessions + runs > 0) {
        throw new HostsError('hasActiveWork', 'Sessions or runs still work on this machine.');
      }
      // Without "this", the name means the statement at the top of the module, not this method.
      archive(this.db).run({ id, now });
      dropDefaults(this.db).run(id);
    });
  }

  /**
   * Null removes the default. The local machine is accepted as well, but an archived one is
   * refused.
   */
  async setProjectDefault(projectId: number, hostId: string | null): Promise<void> {
    await this.write(undefined, () => {
      if (hostId !== null) this.requireLive(hostId);
      chooseDefault(this.db).run(hostId, projectId);
    });
  }

  /**
   * The callback must be synchronous, as the transaction commits as soon as it returns. If it
   * throws, the transaction rolls back, the event is never reached and the error goes to the
   * caller. All statements of one change share a single timestamp. A change that concerns no
   * particular machine sends its event without a hostId.
   */
  private async write(hostId: string | undefined, change: (now: string) => void): Promise<void> {
    await this.writes.add(() => {
      this.db.transaction(change)(new Date().toISOString());
      const event: HostsChangedEvent = { kind: 'hosts' };
      emitHostsChanged(hostId === undefined ? event : { ...event, hostId });
    });
  }

  /**
   * An archived machine is refused just like an unknown id, although get() would return it.
   */
  private requireLive(id: string): HostRecord {
    const host = this.get(id);
    if (host && host.archivedAt === null) return host;
    throw new HostsError('notFound', 'This machine is no longer in the list.');
  }

  /**
   * Checks for existence first, so an unknown id answers notFound and not localImmutable.
   */
  private requireChangeable(id: string): HostRecord {
    const host = this.requireLive(id);
    if (host.kind === 'ssh') return host;
    throw new HostsError('localImmutable', 'This computer always stays in the list as it is.');
  }

  private assertLabelFree(label: string, exceptId: string): void {
    if (!selectOtherWithLabel(this.db).get(label, exceptId)) return;
    throw new HostsError('labelTaken', `Another machine is called “${label}” already.`);
  }
}

/**
 * Without a folder the id names one: "ab12" gives "~/hv-remote/ab12". The tilde is stored as it
 * is.
 */
function configOf(id: string, sshTarget: string, remoteRoot: string | null = null): string {
  return JSON.stringify({ sshTarget, remoteRoot: remoteRoot ?? `~/hv-remote/${id}` });
}

/**
 * Trims before it checks. "  build box " becomes "build box", while blanks alone are refused as
 * empty, and so is a tab or line break inside the name.
 */
function normalizeLabel(label: string): string {
  const name = label.trim();
  if (name && name.length <= HOST_LABEL_MAX_LENGTH && !/\p{Cc}/u.test(name)) return name;
  throw new HostsError(
    'invalidLabel',
    `A machine needs a name of at most ${HOST_LABEL_MAX_LENGTH} characters.`,
  );
}

function assertSshTarget(target: string): void {
  if (SSH_TARGET_RE.test(target)) return;
  throw new HostsError('invalidTarget', SSH_TARGET_REFUSAL);
}

/** Whatever stands in the row, a usable record comes out. */
function toRow(row: HostRow): HostRecord {
  const config = parsedJson(row.config_json);
  // A missing field and one that is not a string both read as null. A later change of target then
  // fills in the default folder.
  const configured = (name: string) => {
    const value = isRecord(config) ? config[name] : undefined;
    return typeof value === 'string' ? value : null;
  };
  // An unknown kind reads as 'local', which requireChangeable refuses to rename, retarget or
  // archive. Unknown tiers and states become null, the same as not known yet.
  return {
    id: row.id,
    label: row.label,
    kind: oneOf(HOST_KINDS, row.kind) ?? 'local',
    sshTarget: configured('sshTarget'),
    remoteRoot: configured('remoteRoot'),
    arch: row.arch,
    osVersion: row.os_version,
    toolchainHash: row.toolchain_hash,
    detectedTier: oneOf(CAPABILITY_TIERS, row.detected_tier),
    userCapTier: oneOf(CAPABILITY_TIERS, row.user_cap_tier),
    preflight: parsePreflight(row.preflight_json),
    preflightAt: row.preflight_at,
    preflightAppVersion: row.preflight_app_version,
    lifecycleState: oneOf(LIFECYCLE_STATES, row.lifecycle_state),
    lastSeenAt: row.last_seen_at,
    archivedAt: row.archived_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

/** Older results do not say whether they are complete. Only complete ones were ever kept. */
function parsePreflight(json: string | null): PreflightResult | null {
  const stored = json === null ? undefined : parsedJson(json);
  if (!isRecord(stored)) return null;
  // Stands after the spread so that it wins over the stored field: absent becomes true, and only
  // an explicit false stays false.
  return { ...(stored as unknown as PreflightResult), probeComplete: stored.probeComplete !== false };
}

/**
 * Null matches none of the values, so it comes back as null, just like a string that is not in the
 * list.
 */
function oneOf<Value extends string>(values: readonly Value[], stored: string | null): Value | null {
  return values.find((value) => value === stored) ?? null;
}
