/** What the page reads about the git work of one session, and what it hears when some of it fails. */
import type { DiffGroupsResult, GitDiffResult, WorktreeStatusEntry } from './gitDiff';
import type { RequestEnvelope } from './requestEnvelope';

/** Everything that changed in a worktree since `resolvedBase`; since its last commit when that is null. */
export interface WorktreeDiff extends Pick<GitDiffResult, 'diff' | 'stats' | 'changedFiles'> {
  resolvedBase: string | null;
  worktree: DiffGroupsResult & { entries: WorktreeStatusEntry[] };
}

/** The same, but without `worktree` when only a part of the changes was asked for. */
export type CombinedDiff = Omit<WorktreeDiff, 'worktree'> & Partial<Pick<WorktreeDiff, 'worktree'>>;

/** What a session can be compared with. Null is what git could not answer, never a count of 0. */
export interface ComparisonBases {
  defaultBranch: string;
  localDefault: ComparedBranch | null;
  /** `fetchedAt` tells how old the answer may be, as an ISO-8601 text. */
  originDefault: (ComparedBranch & { fetchedAt: string | null }) | null;
  /** The commit at which the session began. */
  branchPoint: { ref: string; shortSha: string } | null;
}

export interface ComparedBranch {
  ref: string;
  /** Its commits that the session lacks. */
  behind: number;
}

/** For a user who lands the branch by hand. Lines that begin with "#" explain the next one. */
export interface LandingCommands {
  mainBranch: string;
  branchName: string;
  squash: string[];
  merge: string[];
}

export interface MarkCompleteResult {
  /** The runs that now have an outcome. */
  stamped: number;
  /** Of a sprint whose branch is not on main: its finished tasks that stay open. */
  laneTasksLeftOpen?: number;
  /** Of a branch that is on main. */
  tasksMovedToDone?: number;
}

export interface DeliveryState {
  /** The branch's own work is on the main branch. */
  landed: boolean;
  ownCommits: number;
  /** A run has finished here, and nobody has said yet that its work counts. */
  hasUnstampedWork: boolean;
  /** Of a branch that landed: its runs know of it, as they do when it has landed from here. */
  isSettled: boolean;
}

export interface GitErrorDetails {
  /** The command that failed. */
  commands?: string[];
  output?: string;
  workingDirectory?: string;
  projectPath?: string;
  originalError?: string;
  /** Where the session and the main branch changed the same lines. */
  conflictedFiles?: string[];
}

/** What stops a landing that a person can do something about. */
export type LandingObstacle =
  /** An agent of the session has not finished its turn. */
  | 'agent_at_work'
  /** The session and the main branch changed the same lines. */
  | 'conflict'
  | 'nothing_to_land'
  /** The project has not the branch checked out that shall receive the work. */
  | 'other_branch'
  /** The project has files that the landing would write over. */
  | 'files_in_the_way'
  /** A git that outlived the last quit still moves files. */
  | 'still_landing'
  /** Files stay between two commits, as on a full disk. The next attempt first takes them back. */
  | 'half_done';

export type GitWriteAnswer<Data = undefined> =
  | Extract<RequestEnvelope<Data>, { success: true }>
  | {
      success: false;
      error: string;
      reason?: LandingObstacle;
      gitError?: GitErrorDetails;
      /** There was nothing to land. */
      alreadyUpToDate?: true;
      /** The main branch has commits that the session lacks. */
      needsRebase?: true;
    };
