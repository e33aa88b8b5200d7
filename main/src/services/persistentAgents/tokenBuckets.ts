import type { AgentConnector, ConnectionHandle } from '../../orchestrator/persistentAgents';
import { sleep } from './sleep';

const DEFAULT_RATE_PER_MINUTE = 60;
const DEFAULT_CAPACITY = 10;
const MINUTE_MS = 60_000;
/** What sums of fractions may miss of a whole token. */
const ROUNDING = 1e-9;

interface Bucket {
  ratePerMinute: number;
  capacity: number;
  tokens: number;
  filledAt: number;
}

/** How many requests may go out. Each key has a budget of its own, which refills steadily. */
export class TokenBuckets {
  private readonly buckets = new Map<string, Bucket>();
  /** How many wait for a token of each key. */
  private readonly waiting = new Map<string, number>();

  constructor(private readonly now: () => number) {}

  /** A new bucket is full; one that is there keeps what it holds. */
  configure(key: string, ratePerMinute: number, capacity = DEFAULT_CAPACITY): void {
    const { tokens } = this.filled(key) ?? { tokens: capacity };
    const filledAt = this.now();
    this.buckets.set(key, { ratePerMinute, capacity, tokens: Math.min(tokens, capacity), filledAt });
  }

  /** Leaves what somebody else is waiting for, or those who ask all the time would let nobody else through. */
  tryTake(key: string): boolean {
    return !this.waiting.get(key) && this.draw(key);
  }

  private draw(key: string): boolean {
    const bucket = this.filled(key);
    if (!bucket || bucket.tokens < 1 - ROUNDING) return false;
    bucket.tokens -= 1;
    return true;
  }

  /** In milliseconds since the epoch. */
  nextAvailableAt(key: string): number {
    const bucket = this.filled(key);
    if (!bucket) return this.now();
    const missing = Math.max(0, 1 - ROUNDING - bucket.tokens);
    return this.now() + Math.ceil((missing * MINUTE_MS) / bucket.ratePerMinute);
  }

  /** False as soon as it is clear that no token will come in time. */
  async take(key: string, longestWaitMs: number): Promise<boolean> {
    const latest = this.now() + longestWaitMs;
    this.waiting.set(key, (this.waiting.get(key) ?? 0) + 1);
    try {
      while (!this.draw(key)) {
        const next = this.nextAvailableAt(key);
        if (next > latest || next <= this.now()) return false;
        await sleep(next - this.now());
      }
      return true;
    } finally {
      const others = this.waiting.get(key)! - 1;
      if (others > 0) this.waiting.set(key, others);
      else this.waiting.delete(key);
    }
  }

  private filled(key: string): Bucket | undefined {
    const bucket = this.buckets.get(key);
    if (!bucket) return undefined;
    const now = this.now();
    const gained = (Math.max(0, now - bucket.filledAt) * bucket.ratePerMinute) / MINUTE_MS;
    bucket.tokens = Math.min(bucket.capacity, bucket.tokens + gained);
    bucket.filledAt = now;
    return bucket;
  }
}

/** The budget of a call. Connections that share a key of the user's share one, and a connector may pool its own. */
export function budgetKeyFor(
  budget: TokenBuckets,
  connector: AgentConnector,
  handle: ConnectionHandle,
): string {
  const own = connector.budget?.(handle);
  const key =
    own?.key ?? (handle.credential ? `cred:${handle.credential.id}` : `conn:${handle.connectionId}`);
  budget.configure(key, own?.ratePerMinute ?? DEFAULT_RATE_PER_MINUTE, own?.capacity);
  return key;
}
