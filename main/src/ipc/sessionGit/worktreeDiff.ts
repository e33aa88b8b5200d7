/*
 * Collects a worktree's text diff, change counts, file groups and status entries into one answer,
 * reading them from git in parallel.
 */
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
    // Groups and status are still read in this case; the text, counts and file list come back
    // empty, so an empty changedFiles here does not mean an unchanged worktree.
    if (withoutText) return { diff: '', stats: noChanges(), changedFiles: [] };
    return resolvedBase
      ? gitDiffManager.captureDiffAgainstRef(worktreePath, resolvedBase)
      : gitDiffManager.captureWorkingDirectoryDiff(worktreePath);
  };
  // What takes longest begins first.
  const [{ diff, stats, changedFiles }, groups, entries] = await Promise.all([
    capture(),
    gitDiffManager.getDiffGroups(worktreePath, resolvedBase),
    gitDiffManager.getWorktreeStatus(worktreePath),
  ]);
  return { diff, stats, changedFiles, resolvedBase, worktree: { entries, ...groups } };
}
