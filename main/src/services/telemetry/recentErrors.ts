import type { RecentError } from '../../../../shared/types/bugReport';
import { redactHomePath, redactSecrets } from '../../../../shared/utils/redaction';

const RECENT_ERROR_LIMIT = 20;
const MESSAGE_MAX_CHARS = 500;

const recentErrors: RecentError[] = [];

/** Kept in memory only, for a bug report that its writer sees before it goes. Never throws. */
export function recordLocalError(seam: string, thrown: unknown, at: string): void {
  try {
    const error = asError(thrown);
    recentErrors.push({
      at,
      seam,
      errorClass: error.constructor.name || 'Error',
      // Cut last: half a secret is no longer recognised as one.
      message: redactSecrets(redactHomePath(error.message)).slice(0, MESSAGE_MAX_CHARS),
    });
    if (recentErrors.length > RECENT_ERROR_LIMIT) recentErrors.shift();
  } catch {
    // Whoever reports a failure must not meet another one.
  }
}

/** Oldest first. */
export function getRecentErrors(): RecentError[] {
  return [...recentErrors];
}

export function asError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(String(thrown));
}
