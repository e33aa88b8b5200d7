/*
 * Follows journeys through the functions of place.ts, each of which returns a new journey that
 * feeds the next call.
 */
import { expect, test } from 'vitest';
import { type Journey, leaveItem, returnTo, toggleView, walkBack, walkTo } from './place';

const session = { view: 'session', item: 'a', tab: 'chat' };
const diff = { ...session, tab: 'diff' };

test('a view opened by its key gives way again to where one was, tab included', () => {
  let journey: Journey = { current: session, before: [] };
  // Both places are the screen `session:a`, so this adds no step; the backlog then pushes the diff
  // tab, not the chat.
  journey = walkTo(journey, diff);
  journey = toggleView(journey, 'backlog');
  expect(journey.current).toEqual({ view: 'backlog' });
  journey = toggleView(journey, 'backlog');
  expect(journey).toEqual({ current: diff, before: [] });
  // With no steps left, walking back stays where one is.
  expect(walkBack(journey).current).toEqual(diff);
});

test('a session is found again as it was left, and opened anew from within', () => {
  const other = { view: 'session', item: 'b' };
  const journey = returnTo(walkTo({ current: diff, before: [] }, other), { view: 'session', item: 'a' });
  expect(journey.current).toEqual(diff);
  // Whoever is there already gets the place as asked for, here without a tab.
  expect(returnTo(journey, { view: 'session', item: 'a' }).current?.tab).toBeUndefined();
});

test('a session that goes is never led back to', () => {
  const other = { view: 'session', item: 'b' };
  const journey = leaveItem({ current: session, before: [session, other] }, 'a');
  expect(journey).toEqual({ current: other, before: [] });
  expect(leaveItem(journey, 'b').current).toBeUndefined();
  // The step to `b` remains in `before`, but as it does not fit, no place is current.
  expect(leaveItem({ current: session, before: [other] }, 'a', () => false).current).toBeUndefined();
});
