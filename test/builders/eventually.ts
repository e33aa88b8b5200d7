import { setTimeout as wait } from 'node:timers/promises';
import { expect } from 'vitest';

const LONGEST_PAUSE_MS = 100;

/**
 * Asks again and again until the expectation holds, for as long as a busy machine may need. The longer that takes, the
 * less often: many questions go through the program and its page, which have other things to do.
 */
export function eventually<Value>(read: () => Value) {
  const began = Date.now();
  const ask = async () => {
    const tenthOfWait = (Date.now() - began) / 10;
    if (tenthOfWait > 10) await wait(Math.min(tenthOfWait, LONGEST_PAUSE_MS));
    return read();
  };
  return expect.poll(ask, { interval: 10, timeout: 30_000 });
}
