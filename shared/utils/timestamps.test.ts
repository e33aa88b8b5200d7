import { expect, test } from 'vitest';
import { parseTimestamp } from './timestamps';

test.each([
  ['2026-03-29 02:30:00', '2026-03-29T02:30:00.000Z'],
  ['2026-03-29T02:30:00.5', '2026-03-29T02:30:00.500Z'],
  ['2026-03-29T02:30:00.123Z', '2026-03-29T02:30:00.123Z'],
  ['2026-03-29T02:30:00+02:00', '2026-03-29T00:30:00.000Z'],
])('%s is %s, in whatever zone the user lives', (stored, moment) => {
  const zone = process.env.TZ;
  process.env.TZ = 'America/New_York';
  try {
    expect(parseTimestamp(stored).toISOString()).toBe(moment);
  } finally {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});

test('a text that is no time gives an invalid date', () => {
  expect(parseTimestamp('soon').getTime()).toBeNaN();
});
