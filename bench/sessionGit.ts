/** What the numbers on a session's card cost, which the page asks for again every few seconds. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database';
import { createSessionOps } from '../main/src/ipc/sessionOps';
import { makeLoggerLike } from '../main/src/orchestrator/loggerLike';
import { GitDiffManager } from '../main/src/services/gitDiffManager';
import { SessionManager } from '../main/src/services/sessionManager';
import { WorktreeManager } from '../main/src/services/worktreeManager';
import { runGitAsync } from '../main/src/utils/commandRunner';
import { SessionValidator } from '../main/src/utils/sessionValidation';
import { shellPathKnown } from '../main/src/utils/shellPath';
import { median, report, timeAsync } from './tools/measure';

const CHANGED_FILES = 2_000;

/**
 * Debug lines are silenced, so writing them costs the measured calls nothing.
 */
const logger = { ...makeLoggerLike(), debug: () => {} };
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const project = join(folder, 'project');
const databaseService = new DatabaseService(join(folder, 'sessions.db'), logger);
try {
  // This is awaited before any round, so the wait for it is not in the times.
  await shellPathKnown();
  databaseService.initialize();
  await measureStatistics();
} finally {
  // The database lies inside the folder, so it is closed before the folder goes.
  databaseService.close();
  rmSync(folder, { recursive: true, force: true });
}

async function measureStatistics(): Promise<void> {
  // The repository, the worktree and the session are all made here, ahead of the first timed
  // round.
  const { sessionId, worktreePath, ops } = await changedSession();
  const ours: number[] = [];
  const bare: number[] = [];
  // In turns, so that a busy moment of the machine meets both.
  for (let round = 0; round < 15; round += 1) {
    ours.push(
      await timeAsync(async () => {
        const answer = await ops.getStatistics({ sessionId });
        // A failed answer makes count false and missing data makes it undefined. Neither equals
        // 2,000, so a quick but wrong answer ends the benchmark instead of passing for a good
        // time.
        const count = answer.success && answer.data?.files.totalFilesChanged;
        if (count !== CHANGED_FILES) throw new Error(`${count} files counted`);
      }),
    );
    // Nothing in the worktree is staged, so comparing with the index, as git does here without
    // HEAD, still finds every rewritten file.
    bare.push(await timeAsync(() => runGitAsync(worktreePath, ['diff', '--numstat'])));
  }
  const what = `statistics of a session with ${CHANGED_FILES} changed files, against git diff --numstat`;
  report(what, median(ours), median(bare), 3);
}

/**
 * The order matters: the old texts are committed first, then the worktree is made from that
 * commit, and only then do the new texts go into the worktree. The project folder itself keeps the
 * old ones.
 */
async function changedSession() {
  mkdirSync(project);
  git('init', '--quiet', '--initial-branch=main');
  writeFiles(project, 'old');
  git('add', '.');
  // Name and address are given for this one command, so the commit does not depend on the git
  // settings of the machine.
  git('-c', 'user.name=Bench', '-c', 'user.email=bench@example.com', 'commit', '--quiet', '-m', 'Start');

  const sessionManager = new SessionManager(databaseService, { logger });
  const worktreeManager = new WorktreeManager({ logger });
  const { id: projectId } = databaseService.createProject('Bench', project);
  const { worktreePath, baseCommit } = await worktreeManager.createWorktree(project, 'changed');
  const session = await sessionManager.createSession({
    name: 'Changed',
    worktreeName: 'changed',
    worktreePath,
    projectId,
    baseCommit,
  });
  // These files overwrite the checked out ones under the same names and stay uncommitted, which
  // makes them changes and not additions.
  writeFiles(worktreePath, 'new');

  const ops = createSessionOps({
    databaseService,
    sessionManager,
    worktreeManager,
    sessionValidator: new SessionValidator({ getSession: () => undefined, getPanel: () => undefined }),
    configManager: { isSessionSummaryEnabled: () => false },
    gitDiffManager: new GitDiffManager(logger),
    archiveProgressManager: { getActiveTasks: () => [] },
    dispatchFacade: { listBackgroundCommands: () => [] },
    getBlockedRunIds: () => new Set(),
    logger,
  });
  return { sessionId: session.id, worktreePath, ops };
}

function writeFiles(where: string, word: string): void {
  for (let file = 0; file < CHANGED_FILES; file += 1) {
    const lines = Array.from(
      { length: 40 },
      (_, line) => `${line % 10 ? 'line' : word} ${line} of ${file}\n`,
    );
    writeFileSync(join(where, `${file}.txt`), lines.join(''));
  }
}

function git(...args: string[]): void {
  // A failing git command throws here and ends the benchmark, so no round runs on a half-made
  // repository.
  execFileSync('git', args, { cwd: project });
}
