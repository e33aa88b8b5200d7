import type { Session } from './session';

/** The numbers on the card of a session. */
export interface SessionStatistics {
  session: Session;
  files: SessionFileStats & {
    /** The turns that have ended. */
    executionCount: number;
  };
  /** Of its chats and of the workflow runs in it. */
  tokens: SessionTokens;
}

/** Everything that changed since the session began, whether it was committed or not. */
export interface SessionFileStats {
  totalFilesChanged: number;
  totalLinesAdded: number;
  totalLinesDeleted: number;
  filesModified: string[];
}

export interface SessionTokens {
  input: number;
  output: number;
  cacheRead: number;
  cacheCreation: number;
}
