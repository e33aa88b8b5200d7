/*
 * Runs the two steps of the service, resolve and then execute, against a snapshot held in memory.
 * The stash and the selection, manifest and fingerprint code are the real ones; measuring, git,
 * the process list and the executor are replaced. The helper reaping hands out the parts a test
 * may turn: the snapshot, the clock of the stash and the pending executions. The tests cover what
 * a selection comes to, how long a confirmation counts, and which changes make it stale.
 */
import { expect, test } from 'vitest';
import type { ReapManifest, ReapResult, ReapSelection } from '../../../../shared/types/reaping';
import type { ProcessOwner } from '../../../../shared/types/systemSnapshot';
import { MonitorReapService } from './monitorReapService';
import { ReapManifestStash } from './reapManifestStash';
import type { ReapSnapshot } from './reapSelection';

type Process = ReapSnapshot['processes'][number];

const common = { processType: 'unknown', command: 'node', worktreePath: null } as const;
const figures = { ppid: 1, pcpu: 0, pmem: 0, etimeSeconds: 100, owner: null };
const orphan = (pid: number, more: object = {}): Process => ({
  ...{ bucket: 'orphan', sweepEligible: true, instanceId: 'dead', pid },
  ...{ ...common, ...figures, ...more },
});
const owned = (pid: number, more: object = {}): Process => ({
  ...{ bucket: 'owned', pid, ...common, ...figures, ...more },
});
const suspected = (pid: number, more: object = {}): Process => ({
  ...{ bucket: 'suspected', isStray: true, pid, ...common, ...figures, ...more },
});
const worktree = (path: string, tag: ReapSnapshot['worktrees'][number]['tag']) => ({
  ...{ path, tag, branch: path.slice(1), sessionId: null, runId: null },
  usage: { status: 'measured', bytes: 100 } as const,
});

/**
 * loadSnapshot hands out the same object every time, so a test that changes its processes after
 * resolve changes what execute will see. The executor notes the manifest and stays pending until
 * the test calls the matching entry in waiting.
 */
function reaping(snapshot: Partial<ReapSnapshot>) {
  const now = { generatedAt: 1_000_000, worktrees: [], processes: [], ...snapshot };
  const clock = { now: 0 };
  const executed: ReapManifest[] = [];
  const waiting: ((results: ReapResult[]) => void)[] = [];
  const service = new MonitorReapService({
    loadSnapshot: async () => now,
    stash: new ReapManifestStash(() => clock.now),
    manifestDeps: {
      measureFresh: async () => 250,
      peekGitStatus: () => null,
      probeWorktreeGit: async (path) => ({ dirty: true, dirtyFileCount: path.length, aheadOfMain: 2 }),
      listProcesses: async () => [{ pid: 12, ppid: 11 }],
    },
    executor: {
      execute(manifest) {
        executed.push(manifest);
        return new Promise((resolve) => waiting.push(resolve));
      },
    },
  });
  const resolve = async (selection: ReapSelection) => {
    const answer = await service.resolve(1, selection);
    if (!answer.ok) throw new Error(answer.code);
    return answer.manifest;
  };
  return { now, clock, executed, waiting, service, resolve };
}

/**
 * Rows that a selection has to tell apart, among them nested stale worktrees, a stray editor whose
 * command names a file in /busy, and a foreign process without a pid.
 */
const everything: Partial<ReapSnapshot> = {
  worktrees: [
    worktree('/repo', 'project-checkout'),
    worktree('/ours', 'session-owned'),
    worktree('/stale', 'orphaned'),
    worktree('/stale/in', 'orphaned'),
    worktree('/hotfix', 'made-elsewhere'),
    worktree('/busy', 'orphaned'),
    worktree('/theirs', 'sibling-owned'),
  ],
  processes: [
    orphan(11),
    owned(21, { worktreePath: '/ours', processType: 'claude-cli' }),
    suspected(31, { worktreePath: '/ours' }),
    suspected(32, { command: 'vim /busy/a.ts' }),
    { bucket: 'foreign', readOnly: true, ...common, pidLabel: '', foreignInstanceId: 'other' } as Process,
  ],
};

// Worktrees come before processes, and /stale/in before /stale, which contains it. Pids follow the
// snapshot and not the selection, so 31, 11 becomes 11, 31. The vanished 999 is dropped beside
// other rows, and is not_found when it stands alone.
test.each<[string, ReapSelection, string[] | string]>([
  ['all that is stale', { kind: 'reap-all-stale' }, ['/stale/in', '/stale', '11']],
  ['rows', { kind: 'row', pids: [31, 11, 999], worktreePaths: ['/stale'] }, ['/stale', '11', '31']],
  ['a worktree with its agents', { kind: 'card', worktreePath: '/ours' }, ['/ours', '21']],
  ['a type', { kind: 'kill-all-of-type', processType: 'claude-cli' }, ['21']],
  ['a row that is gone', { kind: 'row', pids: [999] }, 'not_found'],
  ["the user's own checkout", { kind: 'card', worktreePath: '/repo' }, 'not_reapable'],
  ["another instance's worktree", { kind: 'row', worktreePaths: ['/theirs'] }, 'not_reapable'],
  ['a worktree in which an editor is open', { kind: 'row', worktreePaths: ['/busy'] }, 'not_reapable'],
])('selecting %s', async (_, selection, expected) => {
  const answer = await reaping(everything).service.resolve(1, selection);
  const names = answer.ok
    ? answer.manifest.targets.map((target) => (target.kind === 'worktree' ? target.path : String(target.pid)))
    : answer.code;
  expect(names).toEqual(expected);
});

test('a confirmation says what will be gone, and counts once and for a minute', async () => {
  const { service, resolve, clock, executed, waiting } = reaping(everything);
  const manifest = await resolve({ kind: 'reap-all-stale' });
  // The 500 bytes are two fresh measurements of 250, not the 100 that the snapshot gives for each
  // worktree. The 15 dirty files are the path lengths 9 and 6, and the one descendant is 12,
  // listed as a child of 11.
  expect(manifest).toMatchObject({
    id: expect.stringMatching(/^reap_[0-9a-f]{24}$/),
    ...{ reclaimableBytes: 500, dirtyFileCount: 15, aheadOfMainCount: 4, descendantPidCount: 1 },
    alsoDeleteBranch: false,
  });
  const twin = await resolve({ kind: 'reap-all-stale' });
  expect(twin.id).not.toBe(manifest.id);

  const execution = service.execute(manifest.id);
  // The targets are held before the executor is called, so from here on the twin must run into
  // them.
  await expect.poll(() => executed.length).toBe(1);
  expect(await service.execute(twin.id)).toEqual({ ok: false, code: 'stale' }); // the first is at it
  const survivor: ReapResult = { targetId: 'process:11', kind: 'survived', survivorPids: [11] };
  waiting[0]?.([survivor, { targetId: 'worktree:/stale', kind: 'pruned' }]);
  // A surviving process does not turn the answer into a refusal; it is listed under errors.
  expect(await execution).toMatchObject({ ok: true, errors: [survivor] });
  expect(await service.execute(manifest.id)).toEqual({ ok: false, code: 'not_found' });

  const late = await resolve({ kind: 'reap-all-stale' });
  // Exactly one minute is already too late.
  clock.now += 60_000;
  expect(await service.execute(late.id)).toEqual({ ok: false, code: 'expired' });
  expect(executed).toHaveLength(1);
});

const owner = (panelId: string, sessionId: string): ProcessOwner => ({ kind: 'cli', panelId, sessionId });

// The first two vary the age while generatedAt stays, so the start moves from 100 to 50 seconds
// before it, or becomes unknown. In the third, both owners would read a:b:c if their parts were
// merely joined by colons.
test.each<[string, Process, Process]>([
  ['started later', owned(5), owned(5, { etimeSeconds: 50 })],
  ['has an unknown age', owned(5), owned(5, { etimeSeconds: null })],
  [
    'belongs to somebody else',
    owned(5, { owner: owner('a:b', 'c') }),
    owned(5, { owner: owner('a', 'b:c') }),
  ],
])('nothing is ended when the process of that number %s', async (_, before, after) => {
  const { service, resolve, now, executed } = reaping({ processes: [before] });
  const { id } = await resolve({ kind: 'row', pids: [5] });
  now.processes = [after];
  expect(await service.execute(id)).toEqual({ ok: false, code: 'stale' });
  expect(executed).toEqual([]);
});
