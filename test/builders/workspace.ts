import { GitDiffManager } from '../../main/src/services/gitDiffManager';
import { SessionManager } from '../../main/src/services/sessionManager';
import { createRequestedSession, type SessionJobData } from '../../main/src/services/sessions/sessionJob';
import { WorktreeManager } from '../../main/src/services/worktreeManager';
import { gitProject } from './gitProject';
import { panelRegistry } from './panelRegistry';

/** A repository that was added as a project, and the services behind its sessions. */
export async function workspace(options: { origin?: boolean } = {}) {
  const repository = await gitProject(options);
  const { db: databaseService, panelManager, logger, pushToPage } = panelRegistry();
  const project = databaseService.createProject('Shop', repository.path);
  const services = {
    databaseService,
    panelManager,
    sessionManager: new SessionManager(databaseService, { panelManager, logger }),
    worktreeManager: new WorktreeManager({ logger }),
    gitDiffManager: new GitDiffManager(logger),
    logger,
  };
  return {
    ...services,
    repository,
    project,
    pushToPage,
    /** A session that has a branch and a worktree of that name, unless it works in place. */
    addSession: (name: string, given: Partial<SessionJobData> = {}) =>
      createRequestedSession(services, {
        prompt: '',
        worktreeTemplate: name,
        projectId: project.id,
        ...given,
      }),
  };
}
