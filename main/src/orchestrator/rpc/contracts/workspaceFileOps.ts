import type { RequestEnvelope } from '../../../../../shared/types/requestEnvelope';
import type { WorkspaceSearchAnswer } from '../../../../../shared/types/workspaceFiles';

export interface WorkspaceSearch {
  /** In its worktree, or in the checkout of the project. */
  sessionId?: string;
  projectId?: number;
  /** A part of the path, however it is written. */
  query: string;
  /** Relative to the worktree; without it, all of that is searched. */
  directory?: string;
}

export interface WorkspaceFileOps {
  /** The best matches first. What git ignores is left out. */
  search(request: WorkspaceSearch): Promise<WorkspaceSearchAnswer>;
  /** Throws away every change that is not committed. */
  gitRestore(request: { sessionId: string }): Promise<RequestEnvelope>;
}

declare module '../context' {
  interface RpcContext {
    workspaceFileOps?: WorkspaceFileOps;
  }
}
