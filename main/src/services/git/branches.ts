/*
 * Deletes and creates branches so that a repeated call succeeds: a branch that is already gone, or
 * already there, counts as done. Both functions tell these cases from real failures by the text of
 * git's error, and throw the rest with the original error as its cause.
 */
import type { LoggerLike } from '../../../../shared/types/seams';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askGit, gitErrorText } from './askGit';

const ALREADY_DELETED = ['not found', "Can't find", 'does not exist'];

export async function deleteBranch(
  projectPath: string,
  branch: string,
  isForced: boolean,
  logger: LoggerLike,
): Promise<void> {
  try {
    // `-d` refuses a branch whose commits are not merged, while `-D` drops them with it.
    await askGit(projectPath, ['branch', isForced ? '-D' : '-d', END_OF_OPTIONS, branch]);
  } catch (error) {
    const reason = gitErrorText(error);
    if (!ALREADY_DELETED.some((phrase) => reason.includes(phrase))) {
      throw new Error(`Failed to delete branch ${branch}: ${reason}`, { cause: error });
    }
    logger.info(`Branch ${branch} already deleted or doesn't exist, skipping...`);
  }
}

/** A branch that exists stays where it is: it may hold work that was integrated before a restart. */
export async function createBranchRef(
  projectPath: string,
  branch: string,
  baseBranch: string,
): Promise<{ sha: string }> {
  try {
    await askGit(projectPath, ['branch', END_OF_OPTIONS, branch, baseBranch]);
  } catch (error) {
    const reason = gitErrorText(error);
    if (!reason.includes('already exists')) {
      throw new Error(`Failed to create branch ${branch}: ${reason}`, { cause: error });
    }
  }
  // Asks for the branch and not for `baseBranch`, because one that existed before may point to
  // another commit.
  const sha = await askGit(projectPath, ['rev-parse', '--verify', END_OF_OPTIONS, branch]);
  return { sha: sha.trim() };
}
