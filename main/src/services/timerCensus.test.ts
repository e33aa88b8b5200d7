import { promisify } from 'node:util';
import { afterEach, expect, test, vi } from 'vitest';
import { eventually, recordingLogger } from '../../../test/builders';

const ownTimers = { setTimeout, setInterval, setImmediate };
const wait = promisify(setTimeout);

afterEach(() => {
  Object.assign(globalThis, ownTimers);
  vi.unstubAllEnvs();
  vi.resetModules();
});

async function startTracing(isOn: boolean) {
  vi.stubEnv('HALVORAN_PERF_TRACE', isOn ? '1' : '0');
  vi.stubEnv('HALVORAN_PERF_TRACE_MS', '20');
  const census = await import('./timerCensus');
  const tracer = await import('./perfTracer');
  census.installTimerCensus();
  return { ...census, ...tracer };
}

test('timers are counted where they were scheduled, and work as before', async () => {
  const { installTimerCensus, snapshotTimerCensus } = await startTracing(true);
  const wrapped = setTimeout;
  installTimerCensus();
  expect(setTimeout).toBe(wrapped);

  const seen: unknown[] = [];
  await new Promise<void>((resolve) => {
    const interval = setInterval(
      (word) => {
        if (seen.push(word) < 3) return;
        clearInterval(interval);
        setImmediate(resolve);
      },
      2,
      'tick',
    );
    clearTimeout(setTimeout(() => seen.push('never'), 1).unref());
  });
  await promisify(setTimeout)(1);

  expect(seen).toEqual(['tick', 'tick', 'tick']);
  const counted = snapshotTimerCensus().filter(({ site }) =>
    /^services\/timerCensus\.test\.ts:\d+$/.test(site),
  );
  const summary = counted.map(({ kind, created, fires, minDelayMs }) => [kind, created, fires, minDelayMs]);
  expect(summary.sort()).toEqual([
    ['immediate', 1, 1, 0],
    ['interval', 1, 3, 2],
    ['timeout', 1, 0, 1],
  ]);
});

test('what keeps the process busy is logged at regular times', async () => {
  const { perfBump, startPerfTracer } = await startTracing(true);
  const logger = recordingLogger();
  const stop = startPerfTracer(logger);
  perfBump('raw.codex', 5);
  perfBump('raw.codex');
  await eventually(() => logger.lines.join()).toMatch(/cpu=\d+% .*raw\.codex=6/);
  stop?.();
});

test('nothing happens unless tracing is asked for', async () => {
  const { perfBump, startPerfTracer } = await startTracing(false);
  const logger = recordingLogger();
  expect(setTimeout).toBe(ownTimers.setTimeout);
  expect(startPerfTracer(logger)).toBeNull();
  perfBump('raw.codex', 5);
  await wait(30);
  expect(logger.lines).toEqual([]);
});

test.each([
  ['    at load (/app/main/src/services/gitStatus.ts:812:7)', 'services/gitStatus.ts:812'],
  ['    at file:///app/main/src/services/gitStatus.ts:812:7', 'services/gitStatus.ts:812'],
  ['    at load (C:\\work\\services\\gitStatus.js:812:7)', 'services/gitStatus.js:812'],
  [
    '    at listOnTimeout (node:internal/timers:573:17)\n    at run (/a/node_modules/@trpc/server/x.mjs:9:1)',
    '[dep] @trpc/server:9',
  ],
  ['    at listOnTimeout (node:internal/timers:573:17)', '(unresolved)'],
])('%s', async (frames, site) => {
  const { siteOfStack } = await import('./timerCensus');
  expect(siteOfStack(`Error: x\n${frames}`)).toBe(site);
});

test('a line that leaves places out says how many', async () => {
  const { formatTimerCensus } = await import('./timerCensus');
  const row = {
    site: 'a/b.ts:1',
    kind: 'interval',
    created: 1,
    fires: 12,
    callbackMs: 34,
    minDelayMs: 1000,
  } as const;
  expect(formatTimerCensus([])).toBe('(no timers)');
  expect(formatTimerCensus([row, row], 1)).toBe('a/b.ts:1[iv@1000ms]=12x/34ms (+1 more sites)');
  expect(formatTimerCensus([row])).toBe('a/b.ts:1[iv@1000ms]=12x/34ms');
});
