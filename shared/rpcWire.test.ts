/*
 * Sends values through rpcTransformer with a real JSON round trip in between, and pins the loss
 * when superjson throws: a Date next to a "constructor" key arrives as its ISO text.
 */
import { expect, test } from 'vitest';
import { rpcTransformer } from './rpcWire';

const acrossTheWire = (value: unknown) =>
  rpcTransformer.deserialize(JSON.parse(JSON.stringify(rpcTransformer.serialize(value))));

test.each([
  ['nothing', undefined],
  ['plain JSON', { list: [1, 'two', null, { three: true }] }],
  ['dates', { createdAt: new Date('2026-01-02T03:04:05Z') }],
  ['what JSON would change', { missing: undefined, nan: Number.NaN, set: new Set([1]), big: 12n }],
  ['an agent that names a field "constructor"', { input: JSON.parse('{"constructor": {"a": 1}}') }],
  ['a half character from a terminal', 'abc\ud83d'],
])('%s arrives unchanged', (_, value) => {
  expect(acrossTheWire(value)).toEqual(value);
});

test('what the notes cannot describe still arrives as JSON', () => {
  const value = { at: new Date(0), input: JSON.parse('{"constructor": {"a": 1}}') };
  expect(acrossTheWire(value)).toEqual({ ...value, at: '1970-01-01T00:00:00.000Z' });
});

// toEqual treats an undefined field and a missing one alike, so the table above cannot show this;
// toHaveProperty can.
test('a field that is present but undefined stays present', () => {
  expect(acrossTheWire({ missing: undefined })).toHaveProperty('missing');
});
