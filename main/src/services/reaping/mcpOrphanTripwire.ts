import type { LoggerLike } from '../../../../shared/types/seams';
import { every } from '../../utils/background';
import type { PsStatsRow } from '../../utils/processes/processTable';
import { listProcessStats } from '../../utils/processListing';

export const MCP_ORPHAN_SCAN_INTERVAL_MS = 60_000;
export const MCP_ORPHAN_GRACE_MS = 2 * 60_000;
export const MCP_ORPHAN_START_TIME_TOLERANCE_SEC = 5;

export interface McpOrphanTripwireOptions {
  listProcesses?: () => Promise<Pick<PsStatsRow, 'pid' | 'ppid' | 'etimeSeconds' | 'command'>[]>;
  /** Of the tool server that each agent starts. */
  resolveScriptPath: () => string;
  logger: LoggerLike;
  now?: () => number;
}

interface Sighting {
  /** Seconds since the epoch. */
  startedAt: number;
  /** Milliseconds since the epoch. */
  firstSeenAt: number;
  isReported: boolean;
}

/** Notices tool servers that have outlived their agent, and says so. Ends nothing. */
export class McpOrphanTripwire {
  private sightings = new Map<number, Sighting>();
  private stopScanning: (() => void) | undefined;

  constructor(private readonly options: McpOrphanTripwireOptions) {}

  start(): void {
    this.stopScanning ??= every(MCP_ORPHAN_SCAN_INTERVAL_MS, this.options.logger, () => this.scan());
  }

  stop(): void {
    this.stopScanning?.();
    this.stopScanning = undefined;
  }

  /** How many have been there for longer than it takes them to notice. */
  async scan(): Promise<number> {
    const { listProcesses = listProcessStats, resolveScriptPath, logger, now = Date.now } = this.options;
    const scriptPath = resolveScriptPath();
    if (!scriptPath) return 0;
    const seen = new Map<number, Sighting>();
    const confirmed: number[] = [];
    for (const { pid, ppid, etimeSeconds, command } of await listProcesses()) {
      if (ppid !== 1 || etimeSeconds === null || !command.includes(scriptPath)) continue;
      const startedAt = now() / 1000 - etimeSeconds;
      const before = this.sightings.get(pid);
      // Otherwise the number was given to another process.
      const isSame = before && Math.abs(before.startedAt - startedAt) <= MCP_ORPHAN_START_TIME_TOLERANCE_SEC;
      const sighting = isSame ? before : { startedAt, firstSeenAt: now(), isReported: false };
      seen.set(pid, sighting);
      if (now() - sighting.firstSeenAt < MCP_ORPHAN_GRACE_MS) continue;
      confirmed.push(pid);
      if (!sighting.isReported)
        logger.warn('[McpOrphanTripwire] a tool server has outlived its agent', { pid });
      sighting.isReported = true;
    }
    this.sightings = seen;
    return confirmed.length;
  }
}
