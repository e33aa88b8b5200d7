/*
 * Reads a list and a text to the end by following next, and checks that the pieces fit the limit
 * and join up to the whole.
 */
import { expect, test } from 'vitest';
import { pageOf, sliceOf } from './answerPages';

test('a long list comes in pages that fit, each item once', () => {
  // Padded to 90 characters, an item takes 93 with its quotes and comma. Of the 1,000 allowed, 500
  // are reserved, so five items fit a page (465) and the list takes ten pages.
  const items = Array.from({ length: 50 }, (_, index) => `item ${index}`.padEnd(90));
  const read: string[] = [];
  for (let from: number | undefined = 0; from !== undefined; ) {
    const { page, next }: { page: string[]; next?: number } = pageOf(items, from, 1_000);
    expect(JSON.stringify({ page, next }).length).toBeLessThanOrEqual(1_000);
    read.push(...page);
    from = next;
  }
  expect(read).toEqual(items);
  expect(pageOf([], 0, 1_000)).toEqual({ page: [] });
  const tooLong = 'a'.repeat(2_000);
  expect(pageOf([tooLong, 'b'], 0, 1_000)).toEqual({ page: [tooLong], next: 1 });
});

test('a long text comes in slices that fit, without a gap or a broken character', () => {
  // Escapes make this text longer in JSON, so the first slice shrinks from 500 units to 364.
  const text = 'say "hi" 😀\n'.repeat(400);
  let read = '';
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const { slice, next }: { slice: string; next?: number } = sliceOf(text, offset, 1_000);
    expect(JSON.stringify({ slice, next }).length).toBeLessThanOrEqual(1_000);
    expect(slice).not.toMatch(/[\uD800-\uDBFF]$/);
    read += slice;
    offset = next;
  }
  expect(read).toBe(text);
});
