/*
 * Tests the helpers that turn emitter events into async iterables and then throttle or batch them.
 * Several tests feed a source by hand and end it with an abort, which lets `collect` finish. The
 * zero-length pauses matter: consumers advance in microtasks, so a test must give way before it
 * checks, ends or aborts anything.
 */
import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { batchAsyncIterator, eventToAsyncIterable, throttleAsyncIterator } from './streams';

async function collect<Value>(source: AsyncIterable<Value>): Promise<Value[]> {
  const values: Value[] = [];
  for await (const value of source) values.push(value);
  return values;
}

test('a subscriber gets every event from its first pull on, and leaves no listener behind', async () => {
  const emitter = new EventEmitter();
  const abort = new AbortController();
  emitter.emit('changed', 'too early');
  // `collect` runs synchronously up to its first pull, which attaches the listener, so 'one' is
  // caught without a pause.
  const received = collect(eventToAsyncIterable<string>(emitter, 'changed', abort.signal));
  emitter.emit('changed', 'one');
  emitter.emit('changed', 'two');
  await wait(0);
  emitter.emit('changed', 'three');
  // Without this pause 'three' would be lost, because the loop looks at the signal before its
  // queue.
  await wait(0);
  abort.abort();
  expect(await received).toEqual(['one', 'two', 'three']);
  expect(emitter.listenerCount('changed')).toBe(0);

  expect(await collect(eventToAsyncIterable(emitter, 'changed', abort.signal))).toEqual([]);
});

test('each consumer gets all events, and one that stops early removes its own listener only', async () => {
  const emitter = new EventEmitter();
  const events = eventToAsyncIterable<number>(emitter, 'changed', new AbortController().signal);
  const [one, other] = [events[Symbol.asyncIterator](), events[Symbol.asyncIterator]()];
  // Both pulls must come before the emit, since a generator starts to listen only when first
  // pulled.
  const first = [one.next(), other.next()];
  emitter.emit('changed', 1);
  expect(await Promise.all(first)).toMatchObject([{ value: 1 }, { value: 1 }]);
  await one.return();
  expect(emitter.listenerCount('changed')).toBe(1);
  await other.return();
});

/** A source that a test feeds by hand. */
function handFed<Value>() {
  const emitter = new EventEmitter();
  const end = new AbortController();
  return {
    source: eventToAsyncIterable<Value>(emitter, 'value', end.signal),
    push: (value: Value) => emitter.emit('value', value),
    end: () => end.abort(),
  };
}

test('throttling passes the latest value after one interval, and needs no timer while it is quiet', async () => {
  vi.useFakeTimers();
  const { source, push, end } = handFed<number>();
  const received: number[] = [];
  const done = (async () => {
    for await (const value of throttleAsyncIterator(source, 50)) received.push(value);
  })();
  await vi.advanceTimersByTimeAsync(0);
  expect(vi.getTimerCount()).toBe(0);

  // At 50 Hz the interval is 1000 / 50 = 20 ms. The value 1 starts the timer and 2 replaces it
  // without a restart, so nothing is out at 19 ms and only 2 at 20 ms.
  push(1);
  push(2);
  await vi.advanceTimersByTimeAsync(19);
  expect(received).toEqual([]);
  vi.setSystemTime(Date.now() + 3_600_000); // a clock that jumps releases nothing
  await vi.advanceTimersByTimeAsync(1);
  expect(received).toEqual([2]);
  expect(vi.getTimerCount()).toBe(0);

  push(3);
  await vi.advanceTimersByTimeAsync(0);
  // Ends the source while 3 is held; a held value still waits out its interval and is passed on
  // before the stream ends.
  end();
  await vi.advanceTimersByTimeAsync(20);
  await done;
  expect(received).toEqual([2, 3]);
  expect(vi.getTimerCount()).toBe(0);
});

test('batching loses nothing', async () => {
  const { source, push, end } = handFed<number>();
  const batches = collect(batchAsyncIterator(source, 5));
  push(1);
  push(2);
  await wait(20);
  push(3);
  // Lets the batch take 3 before the end, as an aborted source drops what is still queued.
  await wait(0);
  end();
  expect(await batches).toEqual([[1, 2], [3]]);
});

test('a throttled stream ends at once when aborted, though its source never answers', async () => {
  const abort = new AbortController();
  // This promise never settles, so the test would hang if the stream waited for its source to
  // close.
  const cancel = vi.fn(() => new Promise<never>(() => {}));
  const silent = {
    [Symbol.asyncIterator]: () => ({ next: () => new Promise<never>(() => {}), return: cancel }),
  };
  const received = collect(throttleAsyncIterator(silent, 60, abort.signal));
  await wait(0);
  abort.abort();
  expect(await received).toEqual([]);
  expect(cancel).toHaveBeenCalledOnce();
});

test('a source that fails fails the throttled stream', async () => {
  async function* failing() {
    yield 1;
    throw new Error('the file is gone');
  }
  // At 1000 Hz the value 1 is held for 1 ms; the error is thrown only after it has been passed on.
  await expect(collect(throttleAsyncIterator(failing(), 1000))).rejects.toThrow('the file is gone');
});
