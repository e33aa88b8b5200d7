/*
 * Puts a conversation's items and its passing states into one list of keyed rows, and guesses how
 * high a row is before it is drawn. `rowsOf` keeps a fixed order: items, with the mark of an
 * absence among them, then a sign of writing or quiet, then open questions.
 */
import type { Virtualizer } from '@tanstack/react-virtual';
import type { Ask } from '../asks/ask';
import type { ChatItem } from './foldTurn';
import type { Retry } from './retry';
import type { Away } from './useAway';

/** One row of a conversation. */
export type Row = { key: string } & (
  | { kind: 'item'; item: ChatItem }
  | { kind: 'away'; away: Away }
  | { kind: 'writing' }
  | { kind: 'quiet'; since: number; retry: Retry | undefined }
  | { kind: 'ask'; ask: Ask }
);

/** Knows where each row stands. */
export type RowList = Virtualizer<HTMLDivElement, HTMLElement, string>;

interface Conversation {
  items: readonly ChatItem[];
  away: Away | undefined;
  isWriting: boolean;
  /** The agent is at work and has nothing to show for it. */
  isQuiet: boolean;
  retry: Retry | undefined;
  asks: readonly Ask[];
}

export function rowsOf({ items, away, isWriting, isQuiet, retry, asks }: Conversation): Row[] {
  const rows = items.map((item): Row => ({ kind: 'item', key: item.id, item }));
  // The first item that began after the person left; -1 if there is none.
  const firstNew = away ? items.findIndex((item) => startOf(item) > away.since) : -1;
  // At index 0 everything is new and nothing stands above to divide it from, so no mark is set
  // there either.
  if (away && firstNew > 0) rows.splice(firstNew, 0, { kind: 'away', key: 'away', away });
  const last = items.at(-1);
  if (isWriting) rows.push({ kind: 'writing', key: 'writing' });
  else if (isQuiet && last) rows.push({ kind: 'quiet', key: 'quiet', since: startOf(last), retry });
  // Questions come last, so a look at the final row tells whether one is open.
  return [...rows, ...asks.map((ask): Row => ({ kind: 'ask', key: ask.id, ask }))];
}

const startOf = (item: ChatItem): number =>
  item.kind === 'work' ? item.startedAt : item.kind === 'person' ? item.sentAt : item.at;

const LINE_PX = 23;
const CHARACTERS_PER_LINE = 90;

/** A guess until the row was drawn once. */
export function estimatedHeight(row: Row | undefined): number {
  if (row?.kind === 'ask') return 120;
  if (row?.kind !== 'item' || row.item.kind === 'work') return 24;
  // Each line counts as one plus its length in widths of 90, so an empty line still takes room. A
  // single line of 200 characters gives 3.2, cut to 3, and 12 + 3 * 23 = 81 pixels.
  const lines = row.item.text
    .split('\n')
    .reduce((sum, line) => sum + 1 + line.length / CHARACTERS_PER_LINE, 0);
  return 12 + Math.floor(lines) * LINE_PX;
}
