export interface VersionInfo {
  version: string;
  platform: string;
  arch: string;
  /** Where everything lies that the program keeps outside the repositories. */
  dataDirectory: string;
  /** Agents are scripted, and the one project is a sample. */
  isDemo: boolean;
  /** What this build could send, if the person lets it. */
  sends: { errorReports: boolean; countsOfUse: boolean };
  /** Only where features are shown that are still being developed. */
  buildVariant?: 'dev';
  /** The session in whose worktree a development build runs. */
  hostSession?: string;
}
