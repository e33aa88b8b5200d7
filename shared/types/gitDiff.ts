/** What the program knows about the changes in a worktree, as the main process reads it and the page shows it. */

export interface GitDiffStats {
  additions: number;
  deletions: number;
  filesChanged: number;
}

export interface GitDiffResult {
  /** A unified diff, or "" when nothing changed or git could not say. */
  diff: string;
  stats: GitDiffStats;
  /** Relative to the worktree; tracked files first. */
  changedFiles: string[];
  /** Where the comparison starts. Rows with the same start are cumulative: the last of them holds all. */
  beforeHash?: string;
  /** Absent when the comparison ends at the files on disk. */
  afterHash?: string;
}

export interface DiffStatsAgainstRef {
  stats: GitDiffStats;
  changedFiles: string[];
}

/** In the order in which they are shown. */
export const DIFF_SCOPES = ['unstaged', 'staged', 'untracked', 'committed'] as const;
export type DiffScope = (typeof DIFF_SCOPES)[number];

export interface LineCounts {
  additions: number;
  deletions: number;
}

/** Of one file. */
export interface FileCounts extends LineCounts {
  /** Set for a new file whose last row is only what follows its last line break. */
  hasEmptyLastRow?: true;
}

/** The same file may be in several groups, with other numbers in each. */
export interface DiffGroup extends LineCounts {
  scope: DiffScope;
  files: string[];
  /** By path. An untracked file that is not read has no entry. */
  fileStats: Record<string, FileCounts>;
}

export interface DiffGroupsResult {
  /** One for each scope, in the order of DIFF_SCOPES. */
  groups: DiffGroup[];
  /** True when there is nothing to compare the commits with. */
  committedUnavailable: boolean;
}

/** Flags and not one state: a file that was staged and edited again is both. */
export interface WorktreeStatusEntry {
  path: string;
  /** The name before a rename or copy. */
  oldPath?: string;
  staged: boolean;
  unstaged: boolean;
  untracked: boolean;
  conflicted: boolean;
}

export interface CommitHistoryEntry {
  hash: string;
  /** The first line only. */
  message: string;
  author: string;
  /** ISO 8601 with the author's time zone. */
  date: string;
  stats: GitDiffStats;
}

/** Ordered by what the user should see first. */
export type GitStatusState =
  | 'conflicted'
  | 'modified'
  /** Only files that git does not know yet. */
  | 'untracked'
  | 'diverged'
  | 'ahead'
  | 'behind'
  | 'clean';

/** How a session's worktree stands, also towards the project's main branch. */
export interface GitStatus extends GitDiffStats {
  state: GitStatusState;
  /** Of tracked files, staged or not. */
  hasUncommittedChanges: boolean;
  hasUntrackedFiles: boolean;
  hasConflicts: boolean;
  /** Commits that the main branch lacks. */
  ahead: number;
  /** Commits of the main branch that are missing here. */
  behind: number;
}
