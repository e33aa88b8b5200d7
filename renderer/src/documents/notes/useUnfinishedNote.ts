import { z } from 'zod';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { draftOf, useDraft } from '../../data/useDraft';
import { attempt } from '../../overlays/toastMessages';

/** The note that the person is writing, and what it is on. */
export interface UnfinishedNote<Place> {
  place: Place;
  words: string;
  /** It differs from what is kept already. */
  isChanged: boolean;
}

/**
 * One note is written at a time. It survives closing the text and the window, until `keep` has taken it: where that
 * is refused, it is open again with its words.
 */
export function useUnfinishedNote<Place>(
  key: string,
  placeSchema: z.ZodType<Place>,
  keep: (place: Place, words: string) => unknown,
) {
  const draftKey = `note:${key}`;
  const [text] = useDraft(draftKey);
  const read = (stored: string): UnfinishedNote<Place>[] =>
    z
      .array(z.object({ place: placeSchema, words: z.string(), isChanged: z.boolean() }))
      .safeParse(parsedJson(stored)).data ?? [];
  const open = read(text).at(-1);

  const update = (change: (notes: UnfinishedNote<Place>[]) => UnfinishedNote<Place>[]) =>
    draftOf(draftKey).update((stored) => {
      const notes = change(read(stored));
      return notes.length > 0 ? JSON.stringify(notes) : '';
    });
  const finish = () => {
    if (!open) return;
    update((notes) => notes.slice(0, -1));
    if (!open.isChanged) return;
    void attempt(async () => {
      try {
        await keep(open.place, open.words.trim());
      } catch (error) {
        if (open.words.trim()) update((notes) => [open, ...notes]); // behind the one begun meanwhile
        throw error;
      }
    });
  };
  return {
    open,
    /** Whoever goes on to the next one is done with the last. */
    begin: (place: Place, words = '') => {
      finish();
      update((notes) => [...notes, { place, words, isChanged: false }]);
    },
    change: (change: Partial<Pick<UnfinishedNote<Place>, 'place' | 'words'>>) =>
      update((notes) =>
        notes.map((note, index) =>
          index === notes.length - 1 ? { ...note, ...change, isChanged: true } : note,
        ),
      ),
    finish,
  };
}
