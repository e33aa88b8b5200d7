import { useEffect, useState } from 'react';
import { ago, agoInWords } from '../time';

const LOOK_AGAIN_MS = 20_000;

/** A time that stays true while one looks at it. */
export function Ago({ then, isInSentence }: { then: number; isInSentence?: boolean }) {
  const inWords = isInSentence ? agoInWords : ago;
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, []);
  return <time dateTime={new Date(then).toISOString()}>{inWords(then, Math.max(now, then))}</time>;
}
