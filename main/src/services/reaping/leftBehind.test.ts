/*
 * Checks three watchers of leftover processes against made-up process lists, so nothing real is
 * listed or ended. Where processes would be ended, killPid merely records the number, and the
 * tripwire gets a clock that the test moves by hand. The expected numbers show which rows were
 * picked.
 */
import { expect, test, vi } from 'vitest';
import { recordingLogger } from '../../../../test/builders';
import { MCP_ORPHAN_GRACE_MS, McpOrphanTripwire } from './mcpOrphanTripwire';
import { PrototypeServerReaper } from './prototypeServerReaper';
import { TestWorkerOrphanReaper } from './testWorkerOrphanReaper';

const server = (pid: number, folder: string) => ({
  pid,
  command: `python3 -m http.server 90${pid} -d ${folder}`,
});

// A trailing slash makes no difference, while a blank or missing folder must match nothing: an
// empty prefix would leave "/prototype" as the needle, which servers 1 and 2 both contain.
test.each([
  ['/runs/a/', [1]],
  ['/runs/a', [1]],
  ['  ', []],
  [undefined, []],
])('the run in "%s" takes its prototype servers along', async (folder, pids) => {
  const killPid = vi.fn();
  const reaper = new PrototypeServerReaper({
    killPid,
    listProcesses: async () => [
      server(1, '/runs/a/prototype'),
      server(2, '/runs/b/prototype'),
      server(3, '/runs/a/report'),
      { pid: 4, command: 'vim /runs/a/prototype/index.html' },
    ],
  });
  await reaper.reapForRun(folder);
  expect(killPid.mock.calls.flat()).toEqual(pids);
  // The first kill throws as if process 1 had just gone; the sweep must still go on to process 2.
  killPid.mockReset().mockImplementationOnce(() => {
    throw new Error('No such process');
  });
  await reaper.sweepOrphans('/runs');
  expect(killPid.mock.calls.flat()).toEqual([1, 2]);
});

test('workers of dead test runs end with what they started, every other test goes on', async () => {
  const ended: number[] = [];
  const reaper = new TestWorkerOrphanReaper({
    logger: recordingLogger(),
    killPid: (pid) => ended.push(pid),
    // 20 also has parent 1, yet it is the run itself and not a numbered worker, so 20 and its
    // worker 21 stay.
    listProcesses: async () => [
      { pid: 10, ppid: 1, command: ' node (vitest 2) ' },
      { pid: 11, ppid: 10, command: 'git status' },
      { pid: 20, ppid: 1, command: 'node (vitest)' },
      { pid: 21, ppid: 20, command: 'node (vitest 1)' },
      { pid: 30, ppid: 1, command: 'node server.js' },
    ],
  });
  await reaper.sweep();
  expect(ended).toEqual([10, 11]);
});

test('a tool server counts as left behind once the same one was seen for a while', async () => {
  let now = 1_000_000_000;
  const processes = [
    { pid: 1, ppid: 1, etimeSeconds: 600, command: 'node /app/toolServer.cjs' },
    { pid: 2, ppid: 1, etimeSeconds: 600, command: 'node /app/toolServer.cjs' },
    { pid: 3, ppid: 4242, etimeSeconds: 600, command: 'node /app/toolServer.cjs' },
    { pid: 4, ppid: 1, etimeSeconds: 600, command: 'node' },
  ];
  const tripwire = new McpOrphanTripwire({
    logger: recordingLogger(),
    resolveScriptPath: () => '/app/toolServer.cjs',
    listProcesses: async () => processes,
    now: () => now,
  });
  const later = () => {
    now += MCP_ORPHAN_GRACE_MS;
    for (const one of processes) one.etimeSeconds += MCP_ORPHAN_GRACE_MS / 1000;
  };
  expect(await tripwire.scan()).toBe(0);
  later();
  // Its start moves by 710 seconds, far beyond the tolerance of 5, so its wait begins anew: 1
  // counts now, 2 one grace period later.
  processes[1]!.etimeSeconds = 10; // another process under the old number
  expect(await tripwire.scan()).toBe(1);
  later();
  expect(await tripwire.scan()).toBe(2);
});
