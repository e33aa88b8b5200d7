import { isRecord } from '../../../../../shared/utils/isRecord';

const MOST_MESSAGES = 20_000;
const PERIOD_MS = 60_000;

export const FLOODED = `The agent was ended: it wrote more than ${MOST_MESSAGES} messages within a minute.`;

/** Tells an agent that has gone wild from one that has much to say. Every message is stored and drawn. */
export class FloodWatch {
  private count = 0;
  private since = performance.now();

  constructor(private readonly mostMessages = MOST_MESSAGES) {}

  isReachedBy(message: unknown): boolean {
    if (isRecord(message) && message['type'] === 'stream_event') return false; // a few letters each, never stored
    if (performance.now() - this.since > PERIOD_MS) {
      this.count = 0;
      this.since = performance.now();
    }
    this.count += 1;
    return this.count > this.mostMessages;
  }
}
