import type { ProjectBranch } from '../../../../shared/types/project';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { DeliveryState } from '../../../../shared/types/sessionGit';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { askGit } from './askGit';
import { checkedOutBranch } from './refs';

export interface WorktreeEntry {
  path: string;
  branch: string;
}

/** Without those that have no branch checked out. */
export async function listWorktrees(projectPath: string): Promise<WorktreeEntry[]> {
  try {
    const worktrees = await readWorktrees(projectPath);
    return worktrees.flatMap(({ path, branch }) => (branch ? { path, branch } : []));
  } catch (error) {
    throw new Error(`Failed to list worktrees: ${errorMessage(error)}`, { cause: error });
  }
}

export interface ListedWorktree {
  path: string;
  /** The commit that is checked out; absent in a bare repository. */
  head?: string;
  /** Absent on a detached HEAD. */
  branch?: string;
}

/** All of them; the first is the repository's own checkout. */
export async function readWorktrees(projectPath: string): Promise<ListedWorktree[]> {
  const output = await askGit(projectPath, ['worktree', 'list', '--porcelain']);
  return output
    .trimEnd()
    .split('\n\n')
    .map((record) => {
      const value = (name: string) =>
        record
          .split('\n')
          .find((line) => line.startsWith(`${name} `))
          ?.slice(name.length + 1);
      return {
        path: value('worktree') ?? '',
        head: value('HEAD'),
        branch: value('branch')?.replace('refs/heads/', ''),
      };
    });
}

/** The checkout that all worktrees of the repository hang on. Nobody but the user has made it. */
export async function getRepositoryCheckout(path: string): Promise<ListedWorktree> {
  const [checkout] = await readWorktrees(path);
  return checkout!;
}

export async function listBranches(projectPath: string, logger: LoggerLike): Promise<ProjectBranch[]> {
  try {
    const [output, worktrees] = await Promise.all([
      askGit(projectPath, ['branch']),
      listWorktrees(projectPath),
    ]);
    const checkedOut = new Set(worktrees.map(({ branch }) => branch));
    return parseBranchList(output)
      .map((branch) => ({ ...branch, hasWorktree: checkedOut.has(branch.name) }))
      .sort((a, b) => Number(b.hasWorktree) - Number(a.hasWorktree) || a.name.localeCompare(b.name));
  } catch (error) {
    logger.error('[WorktreeManager] Error listing branches:', { error: errorMessage(error) });
    return [];
  }
}

function parseBranchList(output: string): { name: string; isCurrent: boolean }[] {
  return output
    .split('\n')
    .map((line) => ({ name: line.replace(/^[*+]?\s*/, ''), isCurrent: line.startsWith('*') }))
    .filter(({ name }) => name !== '' && !name.includes(' ')); // "(HEAD detached at 1a2b3c4)" is no branch
}

/** Whatever the project has checked out is its main branch; no setting names one. */
export async function getProjectMainBranch(path: string): Promise<string> {
  let branch: string;
  try {
    branch = await checkedOutBranch(path);
  } catch (error) {
    const reason = errorMessage(error) || 'Unknown error';
    throw new Error(`Failed to get main branch for project at ${path}: ${reason}`, { cause: error });
  }
  if (branch) return branch;
  throw new Error(`Cannot determine main branch: repository at ${path} is in detached HEAD state`);
}

export async function getHeadCommit(worktreePath: string): Promise<string> {
  try {
    return (await askGit(worktreePath, ['rev-parse', 'HEAD'])).trim();
  } catch (error) {
    const reason = errorMessage(error) || 'Unknown error';
    throw new Error(`Failed to get HEAD commit for worktree at ${worktreePath}: ${reason}`, { cause: error });
  }
}

/** Whether the main branch has commits that the worktree lacks. */
export async function hasChangesToRebase(
  worktreePath: string,
  mainBranch: string,
  logger: LoggerLike,
): Promise<boolean> {
  try {
    return (await countCommits(worktreePath, `HEAD..${mainBranch}`)) > 0;
  } catch (error) {
    logger.error('[WorktreeManager] Error checking for changes to rebase:', { error: errorMessage(error) });
    return false;
  }
}

/**
 * How many commits were made in this worktree, by its reflog. That is local and expires, so 0 says only that
 * nothing is known.
 */
export async function countOwnCommitsFromReflog(worktreePath: string): Promise<number> {
  try {
    const subjects = await askGit(worktreePath, ['reflog', 'show', '--format=%gs', 'HEAD']);
    return subjects.split('\n').filter((subject) => /^commit[\s:]/.test(subject.trim())).length;
  } catch {
    return 0;
  }
}

export async function getBranchLandingState(
  worktreePath: string,
  mainBranch: string,
): Promise<Pick<DeliveryState, 'landed' | 'ownCommits'>> {
  const notOnMain = await countCommits(worktreePath, `${mainBranch}..HEAD`);
  if (notOnMain > 0) return { landed: false, ownCommits: notOnMain };
  // A branch that landed and one that never had a commit look the same from here.
  const ownCommits = await countOwnCommitsFromReflog(worktreePath);
  return { landed: ownCommits > 0, ownCommits };
}

/** The name of the main branch's remote-tracking branch, or null when there is none. */
export async function getOriginBranch(worktreePath: string, mainBranch: string): Promise<string | null> {
  try {
    const question = ['rev-parse', '--verify', '--quiet', `refs/remotes/origin/${mainBranch}`];
    await askGit(worktreePath, question);
    return `origin/${mainBranch}`;
  } catch {
    return null;
  }
}

async function countCommits(directory: string, range: string): Promise<number> {
  return Number(await askGit(directory, ['rev-list', '--count', END_OF_OPTIONS, range]));
}
