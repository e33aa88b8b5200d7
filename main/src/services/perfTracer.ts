import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { LoggerLike } from '../../../shared/types/seams';
import { formatTimerCensus, snapshotTimerCensus, TRACE_ENABLED } from './timerCensus';

const DEFAULT_PERIOD_MS = 10_000;

const counters = new Map<string, number>();

/** Counts what a busy place in the code does, by a dotted name. Does nothing unless tracing is on. */
export function perfBump(counter: string, count = 1): void {
  if (TRACE_ENABLED) counters.set(counter, (counters.get(counter) ?? 0) + count);
}

/** Logs at regular times what has kept the process busy since the last time. Answers how to end it. */
export function startPerfTracer(logger: Pick<LoggerLike, 'info'>): (() => void) | null {
  if (!TRACE_ENABLED) return null;
  const periodMs = Number(process.env.HALVORAN_PERF_TRACE_MS) || DEFAULT_PERIOD_MS;
  const loopDelay = monitorEventLoopDelay({ resolution: 10 });
  loopDelay.enable();
  let lastUsage = process.cpuUsage();
  let lastMs = performance.now();

  const report = () => {
    const usage = process.cpuUsage(lastUsage);
    const elapsedMs = performance.now() - lastMs;
    const cpuPercent = Math.round((usage.user + usage.system) / 10 / elapsedMs);
    const counted = [...counters].map(([counter, count]) => `${counter}=${count}`).join(' ');
    logger.info(
      `[PerfTrace] cpu=${cpuPercent}% longestDelay=${Math.round(loopDelay.max / 1e6)}ms ${counted || '(no counters)'}`,
    );
    logger.info(`[PerfTrace] timers since the start: ${formatTimerCensus(snapshotTimerCensus())}`);
    counters.clear();
    loopDelay.reset();
    lastUsage = process.cpuUsage();
    lastMs = performance.now();
  };
  const timer = setInterval(report, periodMs).unref();
  return () => {
    clearInterval(timer);
    loopDelay.disable();
  };
}
