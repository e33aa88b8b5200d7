/*
 * Runs the executor on real shells and real git worktrees, since what counts is whether a process
 * or folder is truly gone. family supplies a process tree, processTarget and manifestOf describe
 * it as confirmed, and worktreeTarget sets up a repository with a session's worktree, the real
 * pruner and a log of steps. Where a failure or a reused number has to be staged, a dependency
 * such as listProcesses or killTree is replaced.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import type { ProcessReapTarget, ReapManifest, WorktreeReapTarget } from '../../../../shared/types/reaping';
import { isRunning } from '../../../../test/builders';
import { workspace } from '../../../../test/builders/workspace';
import { probeWorktreeGit } from './probeWorktreeGit';
import { type ReapExecutorDeps, ReapExecutorImpl } from './reapExecutor';
import { createWorktreePruner } from './worktreePruner';

/** A shell with a child; answers both. */
async function family(): Promise<[number, number]> {
  // The shell prints the pid of its background child and then waits for it, so both stay alive for
  // up to a minute. Being detached, the shell leads a process group of its own, apart from the
  // test runner's.
  const shell = spawn('sh', ['-c', 'sleep 60 & echo $!; wait'], {
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [printed] = await once(shell.stdout, 'data');
  const pids: [number, number] = [shell.pid!, Number(printed)];
  // Clears up what a test leaves running; the filter is needed because process.kill throws for a
  // pid that is gone.
  onTestFinished(() => pids.filter(isRunning).forEach((pid) => process.kill(pid, 'SIGKILL')));
  return pids;
}

const processTarget = (pid: number, more: Partial<ProcessReapTarget> = {}): ProcessReapTarget => ({
  ...{ kind: 'process', pid, processType: 'unknown', bucket: 'orphan', command: 'sh', worktreePath: null },
  ...{ sessionId: null, runId: null, taggedAsHalvoran: true, descendantPidCount: 1 },
  ...more,
});
const manifestOf = (...targets: ReapManifest['targets']) => ({ targets }) as ReapManifest;

test('a process ends with what it started, and nobody ends the program itself', async () => {
  // program is the child in the second tree and is listed as another main process, so ending above
  // would take it along. That is why above fails although it is no program itself; process.pid
  // fails as the default selfPid.
  const [[shell, child], [above, program]] = await Promise.all([family(), family()]);
  const executor = new ReapExecutorImpl({ graceMs: 1000, listOtherMainPids: async () => [program] });
  const targets = [shell, above, process.pid].map((pid) => processTarget(pid));
  const results = await executor.execute(manifestOf(...targets), { alsoDeleteBranch: false });
  expect(results.map(({ kind }) => kind)).toEqual(['killed', 'failed', 'failed']);
  expect([shell, child, above, program].map(isRunning)).toEqual([false, false, true, true]);
});

test('a terminal ends at once, although its shell ignores the polite signal', async () => {
  const shell = spawn('bash', ['--norc', '-i'], { detached: true, stdio: ['pipe', 'pipe', 'ignore'] });
  onTestFinished(() => void (isRunning(shell.pid!) && process.kill(shell.pid!, 'SIGKILL')));
  shell.stdin.write('echo ready\n');
  // The output proves that bash has started and reads commands; a signal sent sooner could reach
  // it before it ignores SIGTERM.
  await once(shell.stdout, 'data');
  // With an hour of grace, the test can finish in time only if SIGHUP ends the shell.
  const executor = new ReapExecutorImpl({ graceMs: 3_600_000 });
  const target = processTarget(shell.pid!, { processType: 'shell-pty', bucket: 'owned' });
  expect(await executor.execute(manifestOf(target), { alsoDeleteBranch: false })).toMatchObject([
    { kind: 'killed' },
  ]);
});

test('a number that somebody else was given while the agent stopped is left alone', async () => {
  const [stranger] = await family();
  // The first listing gives an age of 500 seconds, the second 1. A process cannot grow younger, so
  // the pid counts as a stranger's and drops out of the tree; with nothing left alive in it, the
  // target is reported as killed.
  const ages = [500, 1];
  const listProcesses = async () => [{ pid: stranger, ppid: 1, etimeSeconds: ages.shift()! }];
  const executor = new ReapExecutorImpl({ graceMs: 100, listProcesses });
  const results = await executor.execute(manifestOf(processTarget(stranger)), { alsoDeleteBranch: false });
  expect([results[0]?.kind, isRunning(stranger)]).toEqual(['killed', true]);
});

test('nothing is ended, nor told as ended, while the processes cannot be listed', async () => {
  const [shell, child] = await family();
  const table = [
    { pid: shell, ppid: 1, etimeSeconds: 5 },
    { pid: child, ppid: shell, etimeSeconds: 5 },
  ];
  // Without an answer the first listing fails and nothing is tried. With one answer the second
  // listing, after the owners were stopped, fails: the kill is skipped, and the pids still alive
  // make it survived.
  for (const [answers, kind] of [
    [[], 'failed'],
    [[table], 'survived'],
  ] as const) {
    const left = [...answers];
    const listProcesses = async () => left.shift() ?? Promise.reject(new Error('spawn ps EAGAIN'));
    const executor = new ReapExecutorImpl({ graceMs: 100, listProcesses });
    const results = await executor.execute(manifestOf(processTarget(shell)), { alsoDeleteBranch: false });
    expect([results[0]?.kind, isRunning(shell), isRunning(child)]).toEqual([kind, true, true]);
  }
});

async function worktreeTarget(deps: ReapExecutorDeps = {}) {
  const { repository, project, worktreeManager, addSession } = await workspace();
  const { id, worktreePath: path } = await addSession('old');
  const target: WorktreeReapTarget = {
    ...{ kind: 'worktree', path, branch: 'old', tag: 'session-owned', sessionId: id, runId: null },
    ...{ reclaimableBytes: 1, ...(await probeWorktreeGit(path))! },
  };
  const steps: string[] = [];
  const prune = createWorktreePruner({
    worktreeManager,
    resolveProjectPath: (projectId) => (projectId === project.id ? project.path : null),
    clearGitStatusCache: (sessionId) => steps.push(`forgot ${sessionId === id}`),
  });
  const executor = new ReapExecutorImpl({
    graceMs: 100,
    probeWorktreeGit,
    // Logs whether the folder is still there when the brokers are ended, which has to come before
    // pruning.
    reapBrokersForWorktree: async () => steps.push(`brokers ${existsSync(path)}`),
    pruneWorktree: prune,
    ...deps,
  });
  return { repository, project, path, target, executor, prune, steps };
}

test('an agent is stopped by its owner, then its worktree goes with its branch', async () => {
  const [agent] = await family();
  const stopped: unknown[] = [];
  const { repository, project, path, target, executor, steps } = await worktreeTarget({
    // This merely notes the call and leaves the process running, so killTree has to end it.
    stopOwner: async ({ sessionId }) => stopped.push(sessionId),
  });
  const agentTarget = processTarget(agent, { processType: 'claude-cli', sessionId: 's', worktreePath: path });
  const options = { alsoDeleteBranch: true, projectId: project.id };
  const results = await executor.execute(manifestOf(target, agentTarget), options);
  expect(results.map(({ kind }) => kind)).toEqual(['killed', 'pruned']);
  expect([stopped, steps, existsSync(path)]).toEqual([['s'], ['brokers true', 'forgot true'], false]);
  expect(await repository.branches()).toEqual(['main']);
});

test('a worktree stays while a process survives in it, or when work has appeared since', async () => {
  const { repository, project, path, target, executor } = await worktreeTarget({
    killTree: async () => true, // it says so, and yet
  });
  const options = { alsoDeleteBranch: false, projectId: project.id };
  const [stubborn] = await family();
  const survivor = processTarget(stubborn, { worktreePath: path });
  // The result rests on which pids are still alive and not on the answer of killTree, so the shell
  // and its child are both named.
  const results = await executor.execute(manifestOf(target, survivor), options);
  expect(results).toMatchObject([
    { kind: 'survived', survivorPids: [stubborn, expect.any(Number)] },
    { kind: 'failed' },
  ]);

  // Raises dirtyFileCount above the figure that target took from the earlier probe. The next
  // manifest has no process in it, so this alone holds the worktree back.
  repository.write('late.txt', 'written after the confirmation', path);
  expect(await executor.execute(manifestOf(target), options)).toMatchObject([
    { kind: 'failed', error: 'New work appeared in this worktree. Check it and confirm again.' },
  ]);
  expect(existsSync(path)).toBe(true);
});

test('the own checkout of a project is never pruned', async () => {
  const { project, target, prune } = await worktreeTarget();
  // The trailing slash must not hide that this is the project's own folder.
  const checkout = { ...target, path: `${project.path}/` };
  const answers = await Promise.all([
    prune(checkout, { alsoDeleteBranch: true, projectId: project.id }),
    prune(target, { alsoDeleteBranch: true, projectId: 99 }),
    prune(target, { alsoDeleteBranch: true }),
  ]);
  expect(answers.map((answer) => answer.kind === 'failed' && answer.error)).toEqual([
    'Refusing to prune the project checkout.',
    'Unknown project 99; worktree not pruned.',
    'Cannot prune a worktree without its project.',
  ]);
});
