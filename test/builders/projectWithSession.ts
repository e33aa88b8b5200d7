import { randomUUID } from 'node:crypto';
import { createProject, type Project } from '../../main/src/database/repositories/projects';
import {
  createSession,
  type DbSession,
  type NewSession,
} from '../../main/src/database/repositories/sessions';
import type { DatabaseLike } from '../../shared/types/seams';

export interface ProjectWithSession {
  project: Project;
  session: DbSession;
  /** Another session of the same project. */
  addSession(given?: Partial<NewSession>): DbSession;
}

/** A project with its board and one session. A test names only the columns that matter to it. */
export function projectWithSession(
  db: DatabaseLike,
  given: { path?: string; session?: Partial<NewSession> } = {},
): ProjectWithSession {
  const project = createProject(db, 'Sample', given.path ?? `/projects/${randomUUID()}`);
  const addSession = (session: Partial<NewSession> = {}) => {
    const id = session.id ?? randomUUID();
    return createSession(db, {
      id,
      name: 'Fix the login',
      initial_prompt: '',
      worktree_name: `session-${id}`,
      worktree_path: `${project.path}/.halvoran/worktrees/session-${id}`,
      project_id: project.id,
      ...session,
    });
  };
  return { project, session: addSession(given.session), addSession };
}
