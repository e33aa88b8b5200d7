/** The files of a session's worktree, as the page shows them. Paths are relative to it, with "/" everywhere. */

export interface RunFileEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  /** Bytes. Folders have none. */
  size?: number;
}

export interface RunFileContent {
  path: string;
  /** Null for a file that cannot be shown as text. */
  content: string | null;
  size: number;
  unviewableReason: 'too-large' | 'binary' | null;
}
