import { setTimeout as wait } from 'node:timers/promises';
import PQueue from 'p-queue';
import type { LoggerLike } from '../../../shared/types/seams';
import type { DiskUsage } from '../../../shared/types/systemSnapshot';
import { RunFailure, runToolCapture } from '../utils/commandRunner';
import { worktreePathKey } from './worktreeRegistry';

export interface DiskUsageOptions {
  /** Measures a folder in bytes. */
  runDu?: (path: string) => Promise<number>;
  /** Milliseconds since the epoch. */
  now?: () => number;
  sleep?: (ms: number) => Promise<unknown>;
  /** How long a folder that could not be measured is left alone. */
  failureBackoffMs?: number;
  logger: LoggerLike;
}

interface Measurement {
  /** Absent before the first measurement and after one that failed. */
  bytes?: number;
  /** Somebody asked for the next one, and it has not ended. */
  isPending: boolean;
  /** When the next one is due, in milliseconds since the epoch. */
  dueAt: number;
}

const LIFETIME_MS = 10 * 60_000;
const FAILURE_BACKOFF_MS = 5 * 60_000;
const PAUSE_MS = 250;

/**
 * Sizes of folders, for a view that must not wait for them. Measuring reads the whole folder, so it happens one at a
 * time with a pause for others who need the disk.
 */
export class DiskUsageService {
  private readonly measurements = new Map<string, Measurement>();
  private readonly queue = new PQueue({ concurrency: 1 });
  private readonly options: Required<DiskUsageOptions>;

  constructor(options: DiskUsageOptions) {
    const defaults = { runDu: runDuSk, now: Date.now, sleep: wait, failureBackoffMs: FAILURE_BACKOFF_MS };
    this.options = { ...defaults, ...options };
  }

  /** What is known now. A folder whose size is unknown or old is measured in the background. */
  getUsage(path: string): DiskUsage {
    const { bytes, dueAt } = this.measurementOf(path);
    if (this.options.now() >= dueAt) this.requestFresh(path);
    return bytes === undefined ? { status: 'queued' } : { status: 'measured', bytes };
  }

  /** Has the folder measured again, unless that failed a moment ago. The old size stands until then. */
  requestFresh(path: string): void {
    const measurement = this.measurementOf(path);
    const hasJustFailed = measurement.bytes === undefined && this.options.now() < measurement.dueAt;
    if (measurement.isPending || hasJustFailed) return;
    measurement.isPending = true;
    void this.measureFresh(path).then(() => {
      measurement.isPending = false;
    });
  }

  /** The size by a measurement that starts after this call, or null when it fails. */
  measureFresh(path: string): Promise<number | null> {
    return this.queue.add(async () => {
      const measurement = this.measurementOf(path);
      const { runDu, now, failureBackoffMs, logger } = this.options;
      try {
        measurement.bytes = await runDu(path);
        measurement.dueAt = now() + LIFETIME_MS;
        return measurement.bytes;
      } catch (error) {
        logger.warn(`[DiskUsage] Could not measure ${path}`, { error: String(error) });
        measurement.bytes = undefined;
        measurement.dueAt = now() + failureBackoffMs;
        return null;
      } finally {
        void this.queue.add(() => this.options.sleep(PAUSE_MS), { priority: 1 });
      }
    });
  }

  /** Forgets the size of a folder that was made or removed, and of those around it. */
  invalidate(path: string): void {
    const changed = worktreePathKey(path);
    for (const measured of this.measurements.keys()) {
      if (`${changed}/`.startsWith(`${measured}/`)) this.measurements.delete(measured);
    }
  }

  private measurementOf(path: string): Measurement {
    const key = worktreePathKey(path);
    const measurement = this.measurements.get(key) ?? { isPending: false, dueAt: 0 };
    this.measurements.set(key, measurement);
    return measurement;
  }
}

/** Bytes from a line such as "312\t/some/path", which counts kilobytes. */
export function parseDuSkOutput(output: string): number {
  const kilobytes = output.match(/^\s*(\d+)/)?.[1];
  if (kilobytes === undefined) throw new Error(`du answered no size: "${output.trim()}"`);
  return Number(kilobytes) * 1024;
}

async function runDuSk(path: string): Promise<number> {
  try {
    return parseDuSkOutput((await runToolCapture('du', path, ['-sk', '--', path])).stdout);
  } catch (error) {
    // Files that vanish meanwhile make du fail, with a total all the same. Agents build while we measure.
    if (error instanceof RunFailure && error.code === 1 && error.stdout) return parseDuSkOutput(error.stdout);
    throw error;
  }
}
