/*
 * Runs the snapshot provider against real `sleep` processes whose environment carries the
 * instance, worktree and spawn key. The test supplies the instance records, the liveness check and
 * the sibling's main pid itself, while the process list and the markers come from the system. One
 * process each should come out as owned, orphaned and belonging to a sibling instance.
 */
import { spawn } from 'node:child_process';
import { expect, onTestFinished, test } from 'vitest';
import { ProcessSnapshotService } from './processSnapshotService';
import { createSystemSnapshotProvider } from './systemSnapshotProvider';

/** A process that runs on for as long as the test, as if `instanceId` had started it for `worktree`. */
function marked(instanceId: string, worktree: string, spawnKey = ''): number {
  const env = { HALVORAN_INSTANCE: instanceId, HALVORAN_WORKTREE: worktree, HALVORAN_SPAWN_KEY: spawnKey };
  // Beyond PATH the child gets just these three variables, so markers in the environment of the
  // test run itself are not inherited.
  const child = spawn('sleep', ['60'], { env: { PATH: process.env.PATH, ...env }, stdio: 'ignore' });
  onTestFinished(() => void child.kill());
  return child.pid!;
}

test('real processes are found by what their environment says', async () => {
  const worktree = '/repo/worktrees/a';
  const place = { panelId: 'panel', sessionId: 'session', worktreePath: worktree };
  const provider = createSystemSnapshotProvider({
    processSnapshot: new ProcessSnapshotService({
      agentManagers: () => [
        {
          getAgentProvider: () => 'claude',
          listOwnedProcesses: () => [],
          getProcess: (key) => (key === 'panel' ? place : undefined),
        },
      ],
      listShells: () => [],
    }),
    worktrees: { loadRegistry: async () => [], getDiskUsage: () => ({ status: 'queued' }) },
    orchSocket: { getConnectionCount: () => 0, getRunBindingCounts: () => ({}) },
    getSelfInstanceId: () => 'self',
    readInstanceRecords: async () => [{ instanceId: 'dead', pid: 999_999, startedAt: '' }],
    isPidAlive: () => false,
    // `siblingMain` is declared further down. That works because this function first runs inside
    // `loadProcesses`, after the assignment; building the map up front would throw.
    readSiblingMainPids: async () => new Map([[siblingMain, 'sibling']]),
  });
  const agent = marked('self', worktree, 'panel');
  const orphan = marked('dead', worktree);
  // Its marker names the dead instance, yet it must count as the sibling's, since its pid is in
  // the map of sibling main pids.
  const siblingMain = marked('dead', '');

  const entries = await provider.loadProcesses(new Set([worktree]));
  const entryOf = (wanted: number) => entries.find((entry) => 'pid' in entry && entry.pid === wanted);
  expect(entryOf(agent)).toMatchObject({
    bucket: 'owned',
    processType: 'claude-cli',
    owner: { kind: 'cli', panelId: 'panel', sessionId: 'session' },
    worktreePath: worktree,
  });
  expect(entryOf(orphan)).toMatchObject({ bucket: 'orphan', instanceId: 'dead', sweepEligible: true });
  // Entries of other instances carry no pid, so this one can only be recognised by its command
  // below.
  expect(entryOf(siblingMain)).toBeUndefined();
  expect(entries.filter(({ bucket }) => bucket === 'foreign')).toEqual([
    expect.objectContaining({ foreignInstanceId: 'sibling', command: 'sleep 60' }),
  ]);
});
