/*
 * Checks that long work on the main thread leaves room for other callbacks. Busy loops hold the
 * thread for real time, and a setImmediate callback stands for everybody else who waits for a
 * turn.
 */
import { expect, test } from 'vitest';
import { Breaths, WorkSlices } from './workSlices';

test('work that takes long lets others in between, and keeps its order', async () => {
  const done: string[] = [];
  const slices = new WorkSlices();
  const busy = (name: string) => () => {
    for (const end = performance.now() + 11; performance.now() < end; );
    done.push(name);
  };
  await new Promise<void>((resolve) => {
    slices.add(busy('first'));
    // Work added by a running job queues behind what already waits, so "third" comes after
    // "second". Resolving goes last and ends the wait.
    slices.add(() => {
      slices.add(busy('third'));
      slices.add(resolve);
    });
    slices.add(busy('second'));
    setImmediate(() => done.push('somebody else'));
  });
  expect(done).toEqual(['first', 'somebody else', 'second', 'third']);
});

test('a loop over messages that are there already lets others have their turn', async () => {
  const breaths = new Breaths();
  let read = 0;
  let readBefore = 0;
  setImmediate(() => {
    readBefore = read;
  });
  // Awaiting values that are already there only runs microtasks, which never let setImmediate have
  // its turn; the breaths must do that.
  for await (const lengthMs of Array<number>(50).fill(1)) {
    for (const end = performance.now() + lengthMs; performance.now() < end; );
    read += 1;
    await breaths.take();
  }
  expect(readBefore).toBeLessThan(read);
  // Zero would mean that the callback ran before the first message or not until the loop was over.
  expect(readBefore).toBeGreaterThan(0);
});
