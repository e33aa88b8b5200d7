import type { GitStatus } from '../../../../../shared/types/gitDiff';
import type { WorktreeDiff } from '../../../../../shared/types/sessionGit';

export interface SessionGitStatus {
  sessionId: string;
  status: GitStatus;
}

declare module '../context' {
  interface RpcContext {
    /** Answers with what is known of the live sessions. What is not yet follows on `gitStatusEvents`. */
    loadGitStatuses?: () => SessionGitStatus[];
    gitDiff?: (worktreePath: string, baseRef?: string, comparisonRef?: string) => Promise<WorktreeDiff>;
    /** Of the commits that name the task in their message. */
    gitDiffOfTask?: (worktreePath: string, baseRef: string, taskRef: string) => Promise<WorktreeDiff>;
  }
}
