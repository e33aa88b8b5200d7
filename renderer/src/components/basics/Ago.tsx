import { ago, agoInWords } from '../time';
import { useNow } from '../useNow';

/** A time that stays true while one looks at it. */
export function Ago({ then, isInSentence }: { then: number; isInSentence?: boolean }) {
  const inWords = isInSentence ? agoInWords : ago;
  const now = useNow();
  return <time dateTime={new Date(then).toISOString()}>{inWords(then, Math.max(now, then))}</time>;
}
