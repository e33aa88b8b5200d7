const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** How long ago, as people say it: "now", "6 min", "2 h", "yesterday", then the date. */
export function ago(then: number, now: number): string {
  const passedMs = now - then;
  if (passedMs < MINUTE_MS) return 'now';
  if (passedMs < HOUR_MS) return `${Math.floor(passedMs / MINUTE_MS)} min`;
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  if (then >= midnight) return `${Math.floor(passedMs / HOUR_MS)} h`;
  // Noon of the day before, since days that change the clocks are not 24 hours long.
  if (then >= new Date(midnight - DAY_MS / 2).setHours(0, 0, 0, 0)) return 'yesterday';
  return shortDate(then);
}

const shortDate = (then: number): string =>
  new Date(then).toLocaleDateString('en-GB', { day: 'numeric', month: 'short' });

/** The same within a sentence: "6 min ago", "yesterday". */
export const agoInWords = (then: number, now: number): string =>
  ago(then, now).replace(/ (?:min|h)$/, '$& ago');

/** How long something took: "22 s", "2 min", "1 h 24 min". */
export function duration(ms: number): string {
  if (ms < MINUTE_MS) return `${Math.max(1, Math.round(ms / 1000))} s`;
  const minutes = Math.round(ms / MINUTE_MS);
  if (minutes < 60) return `${minutes} min`;
  const rest = minutes % 60;
  return rest ? `${Math.floor(minutes / 60)} h ${rest} min` : `${minutes / 60} h`;
}

const HOURS_AND_MINUTES = new Intl.DateTimeFormat('en-GB', { hour: '2-digit', minute: '2-digit' });

/** The time of day, as it stands in a margin. */
export const timeOfDay = (then: number): string => HOURS_AND_MINUTES.format(then);

/** The same for a conversation that goes on for months: "11:06" today, "9 Dec" before. */
export const dayOrTime = (then: number, now = Date.now()): string =>
  then >= new Date(now).setHours(0, 0, 0, 0) ? timeOfDay(then) : shortDate(then);
