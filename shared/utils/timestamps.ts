const WITHOUT_ZONE = /^(\d{4}-\d{2}-\d{2})[ T](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)$/;

/** Reads a stored time. A text that is none gives an invalid date, never an error. */
export function parseTimestamp(timestamp: string): Date {
  // SQLite stores UTC without a zone, and Date would take it for local time.
  const [, day, time] = WITHOUT_ZONE.exec(timestamp.trim()) ?? [];
  return new Date(day ? `${day}T${time}Z` : timestamp);
}
