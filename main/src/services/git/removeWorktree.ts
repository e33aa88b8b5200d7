import type { LoggerLike } from '../../../../shared/types/seams';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { askGit, gitErrorText } from './askGit';

export interface WorktreeCleanup {
  /** Ends the agent brokers that worked in the tree. */
  codexBrokerReaper?: { reapForWorktree(worktreePath: string): unknown };
  diskUsageInvalidator?: { invalidate(worktreePath: string): unknown };
  logger: LoggerLike;
}

const ALREADY_GONE = ['is not a working tree', 'does not exist', 'No such file or directory'];

/** Discards whatever is in the worktree. Its branch stays. */
export async function removeWorktree(
  cleanup: WorktreeCleanup,
  projectPath: string,
  worktreePath: string,
): Promise<void> {
  try {
    await askGit(projectPath, ['worktree', 'remove', '--force', END_OF_OPTIONS, worktreePath]);
  } catch (error) {
    const reason = gitErrorText(error);
    if (!ALREADY_GONE.some((phrase) => reason.includes(phrase))) {
      throw new Error(`Failed to remove worktree: ${reason}`, { cause: error });
    }
    cleanup.logger.info(`Worktree ${worktreePath} already removed or doesn't exist, skipping...`);
  }
  await reapCodexBrokers(cleanup, worktreePath); // they outlive a folder that was deleted by hand
  await invalidateDiskUsage(cleanup, worktreePath);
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
