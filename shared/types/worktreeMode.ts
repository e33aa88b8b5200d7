/** Where a quick session works: in a git worktree of its own, or in the project's own checkout. */
export const QUICK_SESSION_WORKTREE_MODES = ['worktree', 'in-place'] as const;
export type QuickSessionWorktreeMode = (typeof QUICK_SESSION_WORKTREE_MODES)[number];

export const DEFAULT_QUICK_SESSION_WORKTREE_MODE: QuickSessionWorktreeMode = 'worktree';

export function isQuickSessionWorktreeMode(value: unknown): value is QuickSessionWorktreeMode {
  return QUICK_SESSION_WORKTREE_MODES.some((mode) => mode === value);
}
