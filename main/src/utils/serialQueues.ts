import PQueue from 'p-queue';

/** One queue for each key. Its tasks run one after the other; those of different keys do not wait for each other. */
export class SerialQueues<Key> {
  private readonly queues = new Map<Key, PQueue>();

  of(key: Key): PQueue {
    let queue = this.queues.get(key);
    if (!queue) {
      queue = new PQueue({ concurrency: 1 });
      this.queues.set(key, queue);
    }
    return queue;
  }

  /** Ends once no queue has anything to do. */
  async idle(): Promise<void> {
    await Promise.all([...this.queues.values()].map((queue) => queue.onIdle()));
  }

  /** For keys that come and go: nothing is kept of a queue that has run empty. */
  async runInTurn<Result>(key: Key, task: () => Result | Promise<Result>): Promise<Result> {
    try {
      return await this.of(key).add(async () => task());
    } finally {
      const queue = this.queues.get(key);
      if (queue && queue.size + queue.pending === 0) this.queues.delete(key);
    }
  }
}
