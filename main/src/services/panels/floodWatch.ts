import type { Readable } from 'node:stream';

const MOST_MESSAGES = 20_000;
const PERIOD_MS = 60_000;

export const FLOODED = `The agent was ended: it wrote more than ${MOST_MESSAGES} messages within a minute.`;

/**
 * Tells an agent that has gone wild from one that has much to say. Every message is stored and drawn; the pieces of a
 * message on its way are not, and do not count.
 */
export class FloodWatch {
  private count = 0;
  private since = performance.now();

  constructor(private readonly mostMessages = MOST_MESSAGES) {}

  /** To be asked once for each message. */
  isReached(): boolean {
    if (performance.now() - this.since > PERIOD_MS) {
      this.count = 0;
      this.since = performance.now();
    }
    this.count += 1;
    return this.count > this.mostMessages;
  }
}

const SLICE_MS = 10;

/** However fast an agent writes, everybody else has a turn in between. */
export function readInTurns(output: Readable, read: (piece: Buffer) => void): void {
  let busyMs = 0;
  output.on('data', (piece: Buffer | string) => {
    const start = performance.now();
    read(Buffer.from(piece));
    busyMs += performance.now() - start;
    if (busyMs < SLICE_MS) return;
    busyMs = 0;
    output.pause(); // or the system would hand over the next piece at once
    setImmediate(() => output.resume());
  });
}
