import type {
  CapabilityTier,
  HostLastAttempt,
  HostsStatus,
  HostView,
  PreflightCheck,
  PreflightResult,
} from '../../../../shared/types/hosts';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { HostRecord, HostStore } from '../../orchestrator/hosts/hostStore';
import { HostsError } from '../../orchestrator/hosts/hostsError';
import { effectiveTier } from '../../orchestrator/hosts/tierRule';
import type { HostsFacade } from '../../orchestrator/rpc/contracts/hosts';
import { emitHostsChanged, emitPreflightProgress } from '../../orchestrator/rpc/events';
import { inBackground } from '../../utils/background';
import { shellPathKnown } from '../../utils/shellPath';
import type { Environment } from '../../utils/spawnMarker';
import type { HostRegistry } from './hostRegistry';
import { isHostPreflightScheduleKilled, isRemoteHostsKilled } from './hostSwitches';
import type { HostTerminalBacklog, HostTerminalManager } from './hostTerminalManager';

export interface HostsServiceDeps {
  store: HostStore;
  registry: Pick<HostRegistry, 'get' | 'invalidate' | 'closeAllMasters'>;
  terminals: HostTerminalManager;
  isAvailable: () => boolean;
  isEnabled: () => boolean;
  logger: LoggerLike;
  env?: Environment;
  captureError?: (seam: string, error: unknown, tags: Record<string, string>) => void;
}

interface RunningPreflight {
  promise: Promise<PreflightResult>;
  controller: AbortController;
}

/**
 * The user's machines: who they are, what they can do, and terminals on them. Reading and closing always work; what
 * would do something new passes the feature's switch first, then that of other machines.
 */
export class HostsService implements HostsFacade {
  private readonly inflight = new Map<string, RunningPreflight>();
  private readonly lastAttempts = new Map<string, HostLastAttempt>();

  constructor(private readonly deps: HostsServiceDeps) {}

  status(): HostsStatus {
    const { isAvailable, isEnabled, env } = this.deps;
    const available = isAvailable();
    const enabled = available && isEnabled();
    return {
      available,
      enabled,
      killed: isRemoteHostsKilled(env),
      scheduleKilled: isHostPreflightScheduleKilled(env),
      running: enabled,
    };
  }

  list(options?: { includeArchived?: boolean }): HostView[] {
    return this.deps.store.list(options).map((host) => this.buildView(host));
  }

  get(id: string): HostView {
    const host = this.deps.store.get(id);
    if (!host) throw notFound();
    return this.buildView(host);
  }

  async addSsh(host: { label: string; sshTarget: string }): Promise<{ id: string }> {
    this.guard();
    this.guardRemote();
    const id = await this.deps.store.addSsh(host);
    this.kickPreflight(id);
    return { id };
  }

  async update(id: string, change: { label?: string; sshTarget?: string }): Promise<void> {
    const before = this.guardHost(id);
    await this.deps.store.update(id, change);
    if (!before || change.sshTarget === undefined || change.sshTarget === before.sshTarget) return;
    // The entry goes first: a new check would join the one of the old machine otherwise.
    this.cancelPreflight(id);
    this.deps.registry.invalidate(id);
    this.lastAttempts.delete(id);
    this.kickPreflight(id);
  }

  async setUserCap(id: string, cap: CapabilityTier | null): Promise<void> {
    this.guardHost(id);
    await this.deps.store.setUserCap(id, cap);
  }

  async archive(id: string): Promise<void> {
    this.guardHost(id);
    await this.deps.store.archive(id);
    this.cancelPreflight(id);
    this.deps.terminals.closeForHost(id);
    this.deps.registry.invalidate(id);
    this.lastAttempts.delete(id);
  }

  async setProjectDefault(projectId: number, hostId: string | null): Promise<void> {
    if (hostId === null) this.guard();
    else this.guardHost(hostId);
    await this.deps.store.setProjectDefault(projectId, hostId);
  }

  /** Whoever asks while a check runs gets the result of that one. */
  async runPreflight(id: string): Promise<PreflightResult> {
    this.guard();
    const host = this.requireLive(id);
    if (host.kind === 'ssh') this.guardRemote();
    const running = this.inflight.get(id);
    if (running) return running.promise;

    const controller = new AbortController();
    const promise = this.executePreflight(host, controller.signal).finally(() => {
      if (this.inflight.get(id)?.controller !== controller) return; // another one has taken its place
      this.inflight.delete(id);
      emitPreflightProgress({ hostId: id, check: null, done: true });
      emitHostsChanged({ kind: 'hosts', hostId: id });
    });
    this.inflight.set(id, { promise, controller });
    emitHostsChanged({ kind: 'hosts', hostId: id });
    return promise;
  }

  async terminalOpen(hostId: string): Promise<{ terminalId: string }> {
    this.guard();
    this.guardRemote();
    const { kind, sshTarget } = this.requireLive(hostId);
    if (kind !== 'ssh' || !sshTarget) {
      throw new HostsError('terminalUnavailable', 'Terminals here open on other machines only.');
    }
    await shellPathKnown();
    return { terminalId: this.deps.terminals.open(hostId, sshTarget) };
  }

  terminalInput(terminalId: string, text: string): void {
    this.guard();
    this.guardRemote();
    this.deps.terminals.write(terminalId, text);
  }

  terminalResize(terminalId: string, cols: number, rows: number): void {
    this.guard();
    this.guardRemote();
    this.deps.terminals.resize(terminalId, cols, rows);
  }

  terminalBacklog(terminalId: string): HostTerminalBacklog {
    return this.deps.terminals.getBacklog(terminalId);
  }

  terminalClose(terminalId: string): void {
    this.deps.terminals.closeOne(terminalId);
  }

  /** Never throws and does not wait. */
  shutdown(): void {
    const { terminals, registry, logger } = this.deps;
    for (const { controller } of this.inflight.values()) controller.abort();
    try {
      terminals.destroyAll();
    } catch (error) {
      logger.warn('[hosts] terminal teardown failed', { error: nameOf(error) });
    }
    try {
      registry.closeAllMasters();
    } catch {
      // They end by themselves once nobody uses them.
    }
  }

  private buildView(host: HostRecord): HostView {
    const { sessions, runs } = this.deps.store.activeWork(host.id);
    const isLocal = host.kind === 'local';
    const detectedTier = isLocal ? 'full' : host.detectedTier;
    const userCapTier = isLocal ? null : host.userCapTier;
    return {
      id: host.id,
      label: host.label,
      kind: host.kind,
      sshTarget: host.sshTarget,
      remoteRoot: host.remoteRoot,
      arch: host.arch,
      osVersion: host.osVersion,
      detectedTier,
      userCapTier,
      effectiveTier: effectiveTier(detectedTier, userCapTier),
      tierSource: isLocal ? 'fixed' : 'detected',
      lifecycleState: isLocal ? 'online' : host.lifecycleState,
      lastSeenAt: host.lastSeenAt,
      preflight: host.preflight,
      preflightAt: host.preflightAt,
      lastAttempt: this.lastAttempts.get(host.id) ?? null,
      preflightRunning: this.inflight.has(host.id),
      runningSessions: sessions,
      runningRuns: runs,
      archivedAt: host.archivedAt,
      createdAt: host.createdAt,
    };
  }

  private async executePreflight(host: HostRecord, signal: AbortSignal): Promise<PreflightResult> {
    const { store, registry } = this.deps;
    const onCheck = (check: PreflightCheck) => {
      if (!signal.aborted) emitPreflightProgress({ hostId: host.id, check, done: false });
    };
    const result = await registry.get(host.id).preflight('full', onCheck, signal);
    const hasMoved = host.kind === 'ssh' && store.get(host.id)?.sshTarget !== host.sshTarget;
    if (signal.aborted || hasMoved) return result;

    const { finishedAt: at, reachable } = result;
    this.lastAttempts.set(host.id, { at, reachable, summary: summarizePreflight(result) });
    await this.record(host, result);
    return result;
  }

  private async record(host: HostRecord, result: PreflightResult): Promise<void> {
    const { store, logger, captureError } = this.deps;
    try {
      await store.recordPreflight(host.id, result);
    } catch (error) {
      logger.warn('[hosts] could not record preflight', { error: nameOf(error) });
      if (nameOf(error) === notFound().name) return; // it was put away meanwhile
      try {
        captureError?.('host-preflight', error, { hostKind: host.kind });
      } catch {
        // The failure itself is in the log.
      }
    }
  }

  private kickPreflight(id: string): void {
    inBackground(`[hosts] the first check of ${id}`, this.deps.logger, () => this.runPreflight(id));
  }

  private cancelPreflight(id: string): void {
    const running = this.inflight.get(id);
    this.inflight.delete(id);
    running?.controller.abort();
  }

  private guard(): void {
    if (this.status().running) return;
    throw new HostsError('disabled', 'Other machines are switched off in the settings.');
  }

  private guardRemote(): void {
    if (!isRemoteHostsKilled(this.deps.env)) return;
    throw new HostsError('killed', 'Other machines are shut off by the environment of this application.');
  }

  /** Both gates, the second one for other machines only. */
  private guardHost(id: string): HostRecord | null {
    this.guard();
    const host = this.deps.store.get(id);
    if (host?.kind === 'ssh') this.guardRemote();
    return host;
  }

  private requireLive(id: string): HostRecord {
    const host = this.deps.store.get(id);
    if (host && host.archivedAt === null) return host;
    throw notFound();
  }
}

export function summarizePreflight({ reachable, probeComplete, results }: PreflightResult): string {
  if (!reachable) {
    const failed = results.find(({ id, status }) => id === 'ssh-reachable' && status === 'fail');
    return failed ? `Not reachable: ${failed.detail}` : 'Not reachable';
  }
  if (!probeComplete) return 'Reachable, but the check did not finish (connection dropped or timed out)';
  const count = (wanted: PreflightCheck['status']) =>
    results.filter(({ status }) => status === wanted).length;
  const warnings = count('warn');
  const counts: [count: number, word: string][] = [
    [count('pass'), 'passed'],
    [warnings, warnings === 1 ? 'warning' : 'warnings'],
    [count('fail'), 'failed'],
    [count('skipped'), 'skipped'],
  ];
  const parts = counts.filter(([number]) => number > 0).map(([number, word]) => `${number} ${word}`);
  return parts.join(' · ') || 'No checks ran';
}

function notFound(): HostsError {
  return new HostsError('notFound', 'This machine is no longer in the list.');
}

function nameOf(error: unknown): string {
  return error instanceof Error ? error.name : 'unknown';
}
