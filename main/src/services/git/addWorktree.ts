import { existsSync, lstatSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, sep } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { END_OF_OPTIONS, RunFailure } from '../../utils/commandRunner';
import { isWithin } from '../../utils/isWithin';
import { askGit, gitErrorText } from './askGit';
import { branchExists, checkedOutBranch, commitOf, isRepositoryRoot } from './refs';

export interface WorktreeStart {
  baseBranch?: string;
  /** The exact commit to start from. The branch must be new then. */
  baseCommittish?: string;
}

export interface CreatedWorktree {
  worktreePath: string;
  branch: string;
  /** Where a new branch starts. Absent when the branch existed before: it keeps its own commits. */
  baseCommit?: string;
  baseBranch?: string;
}

/** Git's own refusals end with this status. */
const GIT_REFUSED = 128;

export async function addWorktree(
  projectPath: string,
  worktreePath: string,
  branch: string,
  start: WorktreeStart,
  logger: LoggerLike,
): Promise<CreatedWorktree> {
  await refuseLinkOfRepository(projectPath, worktreePath);
  const isPinned = Boolean(start.baseCommittish);
  if (!isPinned && (await branchExists(projectPath, branch))) {
    await checkOut(projectPath, worktreePath, branch, logger);
    return { worktreePath, branch };
  }

  const baseBranch = start.baseBranch || (await checkedOutBranch(projectPath)) || undefined;
  const baseCommit = await createBranch(projectPath, branch, start);
  try {
    await checkOut(projectPath, worktreePath, branch, logger);
  } catch (error) {
    // A half-made worktree may still hold it. What went wrong is said below.
    await askGit(projectPath, ['branch', '-D', END_OF_OPTIONS, branch]).catch(() => {});
    throw error;
  }
  return { worktreePath, branch, baseCommit, baseBranch };
}

/** The place that `name` has in `folder`. Names come from people and may hold slashes, but never lead out. */
export function placeBelow(folder: string, name: string): string {
  const place = join(folder, name);
  const way = relative(folder, place);
  if (way === '' || way.split(sep)[0] === '..' || isAbsolute(way)) {
    throw new Error(`"${name}" cannot name a worktree: it would not lie in ${folder}.`);
  }
  return place;
}

/** The same for a new worktree. In another one it would count as a part of that, and go with it. */
export function newPlaceBelow(folder: string, name: string): string {
  const place = placeBelow(folder, name);
  for (let around = dirname(place); relative(folder, around) !== ''; around = dirname(around)) {
    if (existsSync(join(around, '.git'))) {
      throw new Error(`"${name}" would lie in the worktree ${around}. Choose another name.`);
    }
  }
  return place;
}

/**
 * A link that came with a clone puts our copy of its files wherever its authors like: among the user's own skills, say,
 * where every agent reads them. Links that the user has made there stay in use.
 */
async function refuseLinkOfRepository(projectPath: string, worktreePath: string): Promise<void> {
  for (let folder = dirname(worktreePath); isWithin(folder, projectPath); folder = dirname(folder)) {
    if (folder === projectPath) return;
    if (!lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) continue;
    if (await askGit(projectPath, ['--literal-pathspecs', 'ls-files', '--', relative(projectPath, folder)])) {
      throw new Error(`${folder} is a link that came with the repository. No worktree is made behind it.`);
    }
  }
}

/**
 * Git refuses a branch that exists. `worktree add -b` would do both steps, but it hands the name to `git branch`
 * as it is, where one like "-D" deletes a branch.
 */
async function createBranch(projectPath: string, branch: string, start: WorktreeStart): Promise<string> {
  const base = start.baseCommittish || start.baseBranch || 'HEAD';
  try {
    const commit = await commitOf(projectPath, base);
    // A branch that tracked its base would be pushed there.
    await askGit(projectPath, ['branch', '--no-track', END_OF_OPTIONS, branch, commit]);
    return commit;
  } catch (error) {
    throw new Error(`Failed to create branch ${branch} at ${base}: ${gitErrorText(error)}`, { cause: error });
  }
}

async function checkOut(
  projectPath: string,
  worktreePath: string,
  branch: string,
  logger: LoggerLike,
): Promise<void> {
  if (!existsSync(worktreePath)) await forgetMissingWorktree(projectPath, worktreePath);
  try {
    await askGit(projectPath, ['worktree', 'add', END_OF_OPTIONS, worktreePath, branch]);
  } catch (error) {
    const isHookFailure = error instanceof RunFailure && Number(error.code) > 0 && error.code !== GIT_REFUSED;
    if (!isHookFailure || !(await isRepositoryRoot(worktreePath))) {
      throw new Error(`Failed to create worktree ${worktreePath}: ${gitErrorText(error)}`, { cause: error });
    }
    // The user's post-checkout hook runs last, when the worktree stands.
    logger.warn(`[WorktreeManager] The post-checkout hook failed in ${worktreePath}`, {
      error: gitErrorText(error),
    });
  }
}

/** Git adds no worktree at a path that it still lists. A prune would forget the user's other missing ones too. */
async function forgetMissingWorktree(projectPath: string, worktreePath: string): Promise<void> {
  try {
    await askGit(projectPath, ['worktree', 'remove', '--force', END_OF_OPTIONS, worktreePath]);
  } catch {
    // It is not listed, which is the usual case.
  }
}
