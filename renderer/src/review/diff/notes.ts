/*
 * Changes the notes of a session's review, each time by handing updateReview a new list made from
 * the current one. A note is 'writing' while its field is open, 'draft' once closed and 'sent'
 * after sending. Opening a field settles the others first, which drops empty notes and turns the
 * rest into drafts.
 */
import type { FileLine } from '../text/fileLines';
import { type Note, updateReview } from './reviews';

/** Opens a field below that line. */
export function startNote(sessionId: string, line: FileLine, path: string): void {
  const isOnRemoved = line.kind === 'removed';
  const number = (isOnRemoved ? line.oldNumber : line.newNumber) ?? 0;
  // The line's text is kept along with its number, because placeNotes matches by text and uses the
  // number only to choose the nearest of equal lines.
  const place = { path, isOnRemoved, number, line: line.text };
  const note: Note = { ...place, id: crypto.randomUUID(), text: '', state: 'writing' };
  updateNotes(sessionId, (notes) => [...settle(notes), note]);
}

export const editNote = (sessionId: string, noteId: string): void =>
  updateNotes(sessionId, (notes) =>
    settle(notes).map((note) => (note.id === noteId ? { ...note, state: 'writing' } : note)),
  );

export const writeNote = (sessionId: string, noteId: string, text: string): void =>
  updateNotes(sessionId, (notes) => notes.map((note) => (note.id === noteId ? { ...note, text } : note)));

/** The field closes. What stands in it is kept until it is sent. */
export const finishNote = (sessionId: string): void => updateNotes(sessionId, settle);

/**
 * Matches by id and replaces the state alone, so the note's current text in the review stays.
 */
export const markNotes = (sessionId: string, marked: readonly Note[], state: 'sent' | 'draft'): void =>
  updateNotes(sessionId, (notes) =>
    notes.map((note) => (marked.some(({ id }) => id === note.id) ? { ...note, state } : note)),
  );

/** Answers what brings them back. */
export function throwAwayNotes(sessionId: string, unwanted: readonly Note[]): () => void {
  updateNotes(sessionId, (notes) => notes.filter(({ id }) => !unwanted.some((note) => note.id === id)));
  // They return at the end of the list, not in their old places, and a note that was being written
  // comes back as a draft.
  return () => updateNotes(sessionId, (notes) => [...notes, ...settle(unwanted)]);
}

/** Those that wait, with the one that is being written. */
export const unsentNotes = (notes: readonly Note[]): Note[] =>
  notes.filter(({ state, text }) => state !== 'sent' && text.trim());

function updateNotes(sessionId: string, change: (notes: readonly Note[]) => Note[]): void {
  updateReview(sessionId, (review) => ({ ...review, notes: change(review.notes) }));
}

/** Nobody keeps an empty note. */
const settle = (notes: readonly Note[]): Note[] =>
  notes
    .filter(({ state, text }) => state !== 'writing' || text.trim())
    .map((note) => (note.state === 'writing' ? { ...note, state: 'draft' } : note));
