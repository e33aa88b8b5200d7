/*
 * Checks that arcsOf skips loopbacks to the same step or to an unknown id, and that a shorter arc
 * lies nearer than a longer one it overlaps.
 */
import { expect, test } from 'vitest';
import { arcsOf } from './arcs';

test('ways back run beside each other only where they would meet', () => {
  const step = (id: string, loopback?: string) => ({ id, loopback });
  const steps = [
    step('spec', 'spec'),
    step('design'),
    step('review', 'spec'),
    step('approve', 'spec'),
    step('epics', 'gone'),
    step('plan', 'epics'),
  ];
  // Sorted by length 1, 2, 3. The arc from 5 to 4 meets neither of the others, so depth 1 occurs
  // twice.
  expect(arcsOf(steps)).toEqual([
    { from: 5, to: 4, depth: 1 },
    { from: 2, to: 0, depth: 1 },
    { from: 3, to: 0, depth: 2 },
  ]);
});
