/*
 * Drives `followLive` by hand, without a real main process. The `list` helper keeps the handlers
 * and the open readings, so each test decides in which order starts, events and answers come, and
 * then compares everything that was shown.
 */
import { expect, test } from 'vitest';
import { followLive, type LiveHandlers } from './liveFeed';

/** A list in the main process, whose answers come only when the test says so. */
function list(apply?: (items: string[], item: string) => string[]) {
  const shown: string[][] = [];
  const readings: ((items: string[]) => void)[] = [];
  let news: LiveHandlers<string> | undefined;
  const stop = followLive<string[], string>({
    subscribe: (handlers) => {
      news = handlers;
      return () => {};
    },
    // Keeps `resolve` instead of calling it, so a reading stays open until `answer` takes it from
    // the front.
    read: () => new Promise((resolve) => readings.push(resolve)),
    apply,
    show: (items) => shown.push(items),
  });
  const answer = async (items: string[]) => {
    readings.shift()?.(items);
    await Promise.resolve();
    // A full turn of the event loop lets `readAgain` show the answer and, if it was outdated,
    // begin the next reading.
    await new Promise(setImmediate);
  };
  // `followLive` subscribes before it returns, so `news` is set here; the type checker cannot see
  // an assignment made inside a callback.
  return { shown, readings, stop, answer, news: news as unknown as LiveHandlers<string> };
}

/**
 * Gives back the same array for a known item, as `apply` has to.
 */
const add = (items: string[], item: string) => (items.includes(item) ? items : [...items, item]);

test('what happens while the list is read is in it, and nothing twice', async () => {
  const { shown, readings, answer, news } = list(add);
  expect(readings).toHaveLength(0); // not before the subscription stands
  news.onStarted();
  news.onEvent('b');
  news.onEvent('c');
  // 'b' and 'c' came early. Put into ['a', 'b'], 'b' changes nothing and 'c' is added, so one
  // picture of three items is shown.
  await answer(['a', 'b']);
  news.onEvent('d');
  expect(shown).toEqual([
    ['a', 'b', 'c'],
    ['a', 'b', 'c', 'd'],
  ]);
});

test('after a gap the list is read again, with the old one on the screen meanwhile', async () => {
  const { shown, answer, news } = list(add);
  news.onStarted();
  await answer(['a']);
  news.onStarted();
  expect(shown).toEqual([['a']]);
  await answer(['a', 'missed']);
  expect(shown.at(-1)).toEqual(['a', 'missed']);
});

test('events that only say "changed" read again, once for all that come meanwhile', async () => {
  const { shown, readings, answer, news, stop } = list();
  news.onStarted();
  news.onEvent('changed');
  news.onEvent('changed');
  expect(readings).toHaveLength(1);
  await answer(['old']);
  // The answered reading has left the queue. The one counted here is the repeat, a single one for
  // both events.
  expect(readings).toHaveLength(1);
  stop();
  // This answer comes after `stop`, so it must not be shown.
  await answer(['new']);
  expect(shown).toEqual([['old']]);
});
