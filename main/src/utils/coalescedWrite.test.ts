/*
 * Counts the writes behind bursts of changes by recording the state that each write sees; the
 * second write fails on purpose.
 */
import { expect, test } from 'vitest';
import { CoalescedWrite } from './coalescedWrite';

test('many changes make few writes, and each change is written before its promise ends', async () => {
  let state = 0;
  const written: number[] = [];
  const write = new CoalescedWrite(async () => {
    written.push(state);
    if (written.length === 2) throw new Error('disk full');
  }, 5);

  const change = () => {
    state += 1;
    return write.request();
  };
  await Promise.all([change(), change(), change()]);
  expect(written).toEqual([3]);
  const failing = [change(), change()];
  await expect(Promise.all(failing)).rejects.toThrow('disk full');
  await change();
  // Changes 4 and 5 shared the failed write, and its rejection did not keep change 6 from being
  // written.
  expect(written).toEqual([3, 5, 6]);
});
