/*
 * Turns the time of the last event into a flag by means of one timer, which a new time cancels and
 * starts afresh.
 */
import { useEffect, useState } from 'react';

const QUIET_AFTER_MS = 30_000;

/** True once nothing has happened for 30 seconds. */
export function useHasBeenQuiet(lastEventAt: number | undefined): boolean {
  // Holds the event time whose wait ran out, not a boolean, so a newer event makes the comparison
  // below false in the same render, before any effect has run.
  const [quietSince, setQuietSince] = useState<number>();
  useEffect(() => {
    if (lastEventAt === undefined) return;
    // An event 10 s old leaves 20 s to wait; one 45 s old gives −15 s, which is raised to 0.
    const remainingMs = lastEventAt + QUIET_AFTER_MS - Date.now();
    const timer = setTimeout(() => setQuietSince(lastEventAt), Math.max(0, remainingMs));
    return () => clearTimeout(timer);
  }, [lastEventAt]);
  return lastEventAt !== undefined && quietSince === lastEventAt;
}
