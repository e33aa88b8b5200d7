/*
 * Gathers what a session's work can be compared with: the default branch here, its copy from
 * origin, and the session's recorded branch point. The name of the default branch is settled
 * first, because both comparisons need it; the rest is then read side by side. A branch that
 * cannot be resolved or counted becomes null and leaves the others as they are.
 */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Session } from '../../../../shared/types/session';
import type { ComparedBranch, ComparisonBases } from '../../../../shared/types/sessionGit';
import { askGit, gitFoldersOf } from '../../services/git';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { resolveSessionDiffBaseRef } from '../sessionFileStats';

/** `findMainBranch` answers where the remote does not say which branch is its main one. */
export async function readComparisonBases(
  { worktreePath, baseCommit }: Pick<Session, 'worktreePath' | 'baseCommit'>,
  findMainBranch: () => Promise<string>,
): Promise<ComparisonBases> {
  const defaultBranch = (await remoteDefaultBranch(worktreePath)) ?? (await findMainBranch());
  const [localDefault, originDefault, fetchedAt, branchPoint] = await Promise.all([
    compareWith(worktreePath, defaultBranch),
    compareWith(worktreePath, `origin/${defaultBranch}`),
    getFetchedAt(worktreePath),
    resolveSessionDiffBaseRef(worktreePath, [baseCommit]),
  ]);
  return {
    defaultBranch,
    localDefault,
    originDefault: originDefault && { ...originDefault, fetchedAt },
    branchPoint: branchPoint ? { ref: branchPoint, shortSha: branchPoint.slice(0, 7) } : null,
  };
}

async function remoteDefaultBranch(worktreePath: string): Promise<string | null> {
  try {
    const head = await askGit(worktreePath, ['symbolic-ref', 'refs/remotes/origin/HEAD']);
    // Turns refs/remotes/origin/main into main; a clone that has no origin/HEAD ends in the catch.
    return head.trim().replace('refs/remotes/origin/', '');
  } catch {
    return null;
  }
}

async function compareWith(worktreePath: string, ref: string): Promise<ComparedBranch | null> {
  const commit = await resolveSessionDiffBaseRef(worktreePath, [ref]);
  const behind = commit && (await countBehind(worktreePath, commit));
  // Checks the type and not the truth of it, since 0 is a real answer: the session has all of that
  // branch.
  return typeof behind === 'number' ? { ref, behind } : null;
}

/** Takes a commit and no branch, which could move between the check and the count. */
async function countBehind(worktreePath: string, commit: string): Promise<number | null> {
  try {
    // Counts the commits that the other side has and HEAD lacks: with 3 new ones there and 5 here,
    // it is 3.
    const count = await askGit(worktreePath, ['rev-list', '--count', END_OF_OPTIONS, `HEAD..${commit}`]);
    return Number.parseInt(count, 10);
  } catch {
    return null;
  }
}

/** When the remote was last asked. Nobody asks it here. */
async function getFetchedAt(worktreePath: string): Promise<string | null> {
  const [folder = worktreePath] = gitFoldersOf(worktreePath);
  try {
    // Git writes this file at a fetch, so its time stands for the last one; without the file the
    // answer is null.
    return (await stat(join(folder, 'FETCH_HEAD'))).mtime.toISOString();
  } catch {
    return null;
  }
}
