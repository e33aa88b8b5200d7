import { expect, test } from 'vitest';
import { inksOf } from './colours';

/** The quoted parts of a text, which the others follow from: what is taken for quoted hides the words in it. */
function quotedIn(text: string, path: string): string[] {
  const inks = inksOf(text, path).padEnd(text.length);
  return [...inks.matchAll(/q+/g)].map(({ index, 0: found }) => text.slice(index, index + found.length));
}

test.each([
  ["<p>Don't</p>; const it = 'x';", ["'x'"]],
  [`text.replace(/['"]/g, 'y')`, [`/['"]/g`, "'y'"]],
  ["const half = all / 2; // it's half", []],
  ["return /it's/.test('a') ? a / b : c / d", ["/it's/", "'a'"]],
  ['`one ${two} three`', ['`one ${two} three`']],
])('%s', (text, quoted) => expect(quotedIn(text, 'page.tsx')).toEqual(quoted));
