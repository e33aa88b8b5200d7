import { SYNC_LIMITS } from '../../../../shared/types/remoteSyncWire';
import type { DeleteHold } from './store';

export const MASS_DELETE_MIN = 25;
export const MASS_DELETE_FRACTION = 0.1;
export const MASS_DELETE_WINDOW_MS = 3_600_000;

export interface HoldVerdict {
  hold: DeleteHold;
  /** How many of the waiting deletions may be sent now. */
  allowed: number;
  /** Above how many in an hour a person is asked. */
  limit: number;
}

/**
 * Whether deletions made here may reach the other computers, or wait until a person has confirmed them. They are sent
 * all or not at all: a part of a mass deletion would still be one.
 */
export function judgeDeletions(
  known: DeleteHold,
  { pending, synced, now }: { pending: number; synced: number; now: number },
): HoldVerdict {
  const window = known.window.filter((time) => time > now - MASS_DELETE_WINDOW_MS);
  const limit = Math.max(MASS_DELETE_MIN, Math.ceil(synced * MASS_DELETE_FRACTION));
  const isReleased = pending === 0 || known.approveNext || window.length + pending <= limit;
  const hold = {
    window,
    held: isReleased ? 0 : pending,
    approveNext: known.approveNext && pending > 0,
  };
  // The service takes no more in an hour, and refuses a batch with more of them as a whole.
  const quota = Math.max(0, SYNC_LIMITS.maxTombstonesPerDevicePerHour - window.length);
  return { hold, allowed: isReleased ? Math.min(pending, quota) : 0, limit };
}
