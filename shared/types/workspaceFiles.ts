export interface WorkspaceFileMatch {
  /** Relative to the searched folder, in the form of the platform. */
  path: string;
  isDirectory: boolean;
  name: string;
}

/** There is always a list, also after a failure. */
export type WorkspaceSearchAnswer =
  { success: true; files: WorkspaceFileMatch[] } | { success: false; error: string; files: [] };
