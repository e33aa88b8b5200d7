/*
 * Checks the wording of ages and durations, mostly close to where it changes.
 */
import { expect, test } from 'vitest';
import { ago, duration } from './time';

/**
 * Without an offset the text is read as local time, which is also how ago finds midnight.
 */
const at = (text: string) => new Date(text).getTime();

test.each([
  ['2026-06-14T11:59:30', 'now'],
  ['2026-06-14T11:54:00', '6 min'],
  ['2026-06-14T00:10:00', '11 h'],
  ['2026-06-13T23:50:00', 'yesterday'],
  ['2026-06-13T00:01:00', 'yesterday'],
  ['2026-06-12T23:59:00', '12 Jun'],
])('at noon on 14 June, %s was %s', (then, words) => {
  expect(ago(at(then), at('2026-06-14T12:00:00'))).toBe(words);
});

test('how long something took', () => {
  // 400 ms is raised to 1 s, and 119 s rounds to 2 min.
  expect([400, 22_000, 119_000, 5_040_000, 7_200_000].map(duration)).toEqual([
    '1 s',
    '22 s',
    '2 min',
    '1 h 24 min',
    '2 h',
  ]);
});
