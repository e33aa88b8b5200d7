import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { END_OF_OPTIONS, type RunOptions, runGitExit } from '../../utils/commandRunner';
import { askGit, askGitWhether, withGitEnv } from './askGit';
import { gitFoldersAt, textOf } from './gitFolders';

/** What git puts in place of the branch where it keeps its refs in a table. */
const NOT_IN_FILES = '.invalid';

/** The full id of the commit that `ref` names, or null. Never rejects. */
export async function resolveGitRefToSha(
  worktreePath: string,
  ref: string | null | undefined,
): Promise<string | null> {
  if (!ref) return null;
  return findCommit(worktreePath, ref).catch(() => null);
}

/** The same, but null says that the repository has no such commit. Rejects when git cannot tell. */
export async function findCommit(
  directory: string,
  ref: string,
  options?: RunOptions,
): Promise<string | null> {
  // Asking for a commit matters: git takes any forty hex digits for an object, whether it exists or not.
  const question = ['rev-parse', '--verify', '--quiet', END_OF_OPTIONS, `${ref}^{commit}`];
  const { exitCode, stdout, stderr } = await runGitExit(directory, question, withGitEnv(directory, options));
  if (exitCode > 1) throw new Error(stderr.trim());
  return exitCode === 0 ? stdout.trim() : null;
}

export async function commitOf(directory: string, ref: string, options?: RunOptions): Promise<string> {
  const commit = await findCommit(directory, ref, options);
  if (!commit) throw new Error(`"${ref}" names no commit.`);
  return commit;
}

/** The id of a folder without files. It depends on the repository's kind of hash. */
export async function emptyTree(directory: string): Promise<string> {
  return (await askGit(directory, ['hash-object', '-t', 'tree', '--stdin'])).trim();
}

/** The branch that is checked out, or "" on a detached HEAD. */
export async function checkedOutBranch(directory: string): Promise<string> {
  const [folder = ''] = gitFoldersAt(directory);
  const branch = textOf(join(folder, 'HEAD'))?.match(/^ref: refs\/heads\/(.+)\n$/)?.[1];
  if (branch && branch !== NOT_IN_FILES) return branch;
  return (await askGit(directory, ['branch', '--show-current'])).trim();
}

export function branchExists(directory: string, branch: string): Promise<boolean> {
  return askGitWhether(directory, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`]);
}

/** One of exactly this name, or with it as its folder: git keeps no `feature` beside a `feature/login`. */
export async function hasBranchesAt(directory: string, name: string): Promise<boolean> {
  return (await askGit(directory, ['for-each-ref', '--count=1', `refs/heads/${name}`])) !== '';
}

/** True when `descendant` already holds every commit of `ancestor`. */
export function isAncestor(directory: string, ancestor: string, descendant: string): Promise<boolean> {
  const question = ['merge-base', '--is-ancestor', END_OF_OPTIONS, ancestor, descendant];
  return askGitWhether(directory, question);
}

/** Whether a repository or worktree has its root here. */
export async function isRepositoryRoot(directory: string): Promise<boolean> {
  try {
    return (await rootAround(directory)) === realpathSync.native(directory);
  } catch {
    return false;
  }
}

/** The repository whose files lie in the folder; undefined also where that repository leaves the folder alone. */
export async function repositoryAround(directory: string): Promise<string | undefined> {
  try {
    const root = await rootAround(directory);
    return (await askGitWhether(directory, ['check-ignore', '--quiet', '.'])) ? undefined : root;
  } catch {
    return undefined;
  }
}

/**
 * Whether git would work on another folder than this one. A removed worktree can leave a plain folder inside the
 * project, where git answers for the project, and a write would go there. False when git gives no answer.
 */
export async function isPartOfOtherCheckout(directory: string): Promise<boolean> {
  try {
    return (await rootAround(directory)) !== realpathSync.native(directory);
  } catch {
    return false;
  }
}

async function rootAround(directory: string): Promise<string> {
  const root = (await askGit(directory, ['rev-parse', '--show-toplevel'])).replace(/\r?\n$/, '');
  return realpathSync.native(root); // fails for "", which a bare repository gives
}
