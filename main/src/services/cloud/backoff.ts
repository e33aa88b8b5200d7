/** The wait after "too many requests" from a server that doesn't say how long. */
export const DEFAULT_RATE_LIMIT_BACKOFF_MS = 60_000;

export interface Backoff {
  /** 0 before the first retry. */
  attempt: number;
  baseMs?: number;
  capMs?: number;
  /** What the server asked for; the wait is never shorter. */
  retryAfterMs?: number;
  /** Between 0 and 1. */
  random?: () => number;
}

/** Doubles with each attempt. Half of the wait is left to chance, so that computers that failed together part. */
export function computeBackoffMs(backoff: Backoff): number {
  const { attempt, baseMs = 1_000, capMs = 60_000, retryAfterMs = 0, random = Math.random } = backoff;
  const longest = Math.min(capMs, baseMs * 2 ** attempt);
  return Math.max(retryAfterMs, longest / 2 + (random() * longest) / 2);
}
