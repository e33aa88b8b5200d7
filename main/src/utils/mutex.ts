import { setTimeout as wait } from 'node:timers/promises';

const DEFAULT_TIMEOUT_MS = 30_000;
const POLL_INTERVAL_MS = 10;

/**
 * Named locks, one holder each. They live in this process alone.
 *
 * Waiters do not queue: whoever looks first after a release gets the lock. A holder that asks for its own name
 * again waits for itself.
 */
export class Mutex {
  private readonly held = new Set<string>();

  /** Resolves to the function that frees the name. `timeoutMs` may be Infinity. */
  async acquire(name: string, timeoutMs = DEFAULT_TIMEOUT_MS): Promise<() => void> {
    const deadline = Date.now() + timeoutMs;
    while (this.held.has(name)) {
      if (Date.now() >= deadline) {
        throw new Error(`Mutex timeout: "${name}" was still locked after ${timeoutMs} ms`);
      }
      await wait(POLL_INTERVAL_MS);
    }
    // Nothing is awaited between the check above and this line, or two callers could both take the name.
    this.held.add(name);
    let isHolder = true;
    return () => {
      if (isHolder) this.held.delete(name);
      isHolder = false; // a second call must not free the next holder's lock
    };
  }

  /** Runs `work` while it holds the name; the name is free again whether `work` succeeds or fails. */
  async withLock<Result>(
    name: string,
    work: () => Result | Promise<Result>,
    timeoutMs?: number,
  ): Promise<Result> {
    const release = await this.acquire(name, timeoutMs);
    try {
      return await work();
    } finally {
      release();
    }
  }

  isLocked(name: string): boolean {
    return this.held.has(name);
  }
}

/** The locks of the whole process. Names are shared by all features, so they begin with what they guard. */
export const mutex = new Mutex();

export function withLock<Result>(
  name: string,
  work: () => Result | Promise<Result>,
  timeoutMs?: number,
): Promise<Result> {
  return mutex.withLock(name, work, timeoutMs);
}

export function isLocked(name: string): boolean {
  return mutex.isLocked(name);
}
