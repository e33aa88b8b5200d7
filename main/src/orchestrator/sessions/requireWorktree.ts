import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

export interface SessionPlace {
  worktree_path: string;
  /** Its branch. */
  worktree_name: string;
  is_main_repo?: unknown;
  in_place?: unknown;
}

/**
 * Settings that are written for an agent would bring a worktree back that somebody has deleted, as a plain folder in
 * the project. To git, everything that the agent did there would concern the project's own checkout.
 */
export function requireWorktree({
  worktree_path,
  worktree_name,
  is_main_repo,
  in_place,
}: SessionPlace): void {
  if (is_main_repo || in_place || existsSync(join(worktree_path, '.git'))) return;
  throw new Error(
    `The worktree of this session is gone. Its branch ${worktree_name} is still in the project: start a new session from it.`,
  );
}

const placeOf = statement<[sessionId: string], SessionPlace>(
  'SELECT worktree_path, worktree_name, is_main_repo, in_place FROM sessions WHERE id = ?',
);

/** The same for whoever knows only the id. A session that is gone has nothing to ask for. */
export function requireWorktreeOfSession(db: DatabaseLike, sessionId: string): void {
  const place = placeOf(db).get(sessionId);
  if (place) requireWorktree(place);
}
