/** When an agent process dies, its requests are withdrawn a moment before anybody learns of its death. */
const WITHDRAWAL_DELAY_MS = 200;

/**
 * What one agent process has asked of people and not been told. The agent can withdraw a request; what people
 * were asked is then settled, so that no card is left that leads nowhere.
 */
export class OpenAsks {
  private readonly waiting = new Set<{ isWithdrawn: boolean }>();
  private timer: NodeJS.Timeout | undefined;

  /** `settle` ends everything the process has asked. There is no way to end a single request. */
  constructor(private readonly settle: () => void) {}

  async wait<Answer>(signal: AbortSignal | undefined, ask: () => Promise<Answer>): Promise<Answer> {
    const request = { isWithdrawn: false };
    const withdraw = () => {
      request.isWithdrawn = true;
      this.settleSoon();
    };
    this.waiting.add(request);
    if (signal?.aborted) withdraw();
    signal?.addEventListener('abort', withdraw, { once: true });
    try {
      return await ask();
    } finally {
      signal?.removeEventListener('abort', withdraw);
      this.waiting.delete(request);
      this.settleSoon(); // the others may all have been withdrawn
    }
  }

  /** For the end of the process, which settles what is left in its own way. Answers whether anything is. */
  close(): boolean {
    clearTimeout(this.timer);
    return this.waiting.size > 0;
  }

  private settleSoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      const requests = [...this.waiting];
      if (requests.length > 0 && requests.every(({ isWithdrawn }) => isWithdrawn)) this.settle();
    }, WITHDRAWAL_DELAY_MS);
  }
}
