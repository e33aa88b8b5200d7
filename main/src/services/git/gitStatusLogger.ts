import type { LoggerLike } from '../../../../shared/types/seams';

/** Counts the many small steps of the git status manager, so that the log needs few lines about them. */
export class GitStatusLogger {
  private readonly refreshes = { start: 0, cancelled: 0, complete: 0 };
  private failures = 0;

  constructor(private readonly logger: LoggerLike) {}

  logDebounce(sessionId: string, phase: 'start' | 'cancelled' | 'complete'): void {
    this.refreshes[phase] += 1;
    if (phase === 'complete') this.logger.debug(`[GitStatus] Refreshing session ${sessionId}`);
  }

  logPollStart(sessionCount: number): void {
    this.logger.debug(`[GitStatus] Refreshing ${sessionCount} sessions`);
  }

  logPollComplete(successes: number, errors: number): void {
    this.failures += errors;
    this.logger.debug(`[GitStatus] Refreshed ${successes} sessions, ${errors} without an answer`);
  }

  logSummary(): void {
    const { start, cancelled, complete } = this.refreshes;
    this.logger.info(
      `[GitStatus] ${start} refreshes asked for, ${cancelled} put off, ${complete} run, ${this.failures} failures`,
    );
  }
}
