/**
 * For a project's vitest configuration and test setup: sizes the pool of test processes for the machine as
 * it is right now, and leaves no worker behind when a run dies. The decisions are in testConcurrency.ts.
 */
import { execFileSync } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { isMainThread, Worker } from 'node:worker_threads';
import {
  isForkPoolWorker,
  isOrphanedWorker,
  isTestRootTitle,
  MANAGED_TEST_CONCURRENCY_VARIABLE,
  resolveForkCap,
  shouldReapOrphans,
  TEST_ROOT_TITLE,
  testWorkerTitle,
} from '../../../shared/utils/testConcurrency';

export const ORPHAN_POLL_INTERVAL_MS = 2_000;

export interface TestProcessScan {
  /** Test runs on this machine, this one included. */
  gates: number;
  orphanPids: number[];
}

/** Options for the `test` part of the configuration. Call it where the configuration is made, once. */
export function forkPoolOptions(
  env: Record<string, string | undefined> = process.env,
  listProcessLines: () => string[] = listProcesses,
  kill: (pid: number) => void = killAtOnce,
): { pool?: 'forks'; maxWorkers?: number } {
  process.title = TEST_ROOT_TITLE; // first, so that the scan counts this run
  const managedFlag = env[MANAGED_TEST_CONCURRENCY_VARIABLE];
  const { gates, orphanPids } = scanTestProcesses(listProcessLines);
  const reaped = shouldReapOrphans(env['HALVORAN_TEST_REAP_ORPHANS'], managedFlag)
    ? reapOrphans(orphanPids, kill)
    : 0;
  if (reaped > 0) process.stderr.write(`Reaped ${reaped} orphaned pool workers that a dead test run left.\n`);
  const survivors = orphanPids.length - reaped;
  const explicitCap = env['HALVORAN_TEST_MAX_FORKS'];
  const maxWorkers = resolveForkCap(explicitCap, managedFlag, availableParallelism(), gates, survivors);
  return maxWorkers === undefined ? {} : { pool: 'forks', maxWorkers };
}

/** Reads lines of process id, parent process id and command. Whatever else a listing holds is skipped. */
export function scanTestProcesses(listProcessLines: () => string[]): TestProcessScan {
  let roots = 0;
  const orphanPids: number[] = [];
  for (const line of linesOrNone(listProcessLines)) {
    const [, pid, parentPid, title] = /^\s*(\d+)\s+(\d+)\s+(.+)$/.exec(line) ?? [];
    if (!title || Number(pid) <= 1) continue;
    if (isTestRootTitle(title)) roots += 1;
    else if (isOrphanedWorker(title, Number(parentPid))) orphanPids.push(Number(pid));
  }
  return { gates: Math.max(1, roots), orphanPids };
}

/** Answers how many it killed. */
export function reapOrphans(pids: readonly number[], kill: (pid: number) => void): number {
  return pids.filter((pid) => {
    try {
      kill(pid);
      return true;
    } catch {
      return false; // gone by itself, or somebody else's
    }
  }).length;
}

export interface OrphanWatchdogDeps {
  /** The title of this process; otherwise a worker of the pool gets its own. */
  title?: string;
  isMainThread?: boolean;
  intervalMs?: number;
  startThread?: (source: string, workerData: object) => Pick<Worker, 'unref' | 'on' | 'terminate'>;
}

/**
 * Ends this worker of the pool once its root has died. Call it from the test setup; where there is nothing
 * to watch it does nothing. Returns the function that disarms it.
 */
export function startOrphanWatchdog(deps: OrphanWatchdogDeps = {}): (() => void) | undefined {
  const onMainThread = deps.isMainThread ?? isMainThread;
  if (deps.title === undefined) nameWorker(onMainThread);
  if (!isForkPoolWorker(deps.title ?? process.title, onMainThread)) return undefined;
  try {
    const thread = (deps.startThread ?? startThread)(WATCHDOG, {
      parentPid: process.ppid,
      intervalMs: deps.intervalMs ?? ORPHAN_POLL_INTERVAL_MS,
    });
    thread.on('error', () => {}); // an unwatched run is still a run
    thread.unref();
    return () => void thread.terminate();
  } catch {
    return undefined; // some sandboxes forbid threads; the next run cleans up
  }
}

/**
 * Runs in a thread, since a test may never give the main one back. An orphan gets a new parent, but not
 * always the first process of the system, so any other parent than at the start counts.
 */
const WATCHDOG = `
  const { parentPid, intervalMs } = require('node:worker_threads').workerData;
  setInterval(() => {
    if (process.ppid !== parentPid) process.kill(process.pid, 'SIGKILL');
  }, intervalMs);`;

function startThread(source: string, workerData: object): Worker {
  return new Worker(source, { eval: true, workerData, execArgv: [] });
}

function nameWorker(onMainThread: boolean): void {
  const index = process.env['VITEST_POOL_ID'];
  if (index && onMainThread) process.title = testWorkerTitle(index);
}

function linesOrNone(listProcessLines: () => string[]): string[] {
  try {
    return listProcessLines();
  } catch {
    return []; // no listing, as on Windows: this run counts as the only one
  }
}

function listProcesses(): string[] {
  const listing = execFileSync('ps', ['-Ao', 'pid=,ppid=,command='], {
    encoding: 'utf8',
    maxBuffer: 16 << 20,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  return listing.split('\n');
}

function killAtOnce(pid: number): void {
  process.kill(pid, 'SIGKILL');
}
