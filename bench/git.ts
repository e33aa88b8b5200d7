/** What the change meter of a session costs, and what 40 sessions that refresh at once do to the program. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makeLoggerLike } from '../main/src/orchestrator/loggerLike';
import { GitDiffManager } from '../main/src/services/gitDiffManager';
import { GitStatusManager, MAX_CONCURRENT_OPERATIONS } from '../main/src/services/gitStatusManager';
import { runGitAsync, runToolsWith } from '../main/src/utils/commandRunner';
import { ToolRunner } from '../main/src/utils/runElsewhere';
import { shellPathKnown } from '../main/src/utils/shellPath';
import { shippedFile } from '../main/src/utils/shippedFile';
import type { Session } from '../shared/types/session';
import { report, timeAsync } from './tools/measure';

/**
 * Builds a repository of 2,000 files in a temporary folder and measures two things on it. First,
 * 40 worktrees refresh their status together while git's own trace and a timer record how many
 * processes overlap and how late the event loop gets. Then the files are changed, and counting the
 * changes is timed against plain git commands. The project must be committed before either, since
 * worktrees and the diff start from its HEAD.
 */
const SESSIONS = 40;
const CHANGED_FILES = 2_000;

const logger = makeLoggerLike();
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const project = join(folder, 'project');
try {
  await shellPathKnown();
  runToolsWith(new ToolRunner(shippedFile('toolRunner.js'))); // as the program does
  makeProject();
  await measureRefreshes();
  await measureChangeMeter();
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function measureRefreshes(): Promise<void> {
  // The id is the index in the list, so getSession finds "7" at position 7.
  const sessions = Array.from({ length: SESSIONS }, (_, number) => {
    const worktreePath = join(folder, `session-${number}`);
    git('worktree', 'add', '--quiet', worktreePath);
    return { id: String(number), worktreePath, archived: false, status: 'ready' } as Session;
  });
  const manager = new GitStatusManager({
    sessionManager: {
      getSession: (id) => sessions[Number(id)],
      getProjectForSession: () => ({ path: project }),
      getAllSessions: async () => sessions,
    },
    logger: { ...logger, debug: () => {} },
  });

  // Git notes when each of its processes starts and ends.
  const trace = join(folder, 'trace');
  // Given an existing directory, git writes a separate trace file for each process, which
  // mostAtOnce counts on.
  mkdirSync(trace);
  // Set after the worktrees were added and removed after the refresh, so that other git calls
  // leave no files in the trace.
  process.env.GIT_TRACE2_EVENT = trace;
  const lateness = watchTimer();
  await manager.refreshAllSessions();
  const latest = lateness.stop();
  delete process.env.GIT_TRACE2_EVENT;

  const answers = sessions.filter(({ id }) => manager.getCachedStatus(id)).length;
  report('sessions with a status, against all', answers, SESSIONS, 1, 'sessions');
  report(
    'git processes at once, against the cap',
    mostAtOnce(trace),
    MAX_CONCURRENT_OPERATIONS,
    1,
    'processes',
  );
  report('the latest 10 ms timer meanwhile, against 50 ms', latest, 50, 1);
}

async function measureChangeMeter(): Promise<void> {
  // Writes 2,000 files: 1,500 tracked ones get new text, and 500 appear under names git does not
  // know. The seed is one higher than in the commit, which changes the content of each tracked
  // file.
  for (let file = 0; file < CHANGED_FILES; file++) {
    // Every fourth is new to git.
    writeFileSync(join(project, file % 4 ? `${file}.txt` : `new-${file}.txt`), textOf(file + 1));
  }
  const diffs = new GitDiffManager(logger);
  const head = git('rev-parse', 'HEAD').trim();
  let ours = 0;
  let bare = 0;
  // In turns, so that a busy moment of the machine meets both.
  for (let round = 0; round < 15; round++) {
    ours += await timeAsync(async () => {
      const { stats } = await diffs.getDiffStatsAgainstRef(project, head);
      // Guards against a meter that is quick because it misses files; the 500 untracked ones have
      // to be counted as well.
      if (stats.filesChanged !== CHANGED_FILES) throw new Error(`${stats.filesChanged} files counted`);
    });
    bare += await timeAsync(async () => {
      // Together these two cover the same files: the first the tracked changes, the second the
      // untracked ones.
      await runGitAsync(project, ['diff', '--numstat', head]);
      await runGitAsync(project, ['ls-files', '--others', '--exclude-standard']);
    });
  }
  report(`numbers of ${CHANGED_FILES} changed files, against the two bare commands`, ours / 15, bare / 15, 2);
}

function makeProject(): void {
  mkdirSync(project);
  git('init', '--quiet', '--initial-branch=main');
  for (let file = 0; file < CHANGED_FILES; file++) writeFileSync(join(project, `${file}.txt`), textOf(file));
  git('add', '.');
  // The name and address are passed along so that the commit works on a machine without a git
  // identity.
  git('-c', 'user.name=Bench', '-c', 'user.email=bench@example.com', 'commit', '--quiet', '-m', 'Start');
}

/**
 * Runs in the project folder, which therefore has to exist first. A failing command throws and
 * ends the benchmark.
 */
function git(...args: string[]): string {
  return execFileSync('git', args, { cwd: project, encoding: 'utf8' });
}

function textOf(seed: number): string {
  return Array.from({ length: 40 }, (_, line) => `line ${line} of ${(seed * 7919) % (line + 3)}\n`).join('');
}

/**
 * Notes how far the gap between two ticks exceeds 10 ms. A gap of 34 ms counts as 24; early ticks
 * leave the maximum alone, which starts at 0.
 */
function watchTimer() {
  let latest = 0;
  let last = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    latest = Math.max(latest, now - last - 10);
    last = now;
  }, 10);
  return {
    stop() {
      clearInterval(timer);
      return latest;
    },
  };
}

/**
 * Turns each trace file into a +1 at its first event and a -1 at its last, sorts them by time and
 * keeps a running sum. Two starts, an end, a start and two ends give 1, 2, 1, 2, 1, 0, so the
 * answer is 2.
 */
function mostAtOnce(trace: string): number {
  const changes = readdirSync(trace).flatMap((name) => {
    const events = readFileSync(join(trace, name), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
    return [
      { at: events[0].time, change: 1 },
      { at: events.at(-1).time, change: -1 },
    ];
  });
  let running = 0;
  const counts = changes
    .toSorted((a, b) => a.at.localeCompare(b.at))
    .map(({ change }) => (running += change));
  return Math.max(...counts);
}
