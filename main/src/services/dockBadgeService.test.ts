/*
 * Passes a negative, a zero and a positive count to the service on three platforms and compares
 * every text that reaches the dock.
 */
import { expect, test } from 'vitest';
import { DockBadgeService } from './dockBadgeService';

test.each([
  ['darwin', ['', '', '4']],
  ['win32', []],
  ['linux', []],
] as const)('the badge on %s', (platform, expected) => {
  const shown: string[] = [];
  const badge = new DockBadgeService({ setDockBadge: (text) => shown.push(text), platform });
  for (const count of [-3, 0, 4]) badge.setBadgeCount(count);
  expect(shown).toEqual(expected);
});
