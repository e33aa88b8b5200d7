/*
 * Runs CodexBrokerReaper on a made-up process table and compares the pids it tries to end, in
 * order. Listing, killing and the check of paths are passed in, so no real process is touched.
 */
import { expect, test } from 'vitest';
import { CodexBrokerReaper } from './codexBrokerReaper';

const broker = (pid: number, folder: string) => [
  {
    pid,
    ppid: 1,
    command: `node /x/app-server-broker.mjs serve --endpoint unix:/s --cwd ${folder} --pid-file /p`,
  },
  { pid: pid + 1, ppid: pid, command: 'codex app-server' },
  { pid: pid + 2, ppid: pid + 1, command: 'worker' },
];

function reaper(options: { gone?: string[] } = {}) {
  const ended: number[] = [];
  const reaper = new CodexBrokerReaper({
    listProcesses: async () => [
      ...broker(100, '/My Projects/shop/a'),
      ...broker(200, '/My Projects/shop/ab'),
      ...broker(300, '/gone/b'),
      { pid: 400, ppid: 1, command: 'python -m http.server --cwd /gone/b' },
    ],
    killPid(pid) {
      // Noted before the throw: 101 counts as tried, and 102 must still follow it.
      ended.push(pid);
      if (pid === 101) throw new Error('No such process');
    },
    // A path with a blank gives two readings, "/My Projects/shop/a" and "/My"; one that exists is
    // enough to spare the broker.
    pathExists: (path) => !path.startsWith('/gone') && path !== '/My',
    ...options,
  });
  return { reaper, ended };
}

// The slash at the end is trimmed, and "shop/a" must not match "shop/ab". Parents come before
// children, level by level.
test.each([
  ['/My Projects/shop/a/', [100, 101, 102]],
  ['/My Projects/shop', [100, 200, 101, 201, 102, 202]],
  ['  ', []],
  [undefined, []],
])('the brokers of the worktree "%s" end with all they started', async (worktree, pids) => {
  const { reaper: one, ended } = reaper();
  await one.reapForWorktree(worktree);
  expect(ended).toEqual(pids);
});

test('a sweep ends the brokers of folders that are gone, and no others', async () => {
  const { reaper: one, ended } = reaper();
  await one.sweepOrphans();
  expect(ended).toEqual([300, 301, 302]);
});

test('a listing that fails ends nothing and fails nobody', async () => {
  const failing = new CodexBrokerReaper({
    listProcesses: () => Promise.reject(new Error('no ps')),
    killPid: () => expect.unreachable(),
  });
  await failing.reapForWorktree('/a');
  await failing.sweepOrphans();
});
