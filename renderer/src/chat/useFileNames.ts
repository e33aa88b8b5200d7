/*
 * Offers matching files while a name is typed after an "@" and puts the chosen one into the text.
 * `write` looks for a mention that ends at the caret, the mention starts a search, and `takesKey`
 * moves through the results or hands one to `choose`. A true answer from `takesKey` means that the
 * key is used up.
 */
import { useQuery } from '@tanstack/react-query';
import { type KeyboardEvent, type RefObject, useState } from 'react';
import { mainProcess } from '../data/mainProcess';

const SHOWN = 8;

export type FileNamesState = ReturnType<typeof useFileNames>;

interface FileNamesInput {
  /** Whose files are offered. */
  of: { sessionId: string } | { projectId: number | undefined };
  draft: string;
  onWrite: (draft: string) => void;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** Completes the name of a file after an "@", for a field that hands its text to `write` and its keys to `takesKey`. */
export function useFileNames({ of, draft, onWrite, field }: FileNamesInput) {
  const [mention, setMention] = useState<{ start: number; query: string }>();
  const [index, setIndex] = useState(0);
  const write = (text: string) => {
    const caret = field.current?.selectionStart ?? text.length;
    const [whole, query = ''] = /(?:^|\s)@([\w./-]*)$/.exec(text.slice(0, caret)) ?? [];
    setMention(whole === undefined ? undefined : { start: caret - query.length, query });
    setIndex(0);
    onWrite(text);
  };

  const { data } = useQuery({
    queryKey: ['fileNames', of, mention?.query],
    queryFn: () => mainProcess.workspaceFiles.search.query({ ...of, query: mention?.query ?? '' }),
    enabled: mention !== undefined,
    placeholderData: (before) => before,
  });
  // The query keeps its previous answer as a placeholder, so without a mention the list is emptied
  // here.
  const files = mention ? (data?.files ?? []).slice(0, SHOWN) : [];

  const choose = (path: string) => {
    if (!mention) return;
    const end = mention.start + mention.query.length;
    onWrite(`${draft.slice(0, mention.start)}${path} ${draft.slice(end)}`);
    setMention(undefined);
    field.current?.focus();
  };
  const takesKey = (event: KeyboardEvent): boolean => {
    const file = files[index];
    if (!file || event.nativeEvent.isComposing) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Adding the length keeps the remainder from going negative: up from 0 among 8 files gives 7.
    if (step) setIndex((index + step + files.length) % files.length);
    else if (event.key === 'Enter' || event.key === 'Tab') choose(file.path);
    else if (event.key === 'Escape') setMention(undefined);
    else return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };

  return { files, index, choose, takesKey, write };
}
