import type { WorktreeDiff } from '../../../../shared/types/sessionGit';
import { noChanges } from '../../services/git/gitDiffParsers';
import type { GitDiffManager } from '../../services/gitDiffManager';

/** Diff and groups start at the same commit, even if a branch moves meanwhile. */
export async function readWorktreeDiff(
  gitDiffManager: GitDiffManager,
  worktreePath: string,
  resolvedBase: string | null,
  withoutText = false,
): Promise<WorktreeDiff> {
  const capture = async () => {
    if (withoutText) return { diff: '', stats: noChanges(), changedFiles: [] };
    return resolvedBase
      ? gitDiffManager.captureDiffAgainstRef(worktreePath, resolvedBase)
      : gitDiffManager.captureWorkingDirectoryDiff(worktreePath);
  };
  const [{ diff, stats, changedFiles }, entries, groups] = await Promise.all([
    capture(),
    gitDiffManager.getWorktreeStatus(worktreePath),
    gitDiffManager.getDiffGroups(worktreePath, resolvedBase),
  ]);
  return { diff, stats, changedFiles, resolvedBase, worktree: { entries, ...groups } };
}
