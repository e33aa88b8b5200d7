import { realpathSync } from 'node:fs';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askGit, askGitWhether } from './askGit';

/** The full id of the commit that `ref` names, or null. Never rejects. */
export async function resolveGitRefToSha(
  worktreePath: string,
  ref: string | null | undefined,
): Promise<string | null> {
  if (!ref) return null;
  try {
    return await commitOf(worktreePath, ref);
  } catch {
    return null; // an unknown ref, no commit yet, or no repository
  }
}

/** Asking for a commit matters: git takes any forty hex digits for an object, whether it exists or not. */
export async function commitOf(directory: string, ref: string): Promise<string> {
  return (await askGit(directory, ['rev-parse', '--verify', END_OF_OPTIONS, `${ref}^{commit}`])).trim();
}

/** The branch that is checked out, or "" on a detached HEAD. */
export async function checkedOutBranch(directory: string): Promise<string> {
  return (await askGit(directory, ['branch', '--show-current'])).trim();
}

export function branchExists(directory: string, branch: string): Promise<boolean> {
  return askGitWhether(directory, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`]);
}

/** True when `descendant` already holds every commit of `ancestor`. */
export function isAncestor(directory: string, ancestor: string, descendant: string): Promise<boolean> {
  const question = ['merge-base', '--is-ancestor', END_OF_OPTIONS, ancestor, descendant];
  return askGitWhether(directory, question);
}

/**
 * Whether a repository or worktree has its root here. A removed worktree can leave a plain folder inside the
 * project, where git answers for the project, and a write would go there.
 */
export async function isRepositoryRoot(directory: string): Promise<boolean> {
  try {
    const root = (await askGit(directory, ['rev-parse', '--show-toplevel'])).replace(/\r?\n$/, '');
    return root !== '' && realpathSync.native(root) === realpathSync.native(directory);
  } catch {
    return false;
  }
}
