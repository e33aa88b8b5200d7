/**
 * Rations requests with a token bucket and a queue: acquire puts a waiter in line, and serve
 * grants waiters while a whole token is left and no block is in force. Tokens are not added by a
 * clock tick but worked out from the elapsed time whenever serve runs. If somebody still waits
 * afterwards, a single timer calls serve again when the next token or the end of the block is due.
 */
export const RELAY_BUDGET_CAPACITY = 20;
export const RELAY_BUDGET_REFILL_PER_MIN = 100;

export type BudgetPriority = 'high' | 'normal';

export class BudgetWaitTimeoutError extends Error {
  override readonly name = 'BudgetWaitTimeoutError';

  constructor() {
    super('Request budget wait timed out');
  }
}

export class BudgetAbortError extends Error {
  override readonly name = 'AbortError';

  constructor(readonly reason: 'signal' | 'disposed') {
    super(reason === 'signal' ? 'Request budget wait aborted' : 'Request budget disposed');
  }
}

interface Waiter {
  priority: BudgetPriority;
  grant(): void;
  refuse(error: Error): void;
}

/** A whole token, in spite of the last digits of fractions. */
const WHOLE = 1 - 1e-9;

/** Spreads the requests of this computer over time. Whoever waits is served by priority, then in turn. */
export class RequestBudget {
  private tokens: number;
  private refilledAt: number;
  private blockedUntilMs = 0;
  private isDisposed = false;
  private readonly waiters: Waiter[] = [];
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly capacity: number,
    private readonly refillPerMinute: number,
    private readonly now: () => number = Date.now,
  ) {
    this.tokens = capacity;
    this.refilledAt = now();
  }

  acquire(priority: BudgetPriority, maxWaitMs: number, signal?: AbortSignal): Promise<void> {
    if (this.isDisposed) return Promise.reject(new BudgetAbortError('disposed'));
    if (signal?.aborted) return Promise.reject(new BudgetAbortError('signal'));
    return new Promise((resolve, reject) => {
      // Takes the waiter out of the queue before finishing. The loop in serve relies on this: a
      // granted waiter that stayed in line would be granted again and use up further tokens.
      const settle = (finish: () => void) => () => {
        clearTimeout(deadline);
        signal?.removeEventListener('abort', abort);
        const place = this.waiters.indexOf(waiter);
        if (place >= 0) this.waiters.splice(place, 1);
        finish();
      };
      const waiter: Waiter = {
        priority,
        grant: settle(resolve),
        refuse: (error) => settle(() => reject(error))(),
      };
      const abort = () => waiter.refuse(new BudgetAbortError('signal'));
      const deadline = setTimeout(() => waiter.refuse(new BudgetWaitTimeoutError()), maxWaitMs).unref();
      signal?.addEventListener('abort', abort, { once: true });
      this.waiters.push(waiter);
      // Comes last because serve may grant at once, and settle then needs deadline and the queued
      // waiter to exist.
      this.serve();
    });
  }

  /** The relay wants to be left alone until then. */
  blockUntil(timeMs: number): void {
    // A block can be extended but not shortened by a later, earlier time.
    this.blockedUntilMs = Math.max(this.blockedUntilMs, timeMs);
    this.serve();
  }

  /** 0 when nothing is blocked. */
  blockedUntil(): number {
    return this.blockedUntilMs > this.now() ? this.blockedUntilMs : 0;
  }

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.timer);
    // Walks over a copy, since each refusal removes its waiter from the original array.
    for (const waiter of [...this.waiters]) waiter.refuse(new BudgetAbortError('disposed'));
  }

  private serve(): void {
    clearTimeout(this.timer);
    this.refill();
    while (this.waiters.length > 0 && this.blockedUntil() === 0 && this.tokens >= WHOLE) {
      this.tokens -= 1;
      const next = this.waiters.find(({ priority }) => priority === 'high') ?? this.waiters[0]!;
      next.grant();
    }
    if (this.waiters.length === 0 || this.isDisposed) return;
    // With no token left and 100 per minute, about 1 / 100 * 60,000 = 600 ms are missing; a block
    // lasting longer than that decides instead.
    const missing = Math.max(0, WHOLE - this.tokens);
    const refillMs = (missing / this.refillPerMinute) * 60_000;
    const waitMs = Math.max(refillMs, this.blockedUntil() - this.now());
    this.timer = setTimeout(() => this.serve(), Math.ceil(waitMs)).unref();
  }

  private refill(): void {
    const now = this.now();
    const gained = ((now - this.refilledAt) * this.refillPerMinute) / 60_000;
    // A clock set back yields a negative gain, which counts as 0, so no tokens are lost.
    this.tokens = Math.min(this.capacity, this.tokens + Math.max(0, gained));
    this.refilledAt = now;
  }
}
