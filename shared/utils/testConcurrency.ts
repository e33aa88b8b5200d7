/**
 * How many workers a project's test run may start while other agents test on the same machine.
 *
 * Every process that an agent starts carries our mark. A test run that finds it shares the cores with the
 * runs beside it; a person's own run keeps the defaults of the test runner. Runs recognise each other by
 * the titles of their processes: "node (vitest)" for the root, "node (vitest 3)" for a worker of its pool.
 */

export const MANAGED_TEST_CONCURRENCY_VARIABLE = 'HALVORAN_MANAGED_TEST_CONCURRENCY';

export const TEST_ROOT_TITLE = 'node (vitest)';

export function testWorkerTitle(index: string | number): string {
  return `node (vitest ${index})`;
}

/** What an agent's environment gets, so that everything it runs knows of it. */
export function managedTestConcurrencyEnv(): Record<string, string> {
  return { [MANAGED_TEST_CONCURRENCY_VARIABLE]: '1' };
}

export function isManagedTestConcurrency(value: unknown): boolean {
  return value === '1';
}

/** Undefined leaves the number of workers to the test runner. */
export function resolveForkCap(
  explicitCap: string | undefined,
  managedFlag: string | undefined,
  cores: number,
  concurrentGates: number,
  orphanWorkers: number,
): number | undefined {
  if (explicitCap && /^\s*0*[1-9]\d*\s*$/.test(explicitCap)) return Number(explicitCap);
  if (!isManagedTestConcurrency(managedFlag)) return undefined;
  return Math.max(1, Math.floor((cores - orphanWorkers) / concurrentGates));
}

export function isTestRootTitle(title: string): boolean {
  return title.trim() === TEST_ROOT_TITLE;
}

/**
 * A worker that lives on after its root died. A root whose parent is gone is none: it was started in the
 * background and must never be killed.
 */
export function isOrphanedWorker(title: string, parentPid: number): boolean {
  return parentPid === 1 && isWorkerTitle(title);
}

/** A worker of a thread pool shares the process of its root and is no such worker. */
export function isForkPoolWorker(title: string, isMainThread: boolean): boolean {
  return isMainThread && isWorkerTitle(title);
}

/** A person's own run kills nothing that it did not start, unless it is told to. */
export function shouldReapOrphans(reapFlag: string | undefined, managedFlag: string | undefined): boolean {
  return reapFlag === '1' || isManagedTestConcurrency(managedFlag);
}

function isWorkerTitle(title: string): boolean {
  return /^node \(vitest \d+\)$/.test(title.trim());
}
