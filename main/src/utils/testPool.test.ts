/*
 * Checks the sizing of the test pool and the clean-up after dead runs. The scan, the reaping and
 * the options get made-up process lines and a recorded kill, so those tests neither list nor end
 * real processes. The last test is the opposite: it starts a real root with a real worker, kills
 * the root and waits until the worker's own watchdog thread has ended it.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually, temporaryFolder } from '../../../test/builders';
import { forkPoolOptions, reapOrphans, scanTestProcesses, startOrphanWatchdog } from './testPool';

// Orphans are numbered workers whose parent is process 1. Process 1 itself is skipped even under a
// worker's title, and a listing without a root still counts one run, the one that asks.
test.each([
  [
    'two healthy runs',
    [
      '  501   500 node (vitest)',
      '  502   501 node (vitest 1)',
      '  601     1 node (vitest)',
      ' 602 601 node (vitest 1)',
    ],
    { gates: 2, orphanPids: [] },
  ],
  [
    'one run and what a dead one left',
    ['501 500 node (vitest)', '71 1 node (vitest 1)', '72 1 node (vitest 2)', '1 1 node (vitest 3)'],
    { gates: 1, orphanPids: [71, 72] },
  ],
  [
    'nothing of ours',
    ['', 'PID PPID COMMAND', '1 0 /sbin/init', '80 1 node server.js'],
    { gates: 1, orphanPids: [] },
  ],
])('a scan sees %s', (_, lines, scan) => {
  expect(scanTestProcesses(() => lines)).toEqual(scan);
});

// The count leaves out 72, whose kill throws, yet 73 is still tried.
test('one worker that cannot be killed does not save the others', () => {
  const tried: number[] = [];
  const kill = (pid: number) => {
    tried.push(pid);
    if (pid === 72) throw new Error('no such process');
  };
  expect(reapOrphans([71, 72, 73], kill)).toBe(2);
  expect(tried).toEqual([71, 72, 73]);
});

test("an agent's run reaps orphans and shares the cores, a person's run does neither", () => {
  const title = process.title;
  const shown = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  // forkPoolOptions renames the very process this test runs in, so the title has to be put back.
  onTestFinished(() => {
    process.title = title;
    shown.mockRestore();
  });
  const killed: number[] = [];
  const options = (env: Record<string, string>) =>
    forkPoolOptions(
      env,
      () => ['501 1 node (vitest)', '601 1 node (vitest)', '71 1 node (vitest 1)'],
      (pid) => killed.push(pid),
    );

  expect(options({})).toEqual({});
  expect(killed).toEqual([]);
  // Two roots are listed and the one orphan is killed, so no survivor takes a share: with 8 cores
  // each run gets 4 workers.
  expect(options({ HALVORAN_MANAGED_TEST_CONCURRENCY: '1' })).toEqual({
    pool: 'forks',
    maxWorkers: Math.max(1, Math.floor(availableParallelism() / 2)),
  });
  expect(killed).toEqual([71]);
  expect(shown).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('1 orphaned'));
});

test('where there is no worker to watch, no thread starts', () => {
  const startThread = vi.fn(() => {
    throw new Error('threads are forbidden');
  });
  // A title that is passed in also keeps the watchdog from renaming this process.
  expect(startOrphanWatchdog({ title: 'node (vitest)', isMainThread: true, startThread })).toBeUndefined();
  expect(startThread).not.toHaveBeenCalled();
  // Here the title is a worker's, so the thread is attempted; its error is swallowed and the run
  // goes on unwatched.
  expect(startOrphanWatchdog({ title: 'node (vitest 1)', isMainThread: true, startThread })).toBeUndefined();
  expect(startThread).toHaveBeenCalledOnce();
});

test('a worker that never comes back ends soon after its root was killed', async () => {
  const folder = temporaryFolder();
  // The worker is a bare Node process without vitest's loader, so it needs the module as plain
  // JavaScript in a single file.
  await build({
    entryPoints: [fileURLToPath(new URL('testPool.ts', import.meta.url))],
    outfile: join(folder, 'testPool.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  // The pool id must be set before the watchdog starts, since the title is made from it. The
  // process id is printed after that, so whoever reads it finds the title in place. The endless
  // loop blocks the main thread for good, which leaves the watchdog's thread as the only one that
  // can act.
  const worker = `
    import { startOrphanWatchdog } from ${JSON.stringify(join(folder, 'testPool.mjs'))};
    process.env.VITEST_POOL_ID = '4';
    startOrphanWatchdog({ intervalMs: 20 });
    process.stdout.write(String(process.pid));
    for (;;);`;
  // The root only starts the worker and shares its output with it, so what the worker prints
  // arrives at the root's pipe.
  const root = spawn(process.execPath, [
    '--eval',
    `require('node:child_process').spawn(process.execPath, ['--input-type=module', '--eval', ${JSON.stringify(worker)}],
      { stdio: 'inherit' })`,
  ]);
  const workerPid = Number(await firstOutput(root));
  // If an expectation fails first, the looping worker would otherwise go on using up a core.
  onTestFinished(() => {
    if (isAlive(workerPid)) process.kill(workerPid, 'SIGKILL');
  });

  const { stdout } = spawn('ps', ['-o', 'command=', '-p', String(workerPid)]);
  expect(await firstOutput({ stdout })).toBe('node (vitest 4)\n');
  expect(isAlive(workerPid)).toBe(true);
  // SIGKILL gives the root no chance to take its child along. The worker gets another parent,
  // which the watchdog notices at its next look, 20 ms apart.
  root.kill('SIGKILL');
  await eventually(() => isAlive(workerPid)).toBe(false);
});

/**
 * Resolves with the first chunk only, which is enough for one short line. Without any output it
 * stays pending until the test times out.
 */
function firstOutput({ stdout }: Pick<ChildProcess, 'stdout'>): Promise<string> {
  return new Promise((resolve) => stdout?.once('data', (bytes) => resolve(String(bytes))));
}

/**
 * Signal 0 is not delivered; it only asks whether the process can be signalled, and throws if it
 * is gone.
 */
function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
