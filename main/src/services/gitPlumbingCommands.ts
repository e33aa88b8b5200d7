/**
 * Fast questions to git for paths that ask often. A run that did not finish is never reported as a clean or empty
 * answer, so that callers can keep what they knew; git's own refusal is.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { GitDiffStats } from '../../../shared/types/gitDiff';
import { END_OF_OPTIONS, RunFailure, type RunOptions, runGit } from '../utils/commandRunner';
import { askAboutFiles } from './git';
import { noChanges, parseNumstat, parseStatusZ } from './git/gitDiffParsers';
import { gitEnvIn, readingEnv } from './git/ownPrograms';

export interface AheadBehind {
  /** Commits that the base lacks. */
  ahead: number;
  /** Commits of the base that are missing here. */
  behind: number;
}

export interface WorkingDirectoryStatus {
  hasModified: boolean;
  hasStaged: boolean;
  hasUntracked: boolean;
  hasConflicts: boolean;
}

/** Git did not run to its end, so nothing is known. */
export class GitOperationalError extends Error {
  override readonly name = 'GitOperationalError';
}

export function fastCheckWorkingDirectory(
  cwd: string,
  options?: RunOptions,
): Promise<WorkingDirectoryStatus> {
  const clean = { hasModified: false, hasStaged: false, hasUntracked: false, hasConflicts: false };
  return answer('git status', ['status', '--porcelain=v1', '-z'], cwd, options, clean, (output) => {
    const entries = parseStatusZ(output);
    return {
      hasModified: entries.some(({ unstaged }) => unstaged),
      hasStaged: entries.some(({ staged }) => staged),
      hasUntracked: entries.some(({ untracked }) => untracked),
      hasConflicts: entries.some(({ conflicted }) => conflicted),
    };
  });
}

export function fastGetAheadBehind(
  cwd: string,
  baseBranch: string,
  options?: RunOptions,
): Promise<AheadBehind> {
  const question = ['rev-list', '--left-right', '--count', END_OF_OPTIONS, `${baseBranch}...HEAD`];
  return answer('git rev-list', question, cwd, options, { ahead: 0, behind: 0 }, (output) => {
    const [behind = 0, ahead = 0] = output.split('\t').map((count) => Number.parseInt(count, 10) || 0);
    return { ahead, behind };
  });
}

/** Edits of tracked files that are not staged. */
export function fastGetDiffStats(cwd: string, options?: RunOptions): Promise<GitDiffStats> {
  const question = ['diff', '--numstat'];
  return answer('git diff --numstat', question, cwd, options, noChanges(), (output) => {
    const { files, ...lines } = parseNumstat(output);
    return { ...lines, filesChanged: files.length };
  });
}

/** Blocks until git has answered. Every failure counts as modified. */
export function isPathModified(cwd: string, path: string): boolean {
  if (!directoryExists(cwd)) return false;
  try {
    runGit(cwd, ['diff-files', '--quiet', '--ignore-submodules', '--', path], { env: readingEnv(cwd) });
    return false;
  } catch {
    return true;
  }
}

/** Blocks until git has answered: the branch, the short id of a detached HEAD, or null. */
export function getCurrentBranch(cwd: string): string | null {
  if (!directoryExists(cwd)) return null;
  for (const question of [
    ['symbolic-ref', '--short', 'HEAD'],
    ['rev-parse', '--short', 'HEAD'],
  ]) {
    try {
      return runGit(cwd, question, { env: gitEnvIn(cwd) }).trim();
    } catch {
      // A detached HEAD has no name, and a folder outside a repository neither.
    }
  }
  return null;
}

/** Sees only rebases of a main checkout: in a linked worktree `.git` is a file. */
export function isRebasing(cwd: string): boolean {
  if (!directoryExists(cwd)) return false;
  return ['rebase-merge', 'rebase-apply'].some((folder) => existsSync(join(cwd, '.git', folder)));
}

/** Whether git was ended early or never started. An exit status of its own is an answer, if not a good one. */
export function isOperationalFailure(error: unknown): boolean {
  return (
    error instanceof RunFailure && (error.killed || error.signal !== '' || typeof error.code !== 'number')
  );
}

async function answer<Answer>(
  command: string,
  question: readonly string[],
  cwd: string,
  options: RunOptions | undefined,
  neutral: Answer,
  read: (output: string) => Answer,
): Promise<Answer> {
  if (!directoryExists(cwd)) return neutral;
  try {
    return read(await askAboutFiles(cwd, question, options));
  } catch (error) {
    if (!(error instanceof RunFailure)) throw error; // the caller called it off
    if (isOperationalFailure(error)) {
      throw new GitOperationalError(`${command} failed operationally in ${cwd}`, { cause: error });
    }
    return neutral;
  }
}

function directoryExists(cwd: string): boolean {
  if (existsSync(cwd)) return true;
  console.warn(`[GitPlumbing] Directory does not exist: ${cwd}`);
  return false;
}
