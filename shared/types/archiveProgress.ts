/** The clean-up after a session that the user has put away. It goes on in the background. */
export interface ArchiveTask {
  id: number;
  sessionId: string;
  sessionName: string;
  status: 'running' | 'completed' | 'failed';
  /** Why it failed. */
  error?: string;
}

export interface ArchiveProgress {
  tasks: readonly ArchiveTask[];
  /** Those that have not ended. */
  activeCount: number;
  totalCount: number;
}
