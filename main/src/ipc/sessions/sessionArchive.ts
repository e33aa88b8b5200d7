/** How a session ends: what works in it stops, its row is archived, and its worktree goes. */
import { join } from 'node:path';
import type { RequestEnvelope } from '../../../../shared/types/requestEnvelope';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { DatabaseService, DbSession, Project } from '../../database';
import { dismissPendingReviewItemsForSession } from '../../orchestrator/runs/sessionReviewItems';
import { stampSessionRunsDismissed } from '../../orchestrator/runs/sessionRunOutcomes';
import type { ArchiveProgressManager } from '../../services/archiveProgressManager';
import type { PanelManager } from '../../services/panelManager';
import { cleanupSessionLogs } from '../../services/sessionLogs';
import type { SessionManager } from '../../services/sessionManager';
import type { WorktreeManager } from '../../services/worktreeManager';
import { errorMessage } from '../../utils/errorMessage';
import { refuse } from '../requests';
import type { StopSessionAgents } from './sessionAgents';

export interface SessionArchiveDeps {
  databaseService: DatabaseService;
  sessionManager: SessionManager;
  panelManager: PanelManager;
  worktreeManager: WorktreeManager;
  archiveProgressManager: ArchiveProgressManager;
  stopSessionAgents: StopSessionAgents;
  killLiveSession: (chatRunId: string) => Promise<void>;
  cancelHostedRuns: (sessionId: string) => Promise<void>;
  logger: LoggerLike;
}

/** Answers as soon as the session is put away. The worktree goes in the background. */
export function dismissSession(deps: SessionArchiveDeps, sessionId: string): Promise<RequestEnvelope> {
  return deps.archiveProgressManager.follow(dismiss(deps, sessionId));
}

async function dismiss(deps: SessionArchiveDeps, sessionId: string): Promise<RequestEnvelope> {
  const { databaseService, archiveProgressManager } = deps;
  const session = databaseService.getSession(sessionId);
  if (!session) return refuse('Session not found');
  if (session.archived) return refuse('Session is already archived');

  await endSession(deps, session);
  const project = databaseService.getProject(session.project_id);
  if (project && hasOwnWorktree(deps, session, project)) {
    const cleanUp = archiveProgressManager.track(session, () =>
      removeSessionWorktree(deps, session, project),
    );
    void archiveProgressManager.follow(cleanUp);
  }
  return { success: true };
}

/** Nothing works in the session any more when this resolves, and its row is archived. */
export async function endSession(deps: SessionArchiveDeps, session: DbSession): Promise<void> {
  const {
    databaseService,
    panelManager,
    sessionManager,
    stopSessionAgents,
    killLiveSession,
    cancelHostedRuns,
    logger,
  } = deps;
  const { id, substrate, chat_run_id } = session;
  const step = async (what: string, work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      // The user wants the session gone, and what is left over shows in the process monitor.
      logger.error(`[Session] ${what} of session ${id} failed`, { error: errorMessage(error) });
    }
  };
  const db = databaseService.getDb();
  stampSessionRunsDismissed(db, id); // before they are canceled, which tells less
  await step('Cancelling the runs', () => cancelHostedRuns(id));
  await step('Stopping the agents', () => stopSessionAgents(session, panelManager.getPanelsForSession(id)));
  if (substrate === 'interactive' && chat_run_id) {
    await step('Ending the terminal agent', () => killLiveSession(chat_run_id));
  }
  await sessionManager.archiveSession(id);
  await step('Clearing the inbox', async () => {
    await dismissPendingReviewItemsForSession(db, id, logger);
  });
  cleanupSessionLogs(id);
}

/**
 * Sessions in the project's own checkout have none. Nor does one whose stored path is another than its name gives:
 * a tree of that name may be somebody else's.
 */
export function hasOwnWorktree(
  { worktreeManager }: Pick<SessionArchiveDeps, 'worktreeManager'>,
  session: DbSession,
  project: Project,
): boolean {
  if (session.is_main_repo || session.in_place) return false;
  const { baseDir } = worktreeManager.getProjectPaths(project.path, project.worktree_folder);
  return session.worktree_path === join(baseDir, session.worktree_name);
}

/** What nobody has committed joins the branch, which stays. */
export function removeSessionWorktree(
  { worktreeManager }: Pick<SessionArchiveDeps, 'worktreeManager'>,
  session: DbSession,
  project: Project,
): Promise<void> {
  const { name, worktree_name } = session;
  return worktreeManager.removeWorktree(
    project.path,
    worktree_name,
    project.worktree_folder,
    `Left in “${name}”`,
  );
}

/** Takes back a session that was made a moment ago and never used: its worktree and its branch go with it. */
export async function discardSession(deps: SessionArchiveDeps, sessionId: string): Promise<void> {
  const { databaseService, worktreeManager } = deps;
  const session = databaseService.getSession(sessionId);
  if (!session) return;
  await endSession(deps, session);
  const project = databaseService.getProject(session.project_id);
  if (!project || !hasOwnWorktree(deps, session, project)) return;
  await removeSessionWorktree(deps, session, project);
  await worktreeManager.deleteBranch(project.path, session.worktree_name, { force: true });
}
