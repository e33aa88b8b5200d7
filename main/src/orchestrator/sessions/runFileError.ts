export type RunFileErrorReason =
  | 'session-not-found'
  | 'not-found'
  | 'no-worktree'
  | 'worktree-missing'
  | 'invalid-path'
  | 'not-a-directory'
  | 'not-a-file';

/** Why a session's file cannot be shown. The message is meant for the user. */
export class RunFileError extends Error {
  override readonly name = 'RunFileError';

  constructor(
    readonly reason: RunFileErrorReason,
    message: string,
  ) {
    super(message);
  }
}
