import { setTimeout as wait } from 'node:timers/promises';

/**
 * For a state that changes faster than it can be written. One write runs at a time, with a pause behind it, and
 * always takes the newest state.
 */
export class CoalescedWrite {
  /** The write that has not begun, and takes along whatever changes until then. */
  private next: Promise<void> | undefined;
  private isFree: Promise<void> = Promise.resolve();

  constructor(
    private readonly write: () => unknown,
    private readonly pauseMs: number,
  ) {}

  /** Resolves once the state of this moment is written. */
  request(): Promise<void> {
    if (!this.next) {
      const next = this.isFree.then(async () => {
        this.next = undefined;
        await this.write();
      });
      this.next = next;
      const pause = () => wait(this.pauseMs, undefined, { ref: false });
      this.isFree = next.then(pause, pause);
    }
    return this.next;
  }
}
