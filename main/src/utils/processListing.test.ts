/*
 * Checks the listings and the walks against real processes, and the walk's rules against an
 * invented tree. The waiting and the blocking variants get the same questions, since they must
 * give the same answers. Real processes run detached, so each leads a group of its own that one
 * signal to the negative pid ends when the test is over.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import {
  collectDescendantPids,
  collectDescendantPidsAsync,
  firstCommandToken,
  listPidPpidTable,
  listPidPpidTableSync,
  listProcessTable,
} from './processListing';

/** A shell with two children, one of which has a child of its own. */
async function familyTree(): Promise<number> {
  const shell = spawn('sh', ['-c', 'sleep 60 & sh -c "sleep 60 & echo ready; wait" & wait'], {
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => void process.kill(-shell.pid!, 'SIGKILL'));
  // "ready" is printed after both sleeps were started, so the whole tree stands once it arrives.
  await once(shell.stdout, 'data');
  return shell.pid!;
}

test('everything that a process started is found, by waiting or by blocking', async () => {
  const root = await familyTree();
  const descendants = await collectDescendantPidsAsync(root);
  expect(descendants).toHaveLength(3);
  expect(collectDescendantPids(root)).toEqual(descendants);
});

test('each listing shows this process under its parent, with its whole command line', async () => {
  process.env.COLUMNS = '20';
  onTestFinished(() => void delete process.env.COLUMNS);
  const long = 'x'.repeat(300);
  // `:` does nothing with its arguments, so the long text shows only in the command line. As a
  // command still follows `sleep`, the shell stays and keeps that line.
  const child = spawn('sh', ['-c', `sleep 60; : ${long}`], { detached: true, stdio: 'ignore' });
  onTestFinished(() => void process.kill(-child.pid!, 'SIGKILL'));
  const row = { pid: child.pid, ppid: process.pid };
  const command = expect.stringContaining(long);
  expect(await listProcessTable()).toContainEqual({ ...row, command });
  expect(await listPidPpidTable()).toContainEqual(row);
  expect(listPidPpidTableSync()).toContainEqual(row);
});

test('a walk ends on a loop, goes on after an error and never leaves the tree', async () => {
  const children: Record<number, number[]> = { 10: [11, 1, 0, 12], 11: [10, 13], 13: [11] };
  const posixChildPids = (pid: number) => {
    if (!children[pid]) throw new Error(`no list for ${pid}`);
    return children[pid];
  };
  const errors: unknown[] = [];
  const options = { posixChildPids, onWalkError: (error: unknown) => void errors.push(error) };
  // From 10 to 11, whose child 10 is known, then 13, whose child 11 is known too. Back at 10, 1
  // and 0 are skipped, and 12 is kept although its own list fails.
  expect(await collectDescendantPidsAsync(10, options)).toEqual([11, 13, 12]);
  expect(collectDescendantPids(10, options)).toEqual([11, 13, 12]);
  // One for 12 in each of the two walks.
  expect(errors).toHaveLength(2);
  for (const root of [0, -5, 1.5]) {
    expect(await collectDescendantPidsAsync(root)).toEqual([]);
    expect(collectDescendantPids(root)).toEqual([]);
  }
});

test.each([
  ['"C:\\Program Files\\Agent\\agent.exe" serve', 'C:\\Program Files\\Agent\\agent.exe'],
  ['C:\\tools\\agent.exe serve', 'C:\\tools\\agent.exe'],
  ['"C:\\Program Files', '"C:\\Program'],
  ['   ', ''],
])('the program of %s is %s', (line, program) => {
  // A quote that is never closed does not count as one, so that line is cut at its first blank.
  expect(firstCommandToken(line)).toBe(program);
});
