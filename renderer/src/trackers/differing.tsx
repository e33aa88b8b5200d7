/*
 * Cuts two texts around the one stretch in which they differ.
 */
import type { ReactNode } from 'react';
import { changeBetween } from '../review/text/changedWords';

/** Both texts, each with the words marked that the other one lacks. */
export function markDifference(ours: string, theirs: string): readonly [ReactNode, ReactNode] {
  const change = changeBetween(ours, theirs);
  if (!change) return [ours, theirs];
  const marked = (text: string) => {
    // `endLength` is counted from the back, so each text has its own `end`: with start 4 and
    // endLength 3, twelve characters are marked from 4 to 9.
    const end = text.length - change.endLength;
    return (
      <>
        {text.slice(0, change.start)}
        {end > change.start && <mark>{text.slice(change.start, end)}</mark>}
        {text.slice(end)}
      </>
    );
  };
  return [marked(ours), marked(theirs)];
}
