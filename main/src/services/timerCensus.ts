import { normalizePathSeparators } from '../utils/pathSeparators';

/** Decided when the process starts. Switched off, tracing costs one look at this flag. */
export const TRACE_ENABLED = process.env.HALVORAN_PERF_TRACE === '1';

export type TimerKind = 'timeout' | 'interval' | 'immediate';

/** What one place in the code has scheduled since the census began. */
export interface TimerCensusRow {
  site: string;
  kind: TimerKind;
  created: number;
  fires: number;
  /** Time spent in the callbacks. */
  callbackMs: number;
  minDelayMs: number;
}

type Callback = (...args: unknown[]) => unknown;
type Schedule = (callback: Callback, ...rest: unknown[]) => unknown;

const rows = new Map<string, TimerCensusRow>();
let isInstalled = false;

/** Counts every timer of the process from now on, by the place that scheduled it. For `HALVORAN_PERF_TRACE`. */
export function installTimerCensus(): void {
  if (!TRACE_ENABLED || isInstalled) return;
  isInstalled = true;
  Object.assign(globalThis, {
    setTimeout: counted('timeout', setTimeout as Schedule),
    setInterval: counted('interval', setInterval as Schedule),
    ...(typeof setImmediate === 'function' && {
      setImmediate: counted('immediate', setImmediate as Schedule),
    }),
  });
}

/** Busiest first. */
export function snapshotTimerCensus(): TimerCensusRow[] {
  return [...rows.values()]
    .map((row) => ({ ...row, callbackMs: Math.round(row.callbackMs) }))
    .sort((one, other) => other.callbackMs - one.callbackMs || other.fires - one.fires);
}

const KIND_CODES: Record<TimerKind, string> = { interval: 'iv', timeout: 'to', immediate: 'im' };

export function formatTimerCensus(census: readonly TimerCensusRow[], limit = 8): string {
  if (census.length === 0) return '(no timers)';
  const shown = census
    .slice(0, limit)
    .map(
      ({ site, kind, minDelayMs, fires, callbackMs }) =>
        `${site}[${KIND_CODES[kind]}@${minDelayMs}ms]=${fires}x/${callbackMs}ms`,
    );
  const more = census.length - shown.length;
  return [...shown, ...(more > 0 ? [`(+${more} more sites)`] : [])].join(' ');
}

function counted(kind: TimerKind, schedule: Schedule): Schedule {
  function countedSchedule(callback: Callback, ...rest: unknown[]): unknown {
    if (typeof callback !== 'function') return schedule(callback, ...rest); // its own complaint is the best
    const delayMs = kind === 'immediate' ? 0 : Number(rest[0] ?? 0);
    const row = rowOf(callSite(countedSchedule), kind, delayMs);
    row.created += 1;
    row.minDelayMs = Math.min(row.minDelayMs, delayMs);
    return schedule(countingWrapper(callback, row), ...rest);
  }
  for (const symbol of Object.getOwnPropertySymbols(schedule)) {
    const property = Object.getOwnPropertyDescriptor(schedule, symbol); // `util.promisify` looks for one
    if (property) Object.defineProperty(countedSchedule, symbol, property);
  }
  return countedSchedule;
}

function countingWrapper(callback: Callback, row: TimerCensusRow): Callback {
  return function (this: unknown, ...args) {
    const startedMs = performance.now();
    try {
      return callback.apply(this, args);
    } finally {
      row.fires += 1;
      row.callbackMs += performance.now() - startedMs;
    }
  };
}

function rowOf(site: string, kind: TimerKind, minDelayMs: number): TimerCensusRow {
  const key = `${kind} ${site}`;
  const row = rows.get(key) ?? { site, kind, created: 0, fires: 0, callbackMs: 0, minDelayMs };
  rows.set(key, row);
  return row;
}

function callSite(calledFunction: Schedule): string {
  const holder: { stack?: string } = {};
  Error.captureStackTrace(holder, calledFunction); // without the frames of the census itself
  return holder.stack ? siteOfStack(holder.stack) : '(no stack)';
}

// An absolute file and its line, at the end of a frame. What belongs to Node itself has no absolute file.
const FRAME_LOCATION = /[\s(](?:file:\/\/\/?)?((?:[A-Za-z]:)?[\\/][^\s():]*):(\d+):\d+\)?$/;
const PACKAGES = '/node_modules/';

/** Names the first frame that lies in a file: "services/gitStatusManager.ts:812", "[dep] p-queue/dist:40". */
export function siteOfStack(stack: string): string {
  for (const frame of stack.split('\n')) {
    const [, file, line] = FRAME_LOCATION.exec(frame) ?? [];
    if (!file) continue;
    const path = normalizePathSeparators(file);
    const inPackage = path.split(PACKAGES).slice(1).join(PACKAGES);
    if (!inPackage) return `${path.split('/').slice(-2).join('/')}:${line}`;
    return `[dep] ${inPackage.split('/').slice(0, 2).join('/')}:${line}`;
  }
  return '(unresolved)';
}
