/**
 * What routers and handlers ask about sessions without the services that run them.
 *
 *   quickSessionBoard.ts       where every quick session stands
 *   sessionFiles.ts            the files of a worktree; runFileError.ts says why one cannot be shown
 *   requireWorktree.ts         refuses to start agents in a worktree that is gone
 *   sessionPermissionMode.ts   what a session's agents may do without asking
 *
 * The short texts about them come from sessionSummary/. Import each module by its own path.
 */
export {};
