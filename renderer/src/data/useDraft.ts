import { useMemo } from 'react';
import { useValue, Value } from './store';

const drafts = new Map<string, Value<string>>();

/** Text that the person has begun. It survives closing the screen and the window, until it is emptied. */
export function draftOf(key: string): Value<string> {
  const known = drafts.get(key);
  if (known) return known;
  const storageKey = `draft:${key}`;
  const draft = new Value(localStorage.getItem(storageKey) ?? '');
  draft.subscribe(() => {
    if (draft.get()) localStorage.setItem(storageKey, draft.get());
    else localStorage.removeItem(storageKey);
  });
  drafts.set(key, draft);
  return draft;
}

/** After `text` was sent or saved. What the person has typed meanwhile stays. */
export const settleDraft = (key: string, text: string): void =>
  draftOf(key).update((draft) => (draft === text ? '' : draft));

/** For what could not be sent. It stands before what was typed meanwhile. */
export const putBack = (key: string, text: string): void =>
  draftOf(key).update((begun) => [text, begun].filter(Boolean).join('\n\n'));

/** The same, wherever it is shown. */
export function useDraft(key: string): [text: string, write: (text: string) => void] {
  const draft = useMemo(() => draftOf(key), [key]);
  return [useValue(draft), draft.set];
}
