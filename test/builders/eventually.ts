import { expect } from 'vitest';

/** Asks again and again until the expectation holds, for as long as a busy machine may need. */
export function eventually<Value>(read: () => Value) {
  return expect.poll(read, { interval: 10, timeout: 30_000 });
}
