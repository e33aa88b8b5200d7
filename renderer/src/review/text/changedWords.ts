import { markChanged } from './colours';
import type { FileLine } from './fileLines';

/** Passages that were rewritten have no changed words, and comparing them would take long. */
const LONGEST_COMPARISON = 10_000;

/** Marks the changed words where lines were replaced by others that are much the same. */
export function markChangedWords(lines: readonly FileLine[]): void {
  let at = 0;
  while (at < lines.length) {
    const removed = runOf(lines, at, 'removed');
    const added = runOf(lines, at + removed.length, 'added');
    if (removed.length * added.length <= LONGEST_COMPARISON) pairUp(removed, added);
    at += removed.length + added.length || 1;
  }
}

function runOf(lines: readonly FileLine[], start: number, kind: FileLine['kind']): readonly FileLine[] {
  let end = start;
  while (lines[end]?.kind === kind) end += 1;
  return lines.slice(start, end);
}

/** In their order, each removed line with the first added one that resembles it. */
function pairUp(removed: readonly FileLine[], added: readonly FileLine[]): void {
  let next = 0;
  for (const before of removed) {
    for (let at = next; at < added.length; at++) {
      const after = added[at]!;
      const change = changeBetween(before.text, after.text);
      if (!change) continue;
      markChanged(before, change.start, before.text.length - change.endLength);
      markChanged(after, change.start, after.text.length - change.endLength);
      next = at + 1;
      break;
    }
  }
}

interface WordChange {
  /** How much both texts share at the start, and at the end. */
  start: number;
  endLength: number;
}

/** Undefined for texts that have less than half of the shorter one in common. */
export function changeBetween(before: string, after: string): WordChange | undefined {
  const [old, now] = [wordsOf(before), wordsOf(after)];
  const shorter = Math.min(old.length, now.length);
  let first = 0;
  while (first < shorter && old[first] === now[first]) first += 1;
  let last = 0;
  while (last < shorter - first && old.at(-1 - last) === now.at(-1 - last)) last += 1;

  const start = old.slice(0, first).join('');
  const end = old.slice(old.length - last).join('');
  const inked = (text: string) => text.replace(/\s/g, '').length;
  const isAlike = inked(start + end) * 2 > Math.min(inked(before), inked(after));
  return isAlike ? { start: start.length, endLength: end.length } : undefined;
}

const wordsOf = (text: string): string[] => text.match(/\w+|\s+|[^\w\s]/gu) ?? [];
