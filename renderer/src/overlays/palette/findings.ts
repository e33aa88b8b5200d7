import type { LucideIcon } from 'lucide-react';
import type { Action } from '../../actions/action';
import type { MarkKind } from '../../components/basics/Mark';

/** Something that the palette found, and what choosing it does. */
export interface Finding {
  id: string;
  mark?: MarkKind;
  icon?: LucideIcon;
  title: string;
  about?: string;
  keys?: string;
  open: () => unknown;
}

export interface FindSource {
  heading: string;
  /** Typed first, it searches only here. */
  sign?: '>' | '@' | '#';
  /** Last is below what can be done, for what Enter would take by mistake. */
  stands?: 'first' | 'last';
  /** Called with every change; the signal ends a search that nobody waits for any more. */
  find: (words: string, signal: AbortSignal) => readonly Finding[] | Promise<readonly Finding[]>;
}

const SHOWN_PER_SOURCE = 5;
const SHOWN_ALONE = 40;

/** Which sources to ask, and for what. */
export function askedSources(text: string, sources: readonly FindSource[]) {
  const signed = sources.filter(({ sign }) => sign && text.startsWith(sign));
  const isSigned = signed.length > 0;
  return {
    sources: isSigned ? signed : sources,
    words: (isSigned ? text.slice(1) : text).trim(),
    limit: isSigned ? SHOWN_ALONE : SHOWN_PER_SOURCE,
  };
}

/** Texts that hold all the words, those that begin with the first one leading. */
export function matching<T>(items: readonly T[], words: string, textOf: (item: T) => string): T[] {
  const wanted = words.toLowerCase().split(/\s+/).filter(Boolean);
  const found = items.filter((item) => wanted.every((word) => textOf(item).toLowerCase().includes(word)));
  const leads = (item: T) =>
    textOf(item)
      .toLowerCase()
      .startsWith(wanted[0] ?? '');
  return [...found.filter(leads), ...found.filter((item) => !leads(item))];
}

/** The text in pieces, with those that match the words marked. */
export function highlight(text: string, words: string): { text: string; isMatch: boolean }[] {
  const wanted = words
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
  if (wanted.length === 0) return [{ text, isMatch: false }];
  // Every second piece is one that the group caught.
  return text
    .split(new RegExp(`(${wanted.join('|')})`, 'i'))
    .map((piece, index) => ({ text: piece, isMatch: index % 2 === 1 }))
    .filter((piece) => piece.text !== '');
}

/** Everything that can be done from here, by the same records that buttons and keys use. */
export const actionSource = (actions: readonly Action[], perform: (action: Action) => void): FindSource => ({
  heading: 'Do',
  sign: '>',
  find: (words) =>
    matching(
      actions.filter(({ isOnlyKey }) => !isOnlyKey),
      words,
      ({ label }) => label,
    ).map((action) => ({
      id: action.id,
      icon: action.icon,
      title: action.label,
      about: action.disabledBecause?.(),
      keys: action.keys,
      open: () => perform(action),
    })),
});
