import { setTimeout as wait } from 'node:timers/promises';
import type { Project } from '../../../../shared/types/project';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { Session } from '../../../../shared/types/session';
import type { GitWriteAnswer } from '../../../../shared/types/sessionGit';
import type { DatabaseService } from '../../database';
import { MergeConflictError } from '../../services/git';
import type { GitStatusManager } from '../../services/gitStatusManager';
import { trackUsage } from '../../services/telemetry';
import { LandingError, type WorktreeManager } from '../../services/worktreeManager';
import { inBackground } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';
import { refuse } from '../requests';
import { closeOutSessionAfterLanding } from './closeOut';

export interface LandingDeps {
  databaseService: DatabaseService;
  worktreeManager: WorktreeManager;
  gitStatusManager: Pick<
    GitStatusManager,
    'updateGitStatusAfterRebase' | 'updateProjectGitStatusAfterMainUpdate'
  >;
  /** Lets the live agent of a chat finish. */
  endLiveSession: (chatRunId: string) => Promise<void>;
  reapArtifacts: (sessionId: string) => Promise<void>;
  announce: (session: Session, type: string, message: string, details: Record<string, unknown>) => void;
  logger: LoggerLike;
  /** How long git may take to name the project's branch. */
  mainBranchTimeoutMs?: number;
}

const MAIN_BRANCH_TIMEOUT_MS = 30_000;

/** Brings the session's branch onto the main branch: as one commit with a message, or with all its own. */
export async function landSession(
  deps: LandingDeps,
  session: Session,
  project: Project,
  commitMessage?: string,
): Promise<GitWriteAnswer> {
  const { worktreeManager, mainBranchTimeoutMs = MAIN_BRANCH_TIMEOUT_MS } = deps;
  const { worktreePath } = session;
  const mainBranch = await Promise.race([
    worktreeManager.getProjectMainBranch(project.path),
    wait(mainBranchTimeoutMs, null, { ref: false }),
  ]);
  if (!mainBranch) return refuse('Finding the main branch of the project ran into a timeout');

  // No obstacle by itself: both ways replay the session's work on top of the main branch.
  const needsRebase = await worktreeManager.hasChangesToRebase(worktreePath, mainBranch);
  try {
    if (commitMessage === undefined) {
      await worktreeManager.mergeWorktreeToMain(project.path, worktreePath, mainBranch);
    } else {
      await worktreeManager.squashAndMergeWorktreeToMain(
        project.path,
        worktreePath,
        mainBranch,
        commitMessage,
      );
    }
  } catch (error) {
    return { ...describeFailure(error, worktreePath, project.path), ...(needsRebase && { needsRebase }) };
  }
  await followLanding(deps, session, project, mainBranch);
  return { success: true };
}

function describeFailure(error: unknown, workingDirectory: string, projectPath: string) {
  if (!(error instanceof LandingError)) throw error;
  const { message, originalError, gitOutput, commandLine } = error;
  return {
    ...refuse(message),
    gitError: {
      ...(commandLine && { commands: [commandLine] }),
      output: gitOutput,
      workingDirectory,
      projectPath,
      originalError: originalError.message,
      ...(originalError instanceof MergeConflictError && { conflictedFiles: [...originalError.files] }),
    },
    ...(originalError.message.includes('No commits to merge') && { alreadyUpToDate: true as const }),
  };
}

/** The work is on the main branch, so nothing that fails from here on makes the landing a failure. */
async function followLanding(
  deps: LandingDeps,
  session: Session,
  project: Project,
  mainBranch: string,
): Promise<void> {
  const { gitStatusManager, logger } = deps;
  const attempt = async (what: string, work: () => Promise<unknown>) => {
    try {
      await work();
    } catch (error) {
      logger.error(`[IPC:git] ${what} failed after the landing of session ${session.id}`, {
        error: errorMessage(error),
      });
    }
  };
  await attempt('Settling the runs', () => stampMergedOutcomeForSession(deps, session.id, project.path));
  const { chatRunId } = session;
  if (chatRunId) await attempt('Ending the chat', () => deps.endLiveSession(chatRunId));
  await attempt('Clearing artifacts', () => deps.reapArtifacts(session.id));
  inBackground('[IPC:git] git status after a landing', logger, () =>
    Promise.all([
      gitStatusManager.updateGitStatusAfterRebase(session.id),
      gitStatusManager.updateProjectGitStatusAfterMainUpdate(project.id),
    ]),
  );
  await attempt('Telling the panels', async () =>
    deps.announce(session, 'git:landed', `"${session.name}" is on ${mainBranch} now`, { mainBranch }),
  );
}

async function stampMergedOutcomeForSession(
  { databaseService, worktreeManager, logger }: LandingDeps,
  sessionId: string,
  projectPath: string,
): Promise<void> {
  const mergeSha = await worktreeManager.getHeadCommit(projectPath).catch((error: unknown) => {
    logger.error(`[IPC:git] Failed to read merged SHA for session ${sessionId}:`, {
      error: errorMessage(error),
    });
    return null;
  });
  const { stampedRuns } = await closeOutSessionAfterLanding(databaseService, sessionId, mergeSha, logger);
  if (stampedRuns > 0) {
    logger.info(`[IPC:git] Stamped outcome='merged' on ${stampedRuns} run(s) for session ${sessionId}`);
  }
  trackUsage('session_resolved', { action: 'merge', had_conflicts: false });
}
