import type {
  DiffGroupsResult,
  GitDiffResult,
  GitStatus,
  WorktreeStatusEntry,
} from '../../../../../shared/types/gitDiff';

export interface SessionGitStatus {
  sessionId: string;
  status: GitStatus;
}

/** Everything that a run has changed since `resolvedBase`; since its last commit when that is null. */
export interface RunDiff extends Pick<GitDiffResult, 'diff' | 'stats' | 'changedFiles'> {
  resolvedBase: string | null;
  worktree: DiffGroupsResult & { entries: WorktreeStatusEntry[] };
}

declare module '../context' {
  interface RpcContext {
    /** Answers with what is known of the live sessions. What is not yet follows on `gitStatusEvents`. */
    loadGitStatuses?: () => SessionGitStatus[];
    gitDiff?: (worktreePath: string, baseRef?: string, comparisonRef?: string) => Promise<RunDiff>;
  }
}
