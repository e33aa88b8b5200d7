import { TrackerApiError, TrackerAuthError } from './errors';

export type SendVerdict =
  /** Only another key helps, and every other write would fail the same way. */
  { kind: 'pause' } | { kind: 'giveUp' } | { kind: 'retry'; inMinutes: number };

const RETRY_MINUTES = [1, 5, 15, 30];
const LONGEST_RETRY_MINUTES = 60;
/** The tracker has understood the write, and wants it later. */
const LATER = [408, 429];

/** What becomes of a write that the tracker did not take. `attempts` counts this one. */
export function judgeSendFailure(error: unknown, attempts: number): SendVerdict {
  if (error instanceof TrackerAuthError) return { kind: 'pause' };
  const { status, retryAfterMs = 0 } = error instanceof TrackerApiError ? error : { status: null };
  if (status !== null && status >= 400 && status < 500 && !LATER.includes(status)) return { kind: 'giveUp' };
  const planned = RETRY_MINUTES[attempts - 1] ?? LONGEST_RETRY_MINUTES;
  return { kind: 'retry', inMinutes: Math.max(planned, Math.ceil(retryAfterMs / 60_000)) };
}
