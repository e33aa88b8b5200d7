/*
 * Commits everything in a worktree, new files included, and gives git's refusal back as text.
 */
import { askGit, gitErrorText, listConflictedFiles } from '../../services/git';
import { committingEnv } from '../../services/git/ownPrograms';
import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';

/** Answers why there is no commit, or nothing. */
export async function commitAll(worktreePath: string, message: string): Promise<string | undefined> {
  // Has to come before `add --all`, since staging a conflicted file marks it as resolved.
  const conflicted = await listConflictedFiles(worktreePath);
  if (conflicted.length > 0) return `Resolve the conflicts first: ${conflicted.join(', ')}`;
  if (!message.trim()) return 'The commit needs a message';
  try {
    await askGit(worktreePath, ['add', '--all'], { env: committingEnv(worktreePath) });
    const identity = await gitIdentityFallbackArgs(worktreePath);
    await askGit(worktreePath, [...identity, 'commit', '-m', message], { env: committingEnv(worktreePath) });
    return undefined;
  } catch (error) {
    // Whatever was staged before the failure stays staged.
    return gitErrorText(error);
  }
}
