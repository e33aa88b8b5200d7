import { parseTimestamp } from '../../../shared/utils/timestamps';

export { parseTimestamp };

/** The form in which code writes times: ISO-8601 in UTC, with milliseconds and "Z". */
export function formatForDatabase(moment = new Date()): string {
  return moment.toISOString();
}

/** The time of day, as the user's locale writes it. */
export function formatForDisplay(timestamp: string | Date): string {
  const moment = typeof timestamp === 'string' ? parseTimestamp(timestamp) : timestamp;
  return moment.toLocaleTimeString();
}
