/*
 * Runs real shell commands through a `ToolRunner` that forks the built runner script, and checks
 * first how different ends are reported. Then one run is aborted and another loses its runner; in
 * both cases the promise has to settle and the tool's own process has to disappear.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { builtProgram } from '../../../test/build';
import { eventually, temporaryFolder } from '../../../test/builders';
import type { ToolRun } from './captureRun';
import { ToolRunner } from './runElsewhere';

/**
 * `limits` is spread last, so a test can replace any field, even the executable. The `maxBuffer`
 * of 1000 is what the endless output of `yes` runs into.
 */
const shell = (line: string, limits: Partial<ToolRun> = {}): ToolRun => ({
  executable: '/bin/sh',
  args: ['-c', line],
  directory: temporaryFolder(),
  env: { GREETING: 'hellö' },
  maxBuffer: 1000,
  ...limits,
});

test('a tool that another process runs ends as it would here', async () => {
  const runner = new ToolRunner(join(await builtProgram(), 'main/toolRunner.js'));
  // All six share one runner at once, so answers must find their run by id. `cat` ends only when
  // its input does, and 200,000 characters are more than Linux takes as one argument.
  const ends = await Promise.all([
    runner.run(shell('echo $GREETING; echo no >&2; cat')),
    runner.run(shell('echo half; exit 3')),
    runner.run(shell('exec sleep 60', { timeout: 100 })),
    runner.run(shell('exec yes')),
    runner.run(shell('', { executable: 'no-such-program' })),
    runner.run(shell('x'.repeat(200_000))),
  ]);
  expect(ends).toMatchObject([
    { isDone: true, killed: false, stdout: 'hellö\n', stderr: 'no\n' },
    { isDone: false, killed: false, code: 3, stdout: 'half\n' },
    { isDone: false, killed: true, signal: 'SIGTERM' },
    { isDone: false, killed: false, code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' },
    { isDone: false, killed: false, code: 'ENOENT' },
    { isDone: false, killed: false, code: 'E2BIG' },
  ]);

  const folder = temporaryFolder();
  const ending = new AbortController();
  // `exec` lets `sleep` keep the shell's pid, so `pid` names the tool itself, while `$PPID` is the
  // runner.
  const running = runner.run(
    shell('echo $$ > pid; echo $PPID > runner; exec sleep 60', { directory: folder }),
    ending.signal,
  );
  const read = (name: string) => Number(readFileSync(join(folder, name), 'utf8'));
  // `runner` is written after `pid`, so once it holds a number both can be read. A file that is
  // still empty counts as 0.
  await eventually(() => read('runner')).toBeGreaterThan(0);
  ending.abort();
  await expect(running).rejects.toMatchObject({ name: 'AbortError' });
  await eventually(() => isAlive(read('pid'))).toBe(false);

  // The trailing `:` keeps the shell alive as the parent of `sleep`, so a whole tree has to be
  // ended.
  const lost = runner.run(shell('echo $$ > lost; sleep 60; :', { directory: folder }));
  await eventually(() => existsSync(join(folder, 'lost')) && read('lost')).toBeGreaterThan(0);
  // SIGKILL leaves the runner no chance to tidy up: this process must notice the disconnect and
  // kill what ran there.
  process.kill(read('runner'), 'SIGKILL');
  expect(await lost).toMatchObject({ isDone: false, killed: true });
  await eventually(() => isAlive(read('lost'))).toBe(false);
  expect(runner.isAlive).toBe(false);
});

/**
 * Signal 0 delivers nothing; it only asks whether the pid exists, and throws when it does not.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
