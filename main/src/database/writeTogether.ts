import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';

/**
 * Brings the rows of one moment to the disk at once, and they stand there when this returns. `work` runs in any case: a
 * full or locked database costs rows and warnings, never what else it does. Where it throws, what it has written by
 * then stays.
 */
export function writeTogether(db: DatabaseLike, logger: Pick<LoggerLike, 'warn'>, work: () => void): void {
  let hasBegun = false;
  let failure: { error: unknown } | undefined;
  try {
    db.transaction(() => {
      hasBegun = true;
      try {
        work();
      } catch (error) {
        failure = { error };
      }
    })();
  } catch (error) {
    logger.warn(`[Database] Rows could not be written together: ${errorMessage(error)}`);
    if (!hasBegun) return work();
  }
  if (failure) throw failure.error;
}
