import { expect, test } from 'vitest';
import { WorkSlices } from './workSlices';

test('work that takes long lets others in between, and keeps its order', async () => {
  const done: string[] = [];
  const slices = new WorkSlices();
  const busy = (name: string) => () => {
    for (const end = performance.now() + 11; performance.now() < end; );
    done.push(name);
  };
  await new Promise<void>((resolve) => {
    slices.add(busy('first'));
    slices.add(() => {
      slices.add(busy('third'));
      slices.add(resolve);
    });
    slices.add(busy('second'));
    setImmediate(() => done.push('somebody else'));
  });
  expect(done).toEqual(['first', 'somebody else', 'second', 'third']);
});
