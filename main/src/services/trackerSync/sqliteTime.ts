import { parseTimestamp } from '../../../../shared/utils/timestamps';

/** The form in which SQLite writes the current time. The tracker tables compare times as texts in it. */
export function toSqliteUtc(time: string | Date): string {
  const moment = typeof time === 'string' ? parseTimestamp(time) : time;
  return Number.isNaN(moment.getTime()) ? String(time) : moment.toISOString().slice(0, 19).replace('T', ' ');
}

/** A time that cannot be read stays as it is. */
export function addMinutes(base: string, minutes: number): string {
  const start = parseTimestamp(base).getTime();
  return Number.isNaN(start) ? base : toSqliteUtc(new Date(start + minutes * 60_000));
}
