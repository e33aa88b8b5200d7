/*
 * Lets callers compete for names on real timers, with waits of a few milliseconds. Several checks
 * rest on `acquire` taking a free name before it awaits anything, so the order of the calls
 * decides who holds it.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Mutex } from './mutex';

test('one name has one holder at a time, other names go on', async () => {
  const locks = new Mutex();
  const events: string[] = [];
  const work = (name: string) => async () => {
    events.push(`${name} begins`);
    await wait(30);
    events.push(`${name} ends`);
  };
  await Promise.all([
    locks.withLock('panel-1', work('first')),
    locks.withLock('panel-1', work('second'), Number.POSITIVE_INFINITY),
    locks.withLock('panel-2', work('other')),
  ]);
  // "second" looks again every 10 ms and can begin only after "first" has ended, while "other"
  // finds its name free at once.
  expect(events).toEqual([
    'first begins',
    'other begins',
    'first ends',
    'other ends',
    'second begins',
    'second ends',
  ]);
});

test('a failing holder frees the name and passes its error on', async () => {
  const locks = new Mutex();
  const failure = new Error('disk full');
  const failing = locks.withLock('panel', async () => {
    throw failure;
  });
  // No await since the call: the name was taken while `withLock` was being called.
  expect(locks.isLocked('panel')).toBe(true);
  await expect(failing).rejects.toBe(failure);
  expect(locks.isLocked('panel')).toBe(false);
});

test('waiting too long fails the waiter alone', async () => {
  const locks = new Mutex();
  const release = await locks.acquire('worktree');
  // It gives up at its first look after 15 ms, and the holder's release still works.
  await expect(locks.acquire('worktree', 15)).rejects.toThrow(/^Mutex timeout/);
  release();
  await expect(locks.acquire('worktree')).resolves.toBeTypeOf('function');
});

test('releasing twice leaves the next holder its lock', async () => {
  const locks = new Mutex();
  const release = await locks.acquire('branch');
  release();
  await locks.acquire('branch');
  release();
  expect(locks.isLocked('branch')).toBe(true);
});
