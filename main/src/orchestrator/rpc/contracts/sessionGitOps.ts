import type { DiffScope } from '../../../../../shared/types/gitDiff';
import type { RequestEnvelope } from '../../../../../shared/types/requestEnvelope';
import type {
  CombinedDiff,
  ComparisonBases,
  DeliveryState,
  GitWriteAnswer,
  LandingCommands,
  MarkCompleteResult,
} from '../../../../../shared/types/sessionGit';

type Answer<Data = undefined> = Promise<RequestEnvelope<Data>>;

interface OfSession {
  sessionId: string;
}

interface WithMessage extends OfSession {
  commitMessage: string;
}

/** What the page does with git in the worktree of a session. Trouble with git is an answer, never an error. */
export interface SessionGitOpsLike {
  /**
   * With `executionIds`, commits of the session, counted from its newest one, which is 1. With a `scope`, that part of
   * the changes, or only the files of `paths` in it. `withoutText` leaves just the groups and their counts.
   */
  getCombinedDiff(
    request: OfSession & {
      executionIds?: number[];
      scope?: DiffScope;
      paths?: string[];
      withoutText?: boolean;
      comparisonRef?: string;
    },
  ): Answer<CombinedDiff>;
  getComparisonBases(request: OfSession): Answer<ComparisonBases>;
  /** Null where the session has no checkout any more. */
  getCurrentBranch(request: OfSession): Answer<{ branch: string | null }>;
  getRemoteUrl(request: OfSession): Answer<{ remoteUrl: string; branchName: string }>;
  /** Newest first. */
  getBranchCommitSubjects(request: OfSession): Answer<{ subjects: string[] }>;
  getGitCommands(request: OfSession): Answer<LandingCommands>;
  getDeliveryState(request: OfSession): Answer<DeliveryState>;
  /** Commits everything that has changed. */
  commit(request: WithMessage): Answer;
  push(request: OfSession & { opensPullRequest?: boolean }): Promise<GitWriteAnswer<{ output: string }>>;
  /** The main branch gains one commit with this message. Refused when it is no longer `target`. */
  squashAndRebaseToMain(request: WithMessage & { target?: string }): Promise<GitWriteAnswer>;
  /** The main branch gains every commit of the session. */
  rebaseToMain(request: OfSession & { target?: string }): Promise<GitWriteAnswer>;
  markComplete(request: OfSession): Promise<GitWriteAnswer<MarkCompleteResult>>;
  cancelStatusForProject(request: { projectId: number }): Answer;
  /** Call `unsubscribe` once. */
  subscribeWorktreeChanges(
    request: OfSession,
    listener: () => void,
  ): Promise<{ success: true; unsubscribe: () => void } | { success: false; error: string }>;
}

declare module '../context' {
  interface RpcContext {
    sessionGitOps?: SessionGitOpsLike;
  }
}
