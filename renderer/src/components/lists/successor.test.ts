/*
 * Checks which id is current after a list has changed.
 */
import { expect, test } from 'vitest';
import { successor } from './successor';

// In the second case b and c are both gone, so the search from b's old place reaches d.
test.each([
  ['stays, whoever arrives', ['a', 'b'], 'b', ['new', 'a', 'b'], 'b'],
  ['is followed by the next one', ['a', 'b', 'c', 'd'], 'b', ['a', 'd'], 'd'],
  ['is followed by the one before, at the end', ['a', 'b', 'c'], 'c', ['a', 'b'], 'b'],
  ['was never there', [], 'gone', ['a', 'b'], 'a'],
  ['leaves an empty list', ['a'], 'a', [], undefined],
])('whoever is open %s', (_, before, current, now, next) => {
  expect(successor(before, current, now)).toBe(next);
});
