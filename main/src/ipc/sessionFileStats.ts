import type { SessionFileStats } from '../../../shared/types/sessionStatistics';
import { resolveGitRefToSha } from '../services/git';
import type { GitDiffManager } from '../services/gitDiffManager';

/** The commit of the first candidate that names one in the worktree's repository, or null. Never rejects. */
export async function resolveSessionDiffBaseRef(
  worktreePath: string,
  candidates: readonly (string | null | undefined)[],
): Promise<string | null> {
  for (const candidate of candidates) {
    const commit = await resolveGitRefToSha(worktreePath, candidate);
    if (commit) return commit;
  }
  return null;
}

/**
 * What changed since the session's branch point. `findFallbackRef` is asked only where that commit is gone. Null,
 * never zeros, when there is nothing to compare with or git gives no answer.
 */
export async function computeSessionFileStats(
  gitDiffManager: Pick<GitDiffManager, 'getDiffStatsAgainstRef'>,
  worktreePath: string,
  baseCommit: string | null | undefined,
  findFallbackRef: () => Promise<string | null>,
): Promise<SessionFileStats | null> {
  try {
    const base =
      (await resolveSessionDiffBaseRef(worktreePath, [baseCommit])) ??
      (await resolveSessionDiffBaseRef(worktreePath, [await findFallbackRef()]));
    if (!base) return null;
    const { stats, changedFiles } = await gitDiffManager.getDiffStatsAgainstRef(worktreePath, base);
    return {
      totalFilesChanged: stats.filesChanged,
      totalLinesAdded: stats.additions,
      totalLinesDeleted: stats.deletions,
      filesModified: changedFiles,
    };
  } catch {
    return null; // what the turns have reported answers instead
  }
}
