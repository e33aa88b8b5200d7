/*
 * Feeds a tail letter by letter, then with one chunk longer than its limit.
 */
import { expect, test } from 'vitest';
import { TextTail } from './textTail';

test('of a long text the last characters stay', () => {
  const tail = new TextTail(5);
  // The eleventh letter exceeds twice the limit and cuts the text to "ghijk"; the rest grows it to
  // ten again, uncut.
  for (const letter of 'abcdefghijklmnop') tail.append(letter);
  expect(tail.toString()).toBe('lmnop');
  tail.append('0123456789');
  expect(tail.toString()).toBe('56789');
});
