import { existsSync, realpathSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { END_OF_OPTIONS, RunFailure } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { isWithin } from '../../utils/isWithin';
import { askGit, gitErrorText } from './askGit';
import { commitLeftWork } from './commitLeftWork';
import { type BegunRemoval, markBegunRemoval } from './cutOffWork';
import { type ListedWorktree, readWorktrees } from './worktreeReads';

export interface WorktreeCleanup {
  /** Ends the agent brokers that worked in the tree. */
  codexBrokerReaper?: { reapForWorktree(worktreePath: string): unknown };
  diskUsageInvalidator?: { invalidate(worktreePath: string): unknown };
  logger: LoggerLike;
}

const ALREADY_GONE = ['is not a working tree', 'does not exist', 'No such file or directory'];

/** Discards whatever is in the worktree, unless it is to join the branch first. That stays. */
export async function removeWorktree(
  cleanup: WorktreeCleanup,
  projectPath: string,
  { worktreePath, leftWork }: BegunRemoval,
): Promise<void> {
  const begun = markBegunRemoval({ worktreePath, leftWork });
  const giveUp = (error: unknown): never => {
    // A git that was stopped goes on at the next start. What we or git refuse stays.
    const wasStopped = error instanceof RunFailure && error.signal !== '';
    if (begun && !wasStopped) rmSync(begun, { force: true });
    throw new Error(`Failed to remove worktree: ${gitErrorText(error)}`, { cause: error });
  };
  if (leftWork !== undefined) {
    await commitLeftWork(worktreePath, leftWork).catch(giveUp);
    markBegunRemoval({ worktreePath }); // from now on files are missing that nobody has deleted
  }
  try {
    if (existsSync(worktreePath)) await prepareRemoval(cleanup.logger, projectPath, worktreePath);
    await askGit(projectPath, ['worktree', 'remove', '--force', END_OF_OPTIONS, worktreePath]);
  } catch (error) {
    const reason = gitErrorText(error);
    if (!ALREADY_GONE.some((phrase) => reason.includes(phrase))) giveUp(error);
    cleanup.logger.info(`Worktree ${worktreePath} already removed or doesn't exist, skipping...`);
  }
  await reapCodexBrokers(cleanup, worktreePath); // they outlive a folder that was deleted by hand
  await invalidateDiskUsage(cleanup, worktreePath);
}

/**
 * Git would delete a worktree that lies in this one, and forget commits that were made here without a branch. The one
 * is refused, the others get a branch. A worktree without its link to the repository git would leave where it is.
 */
async function prepareRemoval(logger: LoggerLike, projectPath: string, worktreePath: string): Promise<void> {
  const place = realpathSync.native(worktreePath);
  const worktrees = (await readWorktrees(projectPath)).map((tree) => ({ ...tree, path: resolve(tree.path) }));
  const inner = worktrees.find(({ path }) => path !== place && isWithin(path, place) && existsSync(path));
  if (inner) throw new Error(`the worktree ${inner.path} lies in it`);

  const [, ...linked] = worktrees; // the first is the repository's own
  const worktree = linked.find(({ path }) => path === place);
  if (!worktree) return;
  await keepCommits(logger, projectPath, worktree);
  if (!existsSync(join(place, '.git'))) await rm(place, { recursive: true, force: true });
}

async function keepCommits(
  logger: LoggerLike,
  projectPath: string,
  { path, head, branch }: ListedWorktree,
): Promise<void> {
  if (!head || branch) return;
  const question = ['rev-list', '--max-count=1', head, '--not', '--branches', '--tags', '--remotes'];
  if (!(await askGit(projectPath, question))) return;
  const keeper = `halvoran/kept/${head.slice(0, 12)}`;
  await askGit(projectPath, ['branch', '--no-track', keeper, head]);
  logger.info(`[WorktreeManager] What ${path} had committed without a branch is on ${keeper}`);
}

async function reapCodexBrokers(cleanup: WorktreeCleanup, worktreePath: string): Promise<void> {
  try {
    await cleanup.codexBrokerReaper?.reapForWorktree(worktreePath);
  } catch (error) {
    cleanup.logger.warn(`[WorktreeManager] Codex broker reap failed for ${worktreePath}:`, {
      error: errorMessage(error),
    });
  }
}

export async function invalidateDiskUsage(cleanup: WorktreeCleanup, worktreePath: string): Promise<void> {
  try {
    await cleanup.diskUsageInvalidator?.invalidate(worktreePath);
  } catch (error) {
    cleanup.logger.warn(`[WorktreeManager] Disk-usage invalidation failed for ${worktreePath}:`, {
      error: errorMessage(error),
    });
  }
}
