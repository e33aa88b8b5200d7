import { useCallback, useState } from 'react';

/** Text that the person has begun. It survives closing the screen and the window, until it is cleared. */
export function useDraft(key: string): [text: string, write: (text: string) => void] {
  const storageKey = `draft:${key}`;
  const [draft, setDraft] = useState({ storageKey, text: readDraft(storageKey) });
  // The same field may come to show another item.
  const text = draft.storageKey === storageKey ? draft.text : readDraft(storageKey);

  const write = useCallback(
    (next: string) => {
      setDraft({ storageKey, text: next });
      if (next) localStorage.setItem(storageKey, next);
      else localStorage.removeItem(storageKey);
    },
    [storageKey],
  );
  return [text, write];
}

const readDraft = (storageKey: string) => localStorage.getItem(storageKey) ?? '';
