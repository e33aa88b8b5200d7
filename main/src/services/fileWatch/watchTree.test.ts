/*
 * Lets `TreeWatch` work on a temporary folder with real file events, and collects the reported
 * paths in a set, so repeated events for one file do not matter. The system's `watch` is wrapped,
 * and a switch makes it throw as if no watches were left, which leads to the polling path. Each
 * test waits for events instead of counting them, as their timing belongs to the system.
 */
import type * as fs from 'node:fs';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { eventually, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { TreeWatch } from './watchTree';

/**
 * Vitest moves `vi.mock` above the imports, so its factory can only use a variable that is hoisted
 * as well.
 */
const system = vi.hoisted(() => ({ hasWatches: true }));
vi.mock('node:fs', async (original) => {
  const real = await original<typeof fs>();
  const watch = (...args: Parameters<typeof fs.watch>) => {
    if (!system.hasWatches) throw new Error('ENOSPC: System limit for number of file watchers reached');
    return real.watch(...args);
  };
  return { ...real, watch };
});

afterEach(() => {
  system.hasWatches = true;
});

function watchedFolder(canWatchTrees?: boolean) {
  const folder = temporaryFolder();
  const write = (file: string) => {
    mkdirSync(join(folder, file, '..'), { recursive: true });
    writeFileSync(join(folder, file), String(Math.random()));
  };
  for (const file of ['src/deep/old.txt', 'node_modules/x/index.js', '.git/HEAD']) write(file);
  const seen = new Set<string>();
  const onChange = (path: string) => void seen.add(path);
  const logger = recordingLogger();
  const watch = new TreeWatch(folder, { onChange, logger, canWatchTrees });
  onTestFinished(() => watch.stop());
  /** Writes until the watch has noticed, since a new folder may be written to before anybody watches it. */
  const isNoticed = (file: string) =>
    eventually(() => {
      write(file);
      return seen.has(file);
    }).toBe(true);
  return { folder, write, seen, watch, isNoticed, logger };
}

// The root always has a plain watch. With trees, `src` adds one recursive watch, which makes 2;
// without, `src` and `src/deep` have one each, which makes 3. `node_modules` and `.git` get none.
test.each([
  ['one watch for each tree', true, 2],
  ['one watch for each folder', false, 3],
])('with %s, changes are noticed wherever they happen', async (_, canWatchTrees, size) => {
  const { folder, write, seen, watch, isNoticed } = watchedFolder(canWatchTrees);
  await eventually(() => watch.size).toBe(size);
  await isNoticed('root.txt');
  await isNoticed('src/deep/old.txt');
  await isNoticed('later/new/file.txt');
  // As when somebody switches branches.
  rmSync(join(folder, 'src'), { recursive: true });
  await isNoticed('src/deep/again.txt');

  // Neither write may be reported. The wait for last.txt gives their events time to arrive before
  // the set is searched for them.
  write('node_modules/x/index.js');
  write('.git/HEAD');
  await isNoticed('last.txt');
  expect([...seen].filter((path) => /^(node_modules|\.git)\//.test(path))).toEqual([]);
  watch.stop();
  expect(watch.size).toBe(0);
});

test('a system without watches to give is asked again every few seconds', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  system.hasWatches = false;
  const { seen, watch, logger } = watchedFolder();
  // The root itself cannot be watched, so the folders below are never tried and there is a single
  // warning.
  await eventually(() => logger.lines.length).toBe(1);
  expect(seen.size).toBe(0);
  vi.advanceTimersByTime(5000);
  await eventually(() => [...seen]).toEqual(['']);
  watch.stop();
  expect(vi.getTimerCount()).toBe(0);
});
