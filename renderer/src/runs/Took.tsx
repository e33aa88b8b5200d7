import { useEffect, useState } from 'react';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { duration } from '../components/time';

const LOOK_AGAIN_MS = 5000;

/** How long something took, or has taken so far. Times are as the application stores them. */
export function Took({ from, to }: { from: string; to?: string | null }) {
  const [now, setNow] = useState(Date.now);
  const isOver = Boolean(to);
  useEffect(() => {
    if (isOver) return;
    const timer = setInterval(() => setNow(Date.now()), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isOver]);
  const end = to ? parseTimestamp(to).getTime() : now;
  return duration(Math.max(0, end - parseTimestamp(from).getTime()));
}
