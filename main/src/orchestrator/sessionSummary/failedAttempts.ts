export const SESSION_SUMMARY_RETRY_COOLDOWN_MS = 10 * 60_000;
export const SESSION_SUMMARY_MAX_CONSECUTIVE_FAILURES = 3;

interface Failure {
  /** The last message that the attempt was to cover. */
  attemptedWatermark: number;
  lastAttemptAt: number;
  consecutiveFailures: number;
  suspended: boolean;
}

/** Which sessions have no luck with their summaries. Forgotten with the process, so a restart tries them all anew. */
export class FailedAttempts {
  private readonly failures = new Map<string, Failure>();

  /** New content is tried at once, and the same only after a while. A session that fails on and on is left alone. */
  allow(sessionId: string, watermark: number, now: number): boolean {
    const failure = this.failures.get(sessionId);
    if (!failure) return true;
    const isSame = failure.attemptedWatermark === watermark;
    const isTooSoon = now - failure.lastAttemptAt < SESSION_SUMMARY_RETRY_COOLDOWN_MS;
    return !failure.suspended && !(isSame && isTooSoon);
  }

  add(sessionId: string, attemptedWatermark: number, lastAttemptAt: number): Failure {
    const consecutiveFailures = (this.failures.get(sessionId)?.consecutiveFailures ?? 0) + 1;
    const suspended = consecutiveFailures >= SESSION_SUMMARY_MAX_CONSECUTIVE_FAILURES;
    const failure = { attemptedWatermark, lastAttemptAt, consecutiveFailures, suspended };
    this.failures.set(sessionId, failure);
    return failure;
  }

  forget(sessionId: string): void {
    this.failures.delete(sessionId);
  }
}
