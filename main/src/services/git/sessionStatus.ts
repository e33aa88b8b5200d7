import type { GitStatus, GitStatusState } from '../../../../shared/types/gitDiff';
import { fastCheckWorkingDirectory, fastGetAheadBehind, fastGetDiffStats } from '../gitPlumbingCommands';
import { noChanges } from './gitDiffParsers';
import { commitOf } from './refs';

/** A stuck network drive must not hold up the status of every other session. */
const TIMEOUT_MS = 30_000;

/** Runs one git at a time, so that whoever limits these reads limits the processes too. */
export async function readGitStatus(
  worktreePath: string,
  projectPath: string,
  signal: AbortSignal,
): Promise<GitStatus> {
  const options = { signal, timeout: TIMEOUT_MS };
  const main = await commitOf(projectPath, 'HEAD', options); // the main branch is what the project has checked out
  const { hasModified, hasStaged, hasUntracked, hasConflicts } = await fastCheckWorkingDirectory(
    worktreePath,
    options,
  );
  const status = {
    hasUncommittedChanges: hasModified || hasStaged || hasConflicts,
    hasUntrackedFiles: hasUntracked,
    hasConflicts,
    ...(await fastGetAheadBehind(worktreePath, main, options)),
    ...(hasModified || hasConflicts ? await fastGetDiffStats(worktreePath, options) : noChanges()),
  };
  return { state: stateOf(status), ...status };
}

function stateOf(status: Omit<GitStatus, 'state'>): GitStatusState {
  if (status.hasConflicts) return 'conflicted';
  if (status.hasUncommittedChanges) return 'modified';
  if (status.hasUntrackedFiles) return 'untracked';
  if (status.ahead > 0) return status.behind > 0 ? 'diverged' : 'ahead';
  return status.behind > 0 ? 'behind' : 'clean';
}
