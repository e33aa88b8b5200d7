/*
 * Draws a line as runs of equal ink, cut at a fixed length with a count of what is left over.
 * Blank runs stay bare text, the others become elements.
 */
import type { ReactNode } from 'react';
import { classes } from '../../components/classes';
import { withShownDirections } from '../../components/shownDirections';
import type { FileLine } from './fileLines';

/** Nobody reads further, and the browser would take seconds to draw a bundled program. */
export const LONGEST_DRAWN = 5000;

/** A line in its colours. */
export function Inked({ text, inks }: Pick<FileLine, 'text' | 'inks'>): ReactNode {
  const parts: ReactNode[] = [];
  const end = Math.min(text.length, LONGEST_DRAWN);
  for (let start = 0; start < end; ) {
    // The inks may end before the text does; what is missing counts as blank.
    const ink = inks[start] ?? ' ';
    let next = start + 1;
    while (next < end && (inks[next] ?? ' ') === ink) next += 1;
    parts.push(drawn(text.slice(start, next), ink, start));
    start = next;
  }
  if (end < text.length) parts.push(<em key="rest"> … {text.length - end} more characters</em>);
  return parts;
}

function drawn(part: string, ink: string, key: number): ReactNode {
  const text = withShownDirections(part);
  if (ink === ' ') return text;
  // Capitals mark a change: "K" gives a mark of class k, "X" a mark without an ink class.
  const isChanged = ink !== ink.toLowerCase();
  const Tag = isChanged ? 'mark' : 'span';
  return (
    <Tag key={key} className={classes(ink !== 'X' && ink.toLowerCase())}>
      {text}
    </Tag>
  );
}
