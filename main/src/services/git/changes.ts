import type { GitDiffStats, WorktreeStatusEntry } from '../../../../shared/types/gitDiff';
import { END_OF_OPTIONS } from '../../utils/commandRunner';
import { askAboutFiles, askGit } from './askGit';
import { parseDiffStats, parseNamesZ, parseNumstatZ, parseStatusZ } from './gitDiffParsers';

export interface Changes {
  diff: string;
  changedFiles: string[];
  stats: GitDiffStats;
}

/**
 * The text, the names and the counts of one comparison. `command` is `diff` or `show` with what narrows it, such as
 * `--cached`; `revisions` are what it compares.
 */
export async function readChanges(
  worktreePath: string,
  command: readonly string[],
  ...revisions: string[]
): Promise<Changes> {
  const ask = (...format: string[]) =>
    askAboutFiles(worktreePath, [...command, ...format, END_OF_OPTIONS, ...revisions]);
  const [diff, counts, stat] = await Promise.all([
    ask('--no-ext-diff', '--no-textconv'),
    ask('--numstat', '-z'), // `--name-only` would list files that were only touched
    ask('--stat'),
  ]);
  return { diff, changedFiles: parseNumstatZ(counts).files, stats: parseDiffStats(stat) };
}

/** Every changed file by itself, also those inside a new folder. */
export async function getWorktreeStatus(worktreePath: string): Promise<WorktreeStatusEntry[]> {
  return parseStatusZ(await askAboutFiles(worktreePath, ['status', '--porcelain=v1', '-z', '-uall']));
}

/** Relative to the worktree and as they are on disk. */
export async function listUntrackedFiles(worktreePath: string): Promise<string[]> {
  return parseNamesZ(await askGit(worktreePath, ['ls-files', '--others', '--exclude-standard', '-z']));
}
