import { z } from 'zod';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { usePart } from '../../data/store';
import { draftOf } from '../../data/useDraft';
import { attempt } from '../../overlays/toastMessages';

/** The note that the person is writing, if any. `NoteField` has its words, so that a key draws nothing else anew. */
export interface UnfinishedNote<Place> {
  /** Under which it is kept. */
  key: string;
  /** What it is on. */
  place: Place | undefined;
  /** Whoever goes on to the next one is done with the last. */
  begin: (place: Place, words?: string) => void;
  move: (place: Place) => void;
  finish: () => void;
}

const notesSchema = z.array(
  z.object({
    place: z.unknown(),
    words: z.string(),
    /** It differs from what is kept already. */
    isChanged: z.boolean(),
  }),
);
type Notes = z.infer<typeof notesSchema>;

/** The last one is open. Those before it were refused while it was being written. */
const notesIn = (stored: string): Notes => notesSchema.safeParse(parsedJson(stored)).data ?? [];

const updateNotes = (key: string, change: (notes: Notes) => Notes): void =>
  draftOf(key).update((stored) => {
    const notes = change(notesIn(stored));
    return notes.length > 0 ? JSON.stringify(notes) : '';
  });

const changeOpen = (key: string, change: Partial<Notes[number]>): void =>
  updateNotes(key, (notes) =>
    notes.map((note, index) => (index === notes.length - 1 ? { ...note, ...change, isChanged: true } : note)),
  );

/**
 * One note is written at a time. It survives closing the text and the window, until `keep` has taken it: where that
 * is refused, it is open again with its words.
 */
export function useUnfinishedNote<Place>(
  name: string,
  placeSchema: z.ZodType<Place>,
  keep: (place: Place, words: string) => unknown,
): UnfinishedNote<Place> {
  const key = `note:${name}`;
  const storedPlace = usePart(draftOf(key), (stored) => JSON.stringify(notesIn(stored).at(-1)?.place) ?? '');

  const finish = () => {
    const open = notesIn(draftOf(key).get()).at(-1);
    const place = placeSchema.safeParse(open?.place).data;
    if (!open || place === undefined) return;
    updateNotes(key, (notes) => notes.slice(0, -1));
    if (!open.isChanged) return;
    void attempt(async () => {
      try {
        await keep(place, open.words.trim());
      } catch (error) {
        if (open.words.trim()) updateNotes(key, (notes) => [open, ...notes]); // behind the one begun meanwhile
        throw error;
      }
    });
  };
  return {
    key,
    place: placeSchema.safeParse(parsedJson(storedPlace)).data,
    begin: (next, words = '') => {
      finish();
      updateNotes(key, (notes) => [...notes, { place: next, words, isChanged: false }]);
    },
    move: (next) => changeOpen(key, { place: next }),
    finish,
  };
}

export const useNoteWords = (key: string): [words: string, write: (words: string) => void] => [
  usePart(draftOf(key), (stored) => notesIn(stored).at(-1)?.words ?? ''),
  (words) => changeOpen(key, { words }),
];
