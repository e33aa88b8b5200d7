/*
 * Pins down order, leaving and failure in EventRouter with handlers that write to an array, which
 * can be read at once because delivery is synchronous.
 */
import { expect, test } from 'vitest';
import { EventRouter } from './eventRouter';

test('the followers of a run get its events in order, until they leave', () => {
  const router = new EventRouter<number>();
  const seen: string[] = [];
  const leave = router.onRun('one', (event) => seen.push(`a${event}`));
  router.onRun('one', (event) => seen.push(`b${event}`));
  router.onRun('two', (event) => seen.push(`c${event}`));
  router.emitForRun('one', 1);
  leave();
  // A second leave finds nothing to filter out, so the other follower still gets event 2.
  leave();
  router.emitForRun('one', 2);
  router.clearRun('one');
  router.emitForRun('one', 3);
  router.emitForRun('two', 4);
  expect(seen).toEqual(['a1', 'b1', 'b2', 'c4']);
});

test('a follower may leave while an event is being delivered', () => {
  const router = new EventRouter<string>();
  const seen: string[] = [];
  // The handler reads `leave` when the event arrives, by which time the constant has been
  // assigned.
  const leave = router.onRun('run', () => leave());
  router.onRun('run', (event) => seen.push(event));
  router.emitForRun('run', 'first');
  expect(seen).toEqual(['first']);
});

test('the sender learns of a follower that fails', () => {
  const router = new EventRouter<string>();
  router.onRun('run', () => {
    throw new Error('full');
  });
  expect(() => router.emitForRun('run', 'event')).toThrow('full');
});
