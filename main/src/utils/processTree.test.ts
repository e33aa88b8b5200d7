/*
 * Checks the ending of process trees in two ways: against real shells that ignore SIGTERM, and
 * against a recorder that stands in for the operating system. The real trees come from
 * `stubbornTree`, which also cleans up after a failed test. `climb` injects signal sender,
 * liveness probe and command runner into `killTree` and returns what was sent, in order, so a test
 * can pin the exact sequence of steps. The remaining tests pass stubs straight to `signalTree` and
 * `killTree`, so no signal leaves them.
 */
import { type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { eventually, isRunning } from '../../../test/builders';
import { collectDescendantPidsAsync, runShellLine } from './processListing';
import { type KillTreeOptions, killTree, killTreeImmediate, signalTree } from './processTree';

/** A shell whose children ignore polite signals; one of them has left the shell's group. */
async function stubbornTree(options: SpawnOptions = { detached: true }): Promise<number[]> {
  // An ignored signal stays ignored in children, so the one trap covers the whole tree. The
  // trailing `:` keeps the inner `sh` from replacing itself with its `sleep`, which adds a
  // grandchild: three children and one grandchild make the four awaited below.
  const stubborn = `trap '' TERM; sleep 60 & setsid sleep 60 & sh -c 'sleep 60; :' & echo ready; wait`;
  const shell = spawn('sh', ['-c', stubborn], { ...options, stdio: ['ignore', 'pipe', 'ignore'] });
  await once(shell.stdout!, 'data');
  // "ready" proves the trap is set, but the grandchild may not have started yet.
  await eventually(() => collectDescendantPidsAsync(shell.pid!)).toHaveLength(4);
  const tree = [shell.pid!, ...(await collectDescendantPidsAsync(shell.pid!))];
  // Registered before the tree is handed out, so a failing assertion leaves no sleepers behind.
  onTestFinished(() => {
    for (const pid of tree.filter(isRunning)) process.kill(pid, 'SIGKILL');
  });
  return tree;
}

test.each<[string, (pid: number) => Promise<unknown>]>([
  ['politely at first', (pid) => killTree(pid, { graceMs: 100 })],
  ['at once', killTreeImmediate],
])('nothing of a tree survives when it is ended %s', async (_, end) => {
  const tree = await stubbornTree();
  await end(tree[0]!);
  // Polled, because `killTreeImmediate` returns without checking that the processes have
  // disappeared.
  await eventually(() => tree.filter(isRunning)).toEqual([]);
});

// Without `detached` the shell stays in the group of the test run, so `killTree` has to end each
// process by its own number.
test('a child that shares our process group ends without us', async () => {
  const ownGroup = (await runShellLine(`ps -o pgid= -p ${process.pid}`)).trim();
  const tree = await stubbornTree({ detached: false });
  const groupKills: string[] = [];
  const execCommand = async (command: string) => {
    // Were it carried out, the test run would end here.
    if (!command.endsWith(` -${ownGroup}`)) return runShellLine(command);
    groupKills.push(command);
    return '';
  };
  for (const posixGroupMode of ['lookup', 'enumerate', 'root'] as const) {
    // The first round already ends the tree; the later ones meet a root that is gone and must
    // still spare our group. The list is passed in because it could no longer be collected then.
    await killTree(tree[0]!, { graceMs: 20, execCommand, posixGroupMode, descendantPids: tree.slice(1) });
  }
  expect(groupKills).toEqual([]);
  expect(tree.filter(isRunning)).toEqual([]);
  // The sender does nothing and would yield "signaled", so "failed" shows that our own group is
  // refused before anything is sent.
  expect(signalTree(Number(ownGroup), 'SIGTERM', { sendSignal: () => {} })).toBe('failed');
});

interface Ladder extends KillTreeOptions {
  /**
   * Maps the start of a command to what it prints. A command without an entry rejects.
   */
  answers?: Record<string, string>;
}

/** Ends process 4242 on a machine that only takes notes. */
async function climb({ answers = {}, ...options }: Ladder) {
  const effects: string[] = [];
  const stopped = await killTree(4242, {
    platform: 'linux',
    descendantPids: [],
    // Everything counts as gone at once, so no test waits unless it overrides this.
    isPidAlive: () => false,
    sendSignal: (pid, signal) => void effects.push(`${signal} ${pid}`),
    async execCommand(command) {
      // Noted before the lookup, so commands that fail show up as well.
      effects.push(command);
      const question = Object.keys(answers).find((start) => command.startsWith(start));
      if (!question) throw new Error(`no answer to ${command}`);
      return answers[question]!;
    },
    ...options,
  });
  return { stopped, effects };
}

/**
 * The forced steps, which follow even when the tree seems gone: root, group, the listed processes,
 * then whatever children the root still has.
 */
const ending = (group: number, ...pids: number[]) => [
  'SIGKILL 4242',
  `kill -9 -${group}`,
  ...pids.map((pid) => `kill -9 ${pid}`),
  'pkill -9 -P 4242',
];

// `void` matters here: Vitest would take a returned function for a cleanup, and a mock is a
// function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

// The lookup gets no answer, so the root's number serves as the group. Process 5001 gets SIGTERM
// only through the group, but is killed by its own number too.
test('the group is looked up after the first signal', async () => {
  expect((await climb({ descendantPids: [5001] })).effects).toEqual([
    'SIGTERM 4242',
    'ps -o pgid= -p 4242 2>/dev/null || echo ""',
    'kill -TERM -4242',
    ...ending(4242, 5001),
  ]);
});

test('a root that leads its group needs no lookup, and a fixed grace no probe', async () => {
  const isPidAlive = vi.fn();
  const start = performance.now();
  const { stopped, effects } = await climb({
    posixGroupMode: 'root',
    graceMode: 'fixed',
    graceMs: 40,
    isPidAlive,
  });
  // Slightly below the 40 ms of grace, since a timer may fire a little early.
  expect(performance.now() - start).toBeGreaterThan(38);
  expect(effects).toEqual(['SIGTERM 4242', 'kill -TERM -4242', ...ending(4242)]);
  expect(isPidAlive).not.toHaveBeenCalled();
  expect(stopped).toBe(true);
});

test('the members of a group are ended too, and the list of the caller stays as it was', async () => {
  const descendantPids = [5001];
  const answers = { 'ps -o pgid=': ' 4100\n', 'ps -o pid= -g 4100': '5001\n4242\n5002\n' };
  const { effects } = await climb({ posixGroupMode: 'enumerate', descendantPids, answers });
  // The slice drops the two `ps` queries, which in this mode come before the first signal. Of the
  // printed members only 5002 is new: 5001 is already listed and 4242 is the root.
  expect(effects.slice(2)).toEqual(['SIGTERM 4242', 'kill -TERM -4100', ...ending(4100, 5001, 5002)]);
  expect(descendantPids).toEqual([5001]);
});

test('a group that cannot be found is that of the root', async () => {
  const { effects } = await climb({ posixGroupMode: 'enumerate' });
  expect(effects).toEqual(['ps -o pgid= -p 4242', 'SIGTERM 4242', 'kill -TERM -4242', ...ending(4242)]);
  expect(console.warn).toHaveBeenCalledWith('Could not resolve the process group', expect.any(Error));
});

test.each(['0', '1'])('group %s, which means everybody, is never signalled', async (group) => {
  const { effects } = await climb({ descendantPids: [5001, 1, -3], answers: { 'ps -o pgid=': group } });
  // With no usable group, the listed processes are asked one by one. The entries 1 and -3 are
  // filtered out; as an argument to `kill`, -3 would mean a group.
  expect(effects.slice(2)).toEqual(['kill -TERM 5001', 'SIGKILL 4242', 'kill -9 5001', 'pkill -9 -P 4242']);
});

test('waiting ends once the tree is gone, and a survivor is reported', async () => {
  let probes = 0;
  // Two probes find the root alive; the third and fourth find root and group gone. With no
  // descendants listed, nothing is probed after that.
  const isPidAlive = () => ++probes <= 2;
  const options = { graceMs: 10_000, pollIntervalMs: 5 };
  expect((await climb({ ...options, isPidAlive })).stopped).toBe(true);
  expect(probes).toBeLessThanOrEqual(4);
  // Takes about a second: after the short grace, the killed root is given the settling time before
  // it is reported as surviving.
  expect((await climb({ graceMs: 10, isPidAlive: (pid) => pid === 4242 })).stopped).toBe(false);
});

test.each([0, 1, -1, 1.5, Number.NaN])('nothing is sent to %s', async (pid) => {
  const sendSignal = vi.fn();
  const execCommand = vi.fn();
  expect(signalTree(pid, 'SIGTERM', { sendSignal })).toBe('failed');
  expect(await killTree(pid, { sendSignal, execCommand })).toBe(false);
  expect(sendSignal).not.toHaveBeenCalled();
  expect(execCommand).not.toHaveBeenCalled();
});

test('signalling a group tells a finished one from one that is not ours', () => {
  const failing = (code: string) => () => {
    throw Object.assign(new Error(code), { code });
  };
  const sendSignal = vi.fn();
  expect(signalTree(4242, 'SIGTERM', { platform: 'linux', sendSignal })).toBe('signaled');
  expect(sendSignal).toHaveBeenCalledWith(-4242, 'SIGTERM');
  // ESRCH means that no such group exists any more, while EPERM means that it exists but may not
  // be signalled.
  expect(signalTree(4242, 'SIGTERM', { platform: 'linux', sendSignal: failing('ESRCH') })).toBe('gone');
  expect(signalTree(4242, 'SIGTERM', { platform: 'linux', sendSignal: failing('EPERM') })).toBe('failed');
});

test('on Windows the tree is ended by its root, without signals', async () => {
  const sendSignal = vi.fn();
  const killWindows = vi.fn(async () => {});
  expect(signalTree(4242, 'SIGTERM', { platform: 'win32', sendSignal, killWindows })).toBe('signaled');
  expect(await killTree(4242, { platform: 'win32', sendSignal, killWindows, isPidAlive: () => false })).toBe(
    true,
  );
  // One call from each function, both with the plain number of the root rather than a negated one.
  expect(killWindows.mock.calls).toEqual([[4242], [4242]]);
  expect(sendSignal).not.toHaveBeenCalled();
});
