import { useEffect, useState } from 'react';

const LOOK_AGAIN_MS = 10_000;

/** The time, in milliseconds since the epoch, for what changes while one looks at it. It can stand still meanwhile. */
export function useNow(isPassing = true): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isPassing) return;
    const timer = setInterval(() => setNow(Date.now()), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isPassing]);
  return now;
}
