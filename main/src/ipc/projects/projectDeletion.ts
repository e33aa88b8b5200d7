import type { Project } from '../../database';
import { errorMessage } from '../../utils/errorMessage';
import {
  endSession,
  hasOwnWorktree,
  removeSessionWorktree,
  type SessionArchiveDeps,
} from '../sessions/sessionArchive';
import { type ProjectScriptDeps, stopProjectScriptInternal } from './projectScript';

export type ProjectDeletionDeps = SessionArchiveDeps &
  ProjectScriptDeps & {
    /** Absent where no project can be the same on several computers. */
    remoteSync?: { disableProject(projectId: number): Promise<void> };
  };

/** Takes away what we have made in the repository. Branches with work that is nowhere else stay in it. */
export async function deleteProjectWithSessions(deps: ProjectDeletionDeps, project: Project): Promise<void> {
  const { databaseService, worktreeManager, logger, remoteSync } = deps;
  await remoteSync?.disableProject(project.id); // its deletions are none of the other computers'
  await stopProjectScriptInternal(deps, project.id);
  const sessions = databaseService
    .getAllSessionsIncludingArchived()
    .filter(({ project_id }) => project_id === project.id);

  // All of them first: two rows may name one worktree, and no agent may lose the folder that it writes in.
  for (const session of sessions) if (!session.archived) await endSession(deps, session);

  for (const session of sessions) {
    if (!hasOwnWorktree(deps, session, project)) continue;
    try {
      await removeSessionWorktree(deps, session, project);
      await worktreeManager.deleteBranch(project.path, session.worktree_name);
    } catch (error) {
      logger.warn(`[Project] ${session.worktree_name} stays in ${project.path}`, {
        error: errorMessage(error),
      });
    }
  }
  databaseService.deleteProject(project.id);
}
