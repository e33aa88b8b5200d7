import { expect, test } from 'vitest';
import { primaryModelContextWindow, primaryModelUsageEntry } from './primaryModelUsage';

const opus = { inputTokens: 1, contextWindow: 1_000_000 };
const haiku = { inputTokens: 9, contextWindow: 200_000 };

test.each([
  ['the largest window', { haiku, opus }, opus],
  ['the earlier of two equal ones', { opus, twin: { ...opus } }, opus],
  ['the only whole entry', { a: null, b: { contextWindow: '1' }, c: { contextWindow: 0 }, haiku }, haiku],
  ['nothing without a window', { a: { inputTokens: 3 } }, null],
  ['nothing in no map', undefined, null],
])('the main model is %s', (_, modelUsage, entry) => {
  expect(primaryModelUsageEntry(modelUsage)).toBe(entry);
  expect(primaryModelContextWindow(modelUsage)).toBe(entry?.contextWindow ?? null);
});
