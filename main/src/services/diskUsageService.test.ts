/*
 * Checks how sizes are kept, renewed and forgotten, mostly on a fake disk with a clock that is
 * moved by hand. The fake reads the same sizes object that a test may edit, so a folder can grow
 * between two measurements. The last test runs the real du on a temporary folder.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { eventually, recordingLogger, temporaryFolder } from '../../../test/builders';
import { DiskUsageService, parseDuSkOutput } from './diskUsageService';

/** A disk whose folders have these sizes. Those that are missing cannot be measured. */
function diskWith(sizes: Record<string, number>) {
  const clock = { now: 1_000_000 };
  const logger = recordingLogger();
  let running = 0;
  const runDu = vi.fn(async (path: string) => {
    // An overlap throws here, and measureFresh turns that into null, so it shows up as a missing
    // size in the test's result.
    expect(++running).toBe(1);
    // Gives a second measurement the chance to start while this one runs.
    await new Promise(setImmediate);
    running--;
    if (sizes[path] === undefined) throw new Error('gone');
    return sizes[path];
  });
  const service = new DiskUsageService({
    runDu,
    now: () => clock.now,
    sleep: async () => {},
    failureBackoffMs: 1000,
    logger,
  });
  return { service, runDu, clock, logger, sizes };
}

test('a size is known once it was measured, and stands until somebody asks for a new one', async () => {
  const { service, sizes } = diskWith({ '/a': 5 });
  expect(service.getUsage('/a')).toEqual({ status: 'queued' });
  await eventually(() => service.getUsage('/a').status).toBe('measured');
  sizes['/a'] = 7;
  expect(service.getUsage('/a')).toEqual({ status: 'measured', bytes: 5 });
  service.requestFresh('/a');
  // The new measurement has not ended yet, so the old size still stands.
  expect(service.getUsage('/a')).toEqual({ status: 'measured', bytes: 5 });
  // Queued behind the one requested above, and both read 7.
  expect(await service.measureFresh('/a')).toBe(7);
  expect(service.getUsage('/a')).toEqual({ status: 'measured', bytes: 7 });
});

test('a folder that cannot be measured is left alone for a while', async () => {
  const { service, runDu, clock, logger } = diskWith({});
  const ask = () => {
    service.requestFresh('/gone');
    return service.getUsage('/gone');
  };
  ask();
  await eventually(() => logger.lines).toHaveLength(1);
  expect(ask()).toEqual({ status: 'queued' });
  expect(runDu).toHaveBeenCalledTimes(1);
  // The failure at 1,000,000 set the next attempt to 1,001,000, and reaching that moment is
  // enough.
  clock.now += 1000;
  service.getUsage('/gone');
  await eventually(() => runDu).toHaveBeenCalledTimes(2);
});

test('folders are measured one at a time', async () => {
  const { service } = diskWith({ '/a': 1, '/b': 2 });
  const paths = ['/a', '/gone', '/b'];
  expect(await Promise.all(paths.map((path) => service.measureFresh(path)))).toEqual([1, null, 2]);
});

test('a worktree that comes or goes changes the size of the folders around it', async () => {
  const { service } = diskWith({ '/shop': 9, '/shop/trees/fix': 4, '/shop/trees/fix-2': 3 });
  const paths = ['/shop', '/shop/trees/fix', '/shop/trees/fix-2'];
  for (const path of paths) await service.measureFresh(path);
  // Paths are compared with a slash at the end: "/shop/trees/fix/" starts with "/shop/" but not
  // with "/shop/trees/fix-2/", so the sibling keeps its size.
  service.invalidate('/shop/trees/fix');
  expect(paths.map((path) => service.getUsage(path).status)).toEqual(['queued', 'queued', 'measured']);
});

test('du answers in kilobytes', async () => {
  // 312 times 1024.
  expect(parseDuSkOutput('312\t/some/path\n')).toBe(319_488);
  for (const output of ['', 'du: nope']) expect(() => parseDuSkOutput(output)).toThrow('no size');
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'large'), Buffer.alloc(1 << 20, 1));
  // Without a runDu of its own the service falls back to du.
  const service = new DiskUsageService({ logger: recordingLogger() });
  expect(await service.measureFresh(folder)).toBeGreaterThanOrEqual(1 << 20);
  expect(await service.measureFresh(join(folder, 'gone'))).toBeNull();
});
