import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

interface SessionPlace {
  worktreePath: string;
  branch: string;
  /** Null for sessions that are older than projects. */
  projectPath: string | null;
  hasOwnWorktree: 0 | 1;
}

const placeOf = statement<[sessionId: string], SessionPlace>(`
  SELECT session.worktree_path AS worktreePath, session.worktree_name AS branch, project.path AS projectPath,
    NOT (COALESCE(session.is_main_repo, 0) OR COALESCE(session.in_place, 0)) AS hasOwnWorktree
  FROM sessions session LEFT JOIN projects project ON project.id = session.project_id
  WHERE session.id = ?`);

/**
 * Settings that are written for an agent would bring a worktree back that somebody has deleted, as a plain folder in
 * the project. To git, everything that the agent did there would concern the project's own checkout. A session that is
 * gone has nothing to ask for. A run that is under way keeps the place where it began, as `heldPath`.
 */
export function requireWorktree(db: DatabaseLike, sessionId: string, heldPath?: string): void {
  const place = placeOf(db).get(sessionId);
  if (!place) return;
  const { worktreePath, branch, projectPath, hasOwnWorktree } = place;
  const isThere = (path: string) => existsSync(join(path, hasOwnWorktree ? '.git' : ''));
  if (isThere(heldPath || worktreePath)) return;
  if (isThere(worktreePath)) {
    throw new Error('This project was moved during the run. Start Halvoran again, then try this step again.');
  }
  // Its folder may be there again: agents that still write there make it anew.
  const isProjectGone = projectPath && !existsSync(join(projectPath, '.git'));
  throw new Error(
    isProjectGone
      ? `Nothing is left of this project at ${projectPath}. Put it back, or say at the top left where it is now.`
      : `The worktree of this session is gone. Its branch ${branch} is still in the project: start a new session from it.`,
  );
}
