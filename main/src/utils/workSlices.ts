const SLICE_MS = 5;

/**
 * Does many small pieces of work, one after the other in the order they came, and lets everything else in the
 * process have its turn in between.
 */
export class WorkSlices {
  private waiting: (() => void)[] = [];
  private next = 0;

  /** `work` must not throw. */
  add(work: () => void): void {
    this.waiting.push(work);
    if (this.waiting.length === 1) setImmediate(this.workOn);
  }

  private readonly workOn = (): void => {
    const end = performance.now() + SLICE_MS;
    do {
      this.waiting[this.next]?.();
      this.next += 1;
    } while (this.next < this.waiting.length && performance.now() < end);
    if (this.next < this.waiting.length) {
      setImmediate(this.workOn);
    } else {
      this.waiting = [];
      this.next = 0;
    }
  };
}

/**
 * The same for a loop over messages. As long as the next one is there already, awaiting it lets nobody else have a
 * turn.
 */
export class Breaths {
  private nextAt = performance.now() + SLICE_MS;

  /** To be awaited after each message. */
  async take(): Promise<void> {
    if (performance.now() < this.nextAt) return;
    await new Promise((resolve) => setImmediate(resolve));
    this.nextAt = performance.now() + SLICE_MS;
  }
}
