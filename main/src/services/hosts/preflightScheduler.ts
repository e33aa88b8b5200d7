import type { LoggerLike } from '../../../../shared/types/seams';
import type { HostRecord } from '../../orchestrator/hosts/hostStore';
import { every, inBackground } from '../../utils/background';
import { isHostPreflightScheduleKilled } from './hostSwitches';

export const HOST_PREFLIGHT_TICK_INTERVAL_MS = 60 * 60 * 1000;
export const HOST_PREFLIGHT_MAX_AGE_MS = 24 * 60 * 60 * 1000;
/** Many people start the application every day and never leave it on for an hour. */
const FIRST_TICK_MS = 60 * 1000;

type ScheduledHost = Pick<HostRecord, 'id' | 'kind' | 'archivedAt' | 'preflightAt' | 'preflightAppVersion'>;

export interface PreflightSchedulerDeps {
  listHosts: () => ScheduledHost[];
  /** Whether a check could run at all. */
  isRunning: () => boolean;
  preflight: (hostId: string) => Promise<unknown>;
  appVersion: string;
  logger: LoggerLike;
}

/** Checks other machines again once what is known of them has gone stale. */
export class PreflightScheduler {
  private stopTicking: (() => void) | undefined;

  constructor(private readonly deps: PreflightSchedulerDeps) {}

  start(): void {
    if (this.stopTicking) return;
    const tick = () => this.tick();
    const first = setTimeout(tick, FIRST_TICK_MS);
    const stop = every(HOST_PREFLIGHT_TICK_INTERVAL_MS, this.deps.logger, tick);
    this.stopTicking = () => {
      clearTimeout(first);
      stop();
    };
  }

  stop(): void {
    this.stopTicking?.();
    this.stopTicking = undefined;
  }

  tick(): void {
    const { listHosts, isRunning, preflight, appVersion, logger } = this.deps;
    if (isHostPreflightScheduleKilled() || !isRunning()) return;
    for (const { id } of selectDueHosts(listHosts(), appVersion, Date.now())) {
      inBackground(`[hosts] the scheduled check of ${id}`, logger, () => preflight(id));
    }
  }
}

/** A check that did not come to its end left the old time, so such a machine stays due. */
export function selectDueHosts<Host extends ScheduledHost>(
  hosts: readonly Host[],
  appVersion: string,
  now: number,
): Host[] {
  return hosts.filter(({ kind, archivedAt, preflightAt, preflightAppVersion }) => {
    if (kind !== 'ssh' || archivedAt !== null) return false;
    const age = now - Date.parse(preflightAt ?? '');
    return preflightAppVersion !== appVersion || Number.isNaN(age) || age >= HOST_PREFLIGHT_MAX_AGE_MS;
  });
}
