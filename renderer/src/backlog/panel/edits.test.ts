/*
 * Checks the pure functions that track unsaved text: what is sent, what clashes with a change by
 * somebody else, and what is left after saving. Each test starts from the same stored item and
 * builds its edits with `withEdit`.
 */
import { expect, test } from 'vitest';
import { clashes, type Edits, keepMine, patchOf, takeTheirs, withEdit, withoutSaved } from './edits';

const item = { title: 'Tea', summary: null, body: 'Green' };

test('only what the person changed is saved, and a text put back is no change', () => {
  const edits = withEdit(withEdit({}, item, 'title', 'Teas'), item, 'summary', 'New');
  expect(patchOf(edits)).toEqual({ title: 'Teas', summary: 'New' });
  // Typing the original title again removes that edit altogether.
  expect(withEdit(edits, item, 'title', 'Tea')).toEqual({ summary: { from: '', to: 'New' } });
});

test('a text that somebody else changed meanwhile waits for a choice, and nothing else does', () => {
  const edits: Edits = withEdit(withEdit({}, item, 'title', 'Teas'), item, 'body', 'Black');
  // Only the title clashes: "Coffee" is neither the "Tea" it began from nor the "Teas" that was
  // typed. The body already equals the person's text, and the summary was never edited.
  const meanwhile = { title: 'Coffee', summary: 'By an agent', body: 'Black' };
  expect(clashes(edits, meanwhile)).toEqual(['title']);
  const kept = keepMine(edits, meanwhile, 'title');
  expect(clashes(kept, meanwhile)).toEqual([]);
  expect(patchOf(kept)).toEqual({ title: 'Teas', body: 'Black' });
  expect(patchOf(takeTheirs(edits, 'title'))).toEqual({ body: 'Black' });
});

test('what was typed while the text before it was saved stays, and is no change by somebody else', () => {
  const saved = withEdit(withEdit({}, item, 'title', 'Teas'), item, 'body', 'Black');
  // "Teas" was sent while "Teas and" was typed, so the title remains with "Teas" as its new
  // beginning. The body equals what was sent and drops out.
  const left = withoutSaved(withEdit(saved, item, 'title', 'Teas and'), saved);
  expect(patchOf(left)).toEqual({ title: 'Teas and' });
  expect(clashes(left, { ...item, title: 'Teas', body: 'Black' })).toEqual([]);
});
