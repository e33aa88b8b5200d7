/** Running git against starting it bare, what 100,000 warnings leave behind, and who survives the end of a tree. */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { runGitAsync } from '../main/src/utils/commandRunner';
import { resolveGitCommand } from '../main/src/utils/gitExecutable';
import { Logger } from '../main/src/utils/logger';
import { collectDescendantPidsAsync } from '../main/src/utils/processListing';
import { killTree } from '../main/src/utils/processTree';
import { loadShellPath } from '../main/src/utils/shellPath';
import { report, timeAsync } from './tools/measure';

await measureGit();
await measureLog();
await measureTrees();

async function measureGit(): Promise<void> {
  const bare = promisify(execFile);
  const question = ['rev-parse', 'HEAD'];
  await loadShellPath();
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
    await logger.flush();
    gc?.();
    return process.memoryUsage().heapUsed;
  };
  const before = await write(1_000);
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
  const family = `setsid sleep 300 & sh -c 'trap "" TERM; echo; sleep 300; :' & wait`;
  const shell = spawn('sh', ['-c', family], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  await once(shell.stdout, 'data');
  return [shell.pid!, ...(await collectDescendantPidsAsync(shell.pid!))];
}

function isRunning(pid: number): boolean {
  try {
    return !/\) Z [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

function compare(what: string, value: number, baseline: number, limit: number): void {
  const ratio = value / baseline;
  const verdict = ratio <= limit ? 'good' : 'TOO MUCH';
  console.log(`${what}: ${value} / ${baseline} = ${ratio.toFixed(3)} (at most ${limit}) ${verdict}`);
}
