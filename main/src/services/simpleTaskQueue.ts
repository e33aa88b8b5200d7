import { EventEmitter } from 'node:events';

export interface QueuedJob<Data> {
  /** Unique within the queue. */
  id: number;
  data: Data;
}

type QueueEvents<Data, Result> = {
  active: [job: QueuedJob<Data>];
  completed: [job: QueuedJob<Data>, result: Result];
  failed: [job: QueuedJob<Data>, error: unknown];
  /** The queue itself has failed, or somebody who listens to it. */
  error: [error: unknown];
};

/** Jobs in the order in which they came, a few at a time. Nothing of it outlives the program. */
export class SimpleQueue<Data, Result = void> extends EventEmitter<QueueEvents<Data, Result>> {
  private readonly waiting: QueuedJob<Data>[] = [];
  private readonly running = new Set<Promise<void>>();
  private handler?: (job: QueuedJob<Data>) => Promise<Result>;
  private lastId = 0;
  private isClosed = false;

  constructor(
    readonly name: string,
    private readonly concurrency: number,
  ) {
    super();
  }

  process(handler: (job: QueuedJob<Data>) => Promise<Result>): void {
    this.handler = handler;
    this.startWaiting();
  }

  /** Resolves once the job is queued. It starts later, so that the caller knows its id before it can fail. */
  async add(data: Data): Promise<QueuedJob<Data>> {
    if (this.isClosed) throw new Error(`The queue "${this.name}" is closed`);
    const job = { id: ++this.lastId, data };
    this.waiting.push(job);
    setImmediate(() => this.startWaiting());
    return job;
  }

  /** Drops what has not begun and waits for what has. */
  async close(): Promise<void> {
    this.isClosed = true;
    this.waiting.length = 0;
    await Promise.all(this.running);
  }

  private startWaiting(): void {
    while (this.handler && this.running.size < this.concurrency) {
      const job = this.waiting.shift();
      if (!job) return;
      const running = this.run(job, this.handler)
        .catch((error: unknown) => void this.emit('error', error))
        .finally(() => {
          this.running.delete(running);
          this.startWaiting();
        });
      this.running.add(running);
    }
  }

  private async run(job: QueuedJob<Data>, handler: (job: QueuedJob<Data>) => Promise<Result>): Promise<void> {
    this.emit('active', job);
    const outcome = await handler(job).then(
      (result) => ({ result }),
      (error: unknown) => ({ error }),
    );
    if ('error' in outcome) this.emit('failed', job, outcome.error);
    else this.emit('completed', job, outcome.result);
  }
}
