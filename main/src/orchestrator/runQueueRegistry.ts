import { setTimeout as wait } from 'node:timers/promises';
import PQueue from 'p-queue';

/** How long a drain waits for a queue at work. Whatever writes the state of a run takes far less than a second. */
export const DRAIN_CAP_MS = 5000;

/**
 * One queue for each run. Whatever changes a run in a fixed order is a task of its queue, one after the other: each
 * execution, which may take days, and each guarded write of its status.
 *
 * A task never adds to its own queue and waits for that: it would wait for itself. See runs/runQueueDiscipline.ts.
 */
export class RunQueueRegistry {
  private readonly queues = new Map<string, PQueue>();

  getOrCreate(runId: string): PQueue {
    let queue = this.queues.get(runId);
    if (!queue) this.queues.set(runId, (queue = new PQueue({ concurrency: 1 })));
    return queue;
  }

  /** Whether this process has had anything to do with the run. */
  has(runId: string): boolean {
    return this.queues.has(runId);
  }

  stats(): { runs: number } {
    return { runs: this.queues.size };
  }

  /**
   * Waits until the queues come to rest, for each at most `capMs`, and not at all where `shouldWait` says no. What
   * is still at work then goes on, in the same queue.
   */
  async drainAll({
    capMs = DRAIN_CAP_MS,
    shouldWait = () => true,
  }: {
    capMs?: number;
    shouldWait?: (runId: string) => boolean;
  } = {}): Promise<void> {
    const patience = new AbortController();
    const awaited = [...this.queues]
      .filter(([runId, queue]) => queue.size + queue.pending > 0 && shouldWait(runId))
      .map(([, queue]) => queue.onIdle());
    const cap = wait(capMs, undefined, { signal: patience.signal }).catch(() => {}); // only when it was not needed
    await Promise.race([Promise.all(awaited), cap]);
    patience.abort();
  }
}
