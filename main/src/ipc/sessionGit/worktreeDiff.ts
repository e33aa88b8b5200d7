import type { WorktreeDiff } from '../../../../shared/types/sessionGit';
import type { GitDiffManager } from '../../services/gitDiffManager';

/** Diff and groups start at the same commit, even if a branch moves meanwhile. */
export async function readWorktreeDiff(
  gitDiffManager: GitDiffManager,
  worktreePath: string,
  resolvedBase: string | null,
): Promise<WorktreeDiff> {
  const [{ diff, stats, changedFiles }, entries, groups] = await Promise.all([
    resolvedBase
      ? gitDiffManager.captureDiffAgainstRef(worktreePath, resolvedBase)
      : gitDiffManager.captureWorkingDirectoryDiff(worktreePath),
    gitDiffManager.getWorktreeStatus(worktreePath),
    gitDiffManager.getDiffGroups(worktreePath, resolvedBase),
  ]);
  return { diff, stats, changedFiles, resolvedBase, worktree: { entries, ...groups } };
}
