/**
 * Notes on what no agent revises by itself: critiques, plans, the results of steps. They wait here until the person
 * asks for changes, and go along as words.
 */
import { useMemo } from 'react';
import { z } from 'zod';
import { remembered } from '../../data/remembered';
import { useValue } from '../../data/store';
import type { GateNotes } from '../../inbox/asks/gateAsk';
import type { Passage } from './passages';

const schema = z.object({
  id: z.string(),
  runId: z.string(),
  /** The name of the text. */
  about: z.string(),
  quote: z.string(),
  occurrence: z.number(),
  body: z.string(),
});

export type LooseNote = z.infer<typeof schema>;

const looseNotes = remembered('looseNotes', z.array(schema), []);

export function useLooseNotes(runId: string, about: string): readonly LooseNote[] {
  const all = useValue(looseNotes);
  return useMemo(
    () => all.filter((note) => note.runId === runId && note.about === about),
    [all, runId, about],
  );
}

export const addLooseNote = (note: Omit<LooseNote, 'id'>): void =>
  looseNotes.update((notes) => [...notes, { ...note, id: crypto.randomUUID() }]);

/** Without words, there is no note. */
export const changeLooseNote = (id: string, body: string): void =>
  looseNotes.update((notes) =>
    notes.flatMap((note) => (note.id === id ? (body ? { ...note, body } : []) : note)),
  );

/** By run, what goes along with the wish for changes. */
export function useLooseGateNotes(): (runId: string) => GateNotes['loose'] {
  const all = useValue(looseNotes);
  return useMemo(
    () => (runId: string) => {
      const notes = all.filter((note) => note.runId === runId);
      if (notes.length === 0) return undefined;
      const clear = () => looseNotes.update((others) => others.filter((note) => !notes.includes(note)));
      return { count: notes.length, words: inWords(notes), clear };
    },
    [all],
  );
}

/** As agents read them: which text, which place, what should change. */
export const inWords = (notes: readonly (Pick<LooseNote, 'about' | 'body'> & Passage)[]): string =>
  notes.map(({ about, quote, body }) => `On “${quote}” in “${about}”: ${body}`).join('\n');
