/** What may be done about a worktree that lacks something, without an agent. */
export interface EnvironmentActions {
  /** For the supervisor. */
  describe(): Promise<string> | string;
  /** The names of the actions that can run here. */
  available(): string[];
  /** Relative to the worktree, "." for the worktree itself. */
  missingDependencyDirs(): Promise<string[]> | string[];
  run(action: string, signal?: AbortSignal): Promise<EnvironmentResult>;
}

export interface EnvironmentResult {
  ok: boolean;
  /** One line. */
  summary: string;
  /** The end of what was printed. */
  detail: string;
}

export const INSTALL_DEPENDENCIES = 'install_dependencies';
