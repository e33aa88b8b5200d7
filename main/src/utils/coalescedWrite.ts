import { setTimeout as wait } from 'node:timers/promises';

/**
 * For a state that changes faster than it can be written. One write runs at a time, with a pause behind it, and
 * always takes the newest state.
 */
export class CoalescedWrite {
  private writing: Promise<void> | undefined;
  private isBehind = false;

  constructor(
    private readonly write: () => unknown,
    private readonly pauseMs: number,
  ) {}

  /** Resolves once nothing is left to write; rejects when a write fails. */
  request(): Promise<void> {
    this.isBehind = true;
    this.writing ??= this.catchUp().finally(() => {
      this.writing = undefined;
    });
    return this.writing;
  }

  private async catchUp(): Promise<void> {
    while (this.isBehind) {
      this.isBehind = false;
      await this.write();
      if (this.isBehind) await wait(this.pauseMs);
    }
  }
}
