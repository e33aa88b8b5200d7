/*
 * Runs `markPassages` on a small hand-made tree and compares the outcome as a short string, in
 * which each marked piece shows up in brackets.
 */
import { expect, test } from 'vitest';
import { markPassages, type TextTree } from './passages';

const text = (value: string): TextTree => ({ type: 'text', value });
const element = (tagName: string, ...children: TextTree[]): TextTree => ({
  type: 'element',
  tagName,
  children,
});

/** With its marks in brackets, and a star where the number stands. */
const inShort = ({ value = '', properties, children = [] }: TextTree): string => {
  const inside = value + children.map(inShort).join('');
  if (!properties?.dataNote) return inside;
  return `[${inside}${(properties.className as string[]).includes('end') ? '*' : ''}]`;
};

// White space is not counted, so “the gate” starts at 2 and 14, and occurrence 1 picks the latter.
// Words that cross elements get a mark in each text node, with the star on the last.
test.each([
  ['words in one piece', 'the gate', 0, 'At [the gate*] and at the gate, run sign now.|\n|Then wait.'],
  ['the second of two places', 'the gate', 1, 'At the gate and at [the gate*], run sign now.|\n|Then wait.'],
  ['words over code', 'run sign now', 0, 'At the gate and at the gate, [run ][sign][ now*].|\n|Then wait.'],
  ['several paragraphs', 'now.\n\nThen', 0, 'At the gate and at the gate, run sign [now.]|\n|[Then*] wait.'],
  ['words that are gone', 'the door', 0, 'At the gate and at the gate, run sign now.|\n|Then wait.'],
])('a note finds %s', (_, quote, occurrence, marked) => {
  const tree = element(
    'div',
    element('p', text('At the gate and at the gate, run '), element('code', text('sign')), text(' now.')),
    text('\n'),
    element('p', text('Then wait.')),
  );
  // The tree is changed in place, which is why it is read again below.
  markPassages([{ noteId: 'note', quote, occurrence }])(tree);
  expect(tree.children?.map(inShort).join('|')).toBe(marked);
});
