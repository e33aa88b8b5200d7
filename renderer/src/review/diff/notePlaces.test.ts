import { expect, test } from 'vitest';
import { lineUpText } from '../text/lineUp';
import { notesAsMessage, placeNotes } from './notePlaces';
import type { Note } from './reviews';

const note = (given: Partial<Note>): Note => ({
  id: '1',
  path: 'tea.ts',
  isOnRemoved: false,
  number: 2,
  line: '  brew()',
  text: 'Boil first. ',
  state: 'draft',
  ...given,
});

test('a note follows its line, and is not lost with it', () => {
  const lines = lineUpText('brew()\n// new\n  brew()\n\n  brew()\n', 'tea.ts').passages[0]!.lines;
  const [moved, gone] = [note({}), note({ id: '2', line: 'pour()' })];
  expect(placeNotes([moved, gone], lines)).toEqual({ onLines: new Map([[lines[2], [moved]]]), lost: [gone] });
});

test('all notes are one message that names their lines', () => {
  const onRemoved = note({ isOnRemoved: true, line: 'steep()', text: 'Why not?' });
  expect(notesAsMessage([note({}), onRemoved])).toBe(`Notes on your changes:

tea.ts:2
> brew()
Boil first.

tea.ts, a removed line
> steep()
Why not?`);
});
