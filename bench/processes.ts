/**
 * Running git against starting it bare, what 100,000 warnings leave behind, who survives the end of a tree, and telling
 * whose 3,000 processes are.
 */
import { createHook } from 'node:async_hooks';
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import {
  createSiblingInstances,
  createSystemSnapshotProvider,
  ProcessSnapshotService,
} from '../main/src/services/processSnapshot';
import { runGitAsync } from '../main/src/utils/commandRunner';
import { resolveGitCommand } from '../main/src/utils/gitExecutable';
import { Logger } from '../main/src/utils/logger';
import { collectDescendantPidsAsync, listProcessStats } from '../main/src/utils/processListing';
import { killTree } from '../main/src/utils/processTree';
import { shellPathKnown } from '../main/src/utils/shellPath';
import { report, timeAsync } from './tools/measure';

// Checks four costs one after another, so that none loads the machine while another is measured.
// Times are taken in turns with a bare way of asking the same and summed up, while counts and heap
// sizes go through compare. The heap is first read after a smaller load, so that what is set up
// once already belongs to the baseline. The trees and the crowd are real processes, which are
// started in groups of their own and killed here.
await measureGit();
await measureLog();
await measureTrees();
await measureSnapshots();

async function measureGit(): Promise<void> {
  const bare = promisify(execFile);
  const question = ['rev-parse', 'HEAD'];
  await shellPathKnown();
  const git = resolveGitCommand();
  let ours = 0;
  let baseline = 0;
  // In turns, so that a busy moment of the machine meets both.
  for (let call = 0; call < 200; call++) {
    ours += await timeAsync(() => runGitAsync('.', question));
    baseline += await timeAsync(() => bare(git, question));
  }
  report('200 questions to git, against bare starts', ours, baseline, 1.3);
}

async function measureLog(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
  const maxFiles = 5;
  const logger = new Logger({
    isVerbose: () => false,
    folder,
    limits: { maxBytes: 1024 * 1024, maxFiles },
    console: { print() {}, report: console.error },
  });
  const write = async (lines: number) => {
    for (let line = 0; line < lines; line++) logger.warn(`[Bench] warning ${line} ${'x'.repeat(60)}`);
    // Lines that still wait to be written would otherwise count as memory that stays behind.
    await logger.flush();
    gc?.();
    return process.memoryUsage().heapUsed;
  };
  const before = await write(1_000);
  // Lines of 78 to 82 characters make more than 8 million in all, while five files of 1,048,576
  // bytes hold about 5.2 million, so the limit on files is truly put to the test.
  const after = await write(100_000);
  compare(
    'log files after 100,000 warnings, against the number allowed',
    readdirSync(folder).length,
    maxFiles,
    1,
  );
  compare('memory after them, against before (bytes)', after, before, 1.05);
  rmSync(folder, { recursive: true });
}

async function measureTrees(): Promise<void> {
  const trees = await Promise.all(Array.from({ length: 50 }, startTree));
  // Noted before the kill: once a parent has ended, its children can no longer be found through
  // it.
  const members = trees.flat();
  await Promise.all(trees.map(([root]) => killTree(root!, { graceMs: 500 })));
  compare(
    'survivors of 50 trees, against their members',
    members.filter(isRunning).length,
    members.length,
    0,
  );
}

/** Four processes: one ignores polite signals, one has left the group. */
async function startTree(): Promise<number[]> {
  // The outer shell stays at wait. The inner one ignores TERM before it echoes, so the first
  // output tells that it is ready, and the sleep it starts inherits this. The colon at the end
  // keeps that shell from turning into its last command, so it remains a parent with a child.
  const family = `setsid sleep 300 & sh -c 'trap "" TERM; echo; sleep 300; :' & wait`;
  const shell = spawn('sh', ['-c', family], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  await once(shell.stdout, 'data');
  return [shell.pid!, ...(await collectDescendantPidsAsync(shell.pid!))];
}

async function measureSnapshots(): Promise<void> {
  const siblings = createSiblingInstances({ selfDataDir: '/none' });
  const createProvider = (listProcesses = listProcessStats) =>
    createSystemSnapshotProvider({
      processSnapshot: new ProcessSnapshotService({
        listProcesses,
        agentManagers: () => [],
        listShells: () => [],
      }),
      worktrees: { loadRegistry: async () => [], getDiskUsage: () => ({ status: 'queued' }) },
      orchSocket: { getConnectionCount: () => 0, getRunBindingCounts: () => ({}) },
      readSiblingMainPids: (readAges) => siblings.liveMainPids(readAges),
    });
  const worktrees = new Set(Array.from({ length: 20 }, (_, index) => `/repo/worktrees/session-${index}`));
  // Makes a new provider each time, so a snapshot cannot live on what the provider before it
  // remembered.
  const snapshot = () => createProvider().loadProcesses(worktrees);

  const crowd = spawn('sh', ['-c', 'for i in $(seq 3000); do sleep 300 & done; echo; wait'], {
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The echo follows the loop, so by now the 3,000 have been started.
  await once(crowd.stdout, 'data');
  let started = 0;
  // Node creates a PROCESSWRAP for each child process it starts; switched on around a single
  // snapshot, the hook counts what that one starts.
  const hook = createHook({ init: (_id, type) => void (type === 'PROCESSWRAP' && started++) });
  hook.enable();
  await snapshot();
  hook.disable();
  compare('processes started by a snapshot', started, 1, 1);
  let ours = 0;
  let baseline = 0;
  for (let round = 0; round < 10; round++) {
    ours += await timeAsync(snapshot);
    baseline += await timeAsync(readBare);
  }
  // A negative number means the whole group, which the shell leads because it was started
  // detached; killing the shell alone would leave its sleeps running.
  process.kill(-crowd.pid!, 'SIGKILL');
  report('whose 3,000 processes are, against a bare listing', ours, baseline, 3);

  // One table serves them all: `ps` leaves nothing behind here.
  const table = await listProcessStats();
  // Each round gets row objects of its own, so whatever is kept of them from round to round shows
  // as growth.
  const provider = createProvider(async () => table.map((row) => ({ ...row })));
  const heapAfter = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) await provider.loadProcesses(worktrees);
    gc?.();
    return process.memoryUsage().heapUsed;
  };
  const before = await heapAfter(20);
  compare('memory after 100 snapshots, against before (bytes)', await heapAfter(100), before, 1.05);
}

/** What there is to know, without telling whose it is. */
async function readBare(): Promise<void> {
  const columns = 'pid=,ppid=,pcpu=,pmem=,etime=,command=';
  // The buffer may reach 64 MiB; a listing longer than the buffer makes the call fail.
  const { stdout } = await promisify(execFile)('ps', ['-axo', columns], { maxBuffer: 1 << 26 });
  // The empty last line gives NaN. No such path exists, and the catch below turns that into null,
  // as it does for a process that has ended meanwhile.
  const pids = stdout.split('\n').map((line) => Number.parseInt(line, 10));
  await Promise.all(pids.map((pid) => readFile(`/proc/${pid}/environ`).catch(() => null)));
}

function isRunning(pid: number): boolean {
  try {
    // The state follows the name in parentheses, and as a name may hold parentheses itself, the
    // pattern looks behind the last one. A line like 71 (sh) Z 1 belongs to a process that has
    // ended but was not yet collected, so it does not count as running.
    return !/\) Z [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

/**
 * Prints its verdict and does not throw. Five files against 5 give 1.000, good at a limit of 1;
 * six would give 1.200, too much.
 */
function compare(what: string, value: number, baseline: number, limit: number): void {
  const ratio = value / baseline;
  const verdict = ratio <= limit ? 'good' : 'TOO MUCH';
  console.log(`${what}: ${value} / ${baseline} = ${ratio.toFixed(3)} (at most ${limit}) ${verdict}`);
}
