import type { DesignProtoServerEvent, FrameEndReason } from '../../../../shared/types/designProtoServer';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { ProcessMetric } from '../../shell';
import { inBackground } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';

/** A preview server whose frames are watched. */
export interface PreviewTarget {
  origin: string;
  runId: string;
}

/** Reading one whose process has died throws. */
export interface WatchedFrame {
  readonly url: string;
  readonly osProcessId: number;
}

export interface DesignFrameWatchdogDeps {
  getTargets: () => readonly PreviewTarget[];
  /** Every frame of the window. */
  getFrames: () => readonly WatchedFrame[];
  /** Counts from its own last reading. */
  getMetrics: () => Promise<readonly ProcessMetric[]>;
  killPid: (pid: number) => void;
  sendToRenderer: (event: DesignProtoServerEvent) => void;
  /** Of logical processors. */
  cpuCount: number;
  /** How many processes want a processor at the moment. */
  getLoad: () => number;
  mainProcessPid?: number;
  pollIntervalMs?: number;
  logger: LoggerLike;
}

const POLL_INTERVAL_MS = 2000;

const MOST_OF_A_CORE = 0.85;
/** A prototype that takes less than a fifth of a processor is never a runaway. */
const MOST_CROWDING = 4;
const MOST_MEMORY_KB = 1.5 * 1024 * 1024;
/** How many readings in a row end a process. One busy moment is no reason. */
const LONGEST_STREAKS: Record<FrameEndReason, number> = { cpu: 3, memory: 2 };

type Streaks = Record<FrameEndReason, number>;

/** Ends the process of a prototype that keeps a processor busy or takes too much memory. Its server stays up. */
export class DesignFrameWatchdog {
  private readonly streaks = new Map<number, Streaks>();
  private readonly cpuCount: number;
  private readonly mainProcessPid: number;
  private timer: NodeJS.Timeout | undefined;
  private isPolling = false;

  constructor(private readonly deps: DesignFrameWatchdogDeps) {
    this.cpuCount = Math.max(1, Math.floor(deps.cpuCount) || 1);
    this.mainProcessPid = deps.mainProcessPid ?? process.pid;
  }

  start(): void {
    if (this.timer) return;
    const { logger, pollIntervalMs = POLL_INTERVAL_MS } = this.deps;
    this.timer = setInterval(
      () => inBackground('[DesignFrameWatchdog] poll', logger, () => this.poll()),
      pollIntervalMs,
    );
    this.timer.unref();
    logger.debug('[DesignFrameWatchdog] polling started', { pollIntervalMs });
  }

  /** For a manager without servers. Others may still have some, and polling goes on for them. */
  stop(): void {
    if (this.deps.getTargets().length > 0) return;
    clearInterval(this.timer);
    this.timer = undefined;
    this.streaks.clear();
  }

  async poll(): Promise<void> {
    if (this.isPolling || this.deps.getTargets().length === 0) return;
    this.isPolling = true;
    try {
      this.count(await this.deps.getMetrics());
    } finally {
      this.isPolling = false;
    }
    for (const [pid, runId] of this.findCandidates()) {
      const streaks = this.streaks.get(pid);
      if (!streaks) continue;
      const reason = (['memory', 'cpu'] as const).find((each) => streaks[each] >= LONGEST_STREAKS[each]);
      if (reason) this.terminate(pid, runId, reason);
    }
  }

  terminate(pid: number, runId: string, reason: FrameEndReason): void {
    const { killPid, sendToRenderer, logger } = this.deps;
    this.streaks.delete(pid);
    if (!this.mayEnd(pid)) return;
    try {
      killPid(pid);
      logger.warn('[DesignFrameWatchdog] terminated runaway prototype frame', { runId, pid, reason });
    } catch (error) {
      const context = { pid, error: errorMessage(error) };
      logger.debug('[DesignFrameWatchdog] kill failed (already gone?) — continuing', context);
    }
    try {
      sendToRenderer({ runId, kind: 'frame-terminated', reason });
    } catch (error) {
      const context = { error: errorMessage(error) };
      logger.debug('[DesignFrameWatchdog] renderer notify failed (window gone?)', context);
    }
  }

  /** Of all processes: which of them draw a prototype may be known only once that one has run wild for a while. */
  private count(metrics: readonly ProcessMetric[]): void {
    // Where twelve agents are at work, an endless loop does not get a whole processor either.
    const crowding = Math.min(MOST_CROWDING, Math.max(1, this.deps.getLoad() / this.cpuCount));
    const before = new Map(this.streaks);
    this.streaks.clear();
    for (const { pid, cpuPercent, workingSetKb } of metrics) {
      const { cpu, memory } = before.get(pid) ?? { cpu: 0, memory: 0 };
      const coreShare = (crowding * cpuPercent * this.cpuCount) / 100;
      this.streaks.set(pid, {
        cpu: coreShare >= MOST_OF_A_CORE ? cpu + 1 : 0,
        memory: workingSetKb > MOST_MEMORY_KB ? memory + 1 : 0,
      });
    }
  }

  /** Processes that draw nothing but prototypes, each with the run of one. */
  private findCandidates(): Map<number, string> {
    const runIds = new Map(this.deps.getTargets().map(({ origin, runId }) => [origin, runId]));
    const candidates = new Map<number, string>();
    const shared = new Set<number>();
    for (const frame of this.deps.getFrames()) {
      try {
        const { url, osProcessId } = frame;
        const runId = runIds.get(URL.canParse(url) ? new URL(url).origin : '');
        if (runId === undefined) shared.add(osProcessId);
        else candidates.set(osProcessId, runId);
      } catch {} // it has just died
    }
    return new Map([...candidates].filter(([pid]) => !shared.has(pid) && this.mayEnd(pid)));
  }

  private mayEnd(pid: number): boolean {
    return pid > 1 && pid !== this.mainProcessPid;
  }
}
