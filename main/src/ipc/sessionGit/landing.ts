import { setTimeout as wait } from 'node:timers/promises';
import type { PanelEvent } from '../../../../shared/types/panels';
import type { Project } from '../../../../shared/types/project';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { Session } from '../../../../shared/types/session';
import type { GitWriteAnswer, MarkCompleteResult } from '../../../../shared/types/sessionGit';
import type { DatabaseService } from '../../database';
import {
  beginLanding,
  confirmLanding,
  endLanding,
  type Landed,
  type LandingUnderWay,
  landingsUnderWay,
  landingUnderWay,
} from '../../database/repositories/landings';
import {
  hasFlowAtWork,
  selectSessionBatchIds,
  selectSessionRuns,
  stampSessionRunsCompleted,
} from '../../orchestrator/runs/sessionRunOutcomes';
import type { PushToPage } from '../../pushToPage';
import { branchExists, isRepositoryRoot, LandingStopped, MergeConflictError } from '../../services/git';
import type { GitStatusManager } from '../../services/gitStatusManager';
import type { PanelEventBus } from '../../services/panelEventBus';
import type { SessionManager } from '../../services/sessionManager';
import type { SubstrateDispatchFacade } from '../../services/substrateDispatchFacade';
import { trackUsage } from '../../services/telemetry';
import { LandingError, type WorktreeManager } from '../../services/worktreeManager';
import { inBackground } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';
import { refuse } from '../requests';
import { closeOutSessionAfterLanding, countIntegratedLaneTasksNotYetDone } from './closeOut';

export interface LandingDeps {
  databaseService: DatabaseService;
  worktreeManager: WorktreeManager;
  gitStatusManager: Pick<
    GitStatusManager,
    'updateGitStatusAfterRebase' | 'updateProjectGitStatusAfterMainUpdate'
  >;
  dispatchFacade: Pick<SubstrateDispatchFacade, 'hasTurnInFlightForSession'>;
  /** Lets the live agent of a chat finish. */
  endLiveSession: (chatRunId: string) => Promise<void>;
  /** Ends the workflows that still stand somewhere in the session. False when one of them could not be ended. */
  endHostedRuns?: (sessionId: string, outcome: 'merged' | 'completed', until?: string) => Promise<boolean>;
  /** Clears away what a run has shown and nobody has kept. */
  reapRunArtifacts?: (projectId: number, runId: string) => Promise<unknown>;
  panelEventBus: PanelEventBus;
  pushToPage: PushToPage;
  logger: LoggerLike;
  /** How long git may take to name the project's branch. */
  mainBranchTimeoutMs: number;
}

/** Half of its work would land, and its process would be ended. */
const AGENT_AT_WORK = {
  ...refuse('An agent is still at work in this session. Stop it first, or wait until it is done.'),
  reason: 'agent_at_work',
} as const;

/**
 * Brings the session's branch onto the main branch: as one commit with a message, or with all its own. `target` is the
 * branch that the person was shown; the project may have another one checked out by now, which is refused.
 */
export async function landSession(
  deps: LandingDeps,
  session: Session,
  project: Project,
  { commitMessage, target }: { commitMessage?: string; target?: string },
): Promise<GitWriteAnswer> {
  const { worktreeManager, mainBranchTimeoutMs } = deps;
  const { worktreePath } = session;
  if (isAtWork(deps, session.id)) return AGENT_AT_WORK;
  const confirm = () => {
    if (isAtWork(deps, session.id)) throw new LandingStopped(AGENT_AT_WORK.reason, AGENT_AT_WORK.error);
  };
  const mainBranch = await Promise.race([
    target ?? worktreeManager.getProjectMainBranch(project.path),
    wait(mainBranchTimeoutMs, null, { ref: false }),
  ]);
  if (!mainBranch) return refuse('Finding the main branch of the project ran into a timeout');

  // No obstacle by itself: both ways replay the session's work on top of the main branch.
  const needsRebase = await worktreeManager.hasChangesToRebase(worktreePath, mainBranch);
  const db = deps.databaseService.getDb();
  const isFirst = beginLanding(db).run(session.id, mainBranch).changes > 0;
  try {
    if (commitMessage === undefined) {
      await worktreeManager.mergeWorktreeToMain(project.path, worktreePath, mainBranch, confirm);
    } else {
      await worktreeManager.squashAndMergeWorktreeToMain(
        project.path,
        worktreePath,
        mainBranch,
        commitMessage,
        confirm,
      );
    }
  } catch (error) {
    const reason = error instanceof LandingError ? error.reason : undefined;
    if (isFirst && reason !== 'half_done') endLanding(db).run(session.id);
    if (reason === AGENT_AT_WORK.reason) return AGENT_AT_WORK;
    return { ...describeFailure(error, worktreePath, project.path), ...(needsRebase && { needsRebase }) };
  }
  await followLanding(deps, session, project, mainBranch);
  const { chatRunId } = session;
  // It may have begun while the main branch was moving.
  if (chatRunId && !deps.dispatchFacade.hasTurnInFlightForSession(session.id)) {
    await attempt(deps, session.id, 'Ending the chat', () => deps.endLiveSession(chatRunId));
  }
  return { success: true };
}

/**
 * At a start: ends what a quit or a crash has cut off in the projects, and what follows from landings after which the
 * last process ended. What fails is left to the next start, and keeps nothing else from its end.
 */
export async function finishCutOffWork(
  deps: LandingDeps & { sessionManager: Pick<SessionManager, 'getSession'> },
): Promise<void> {
  const { databaseService, worktreeManager, sessionManager, logger } = deps;
  const db = databaseService.getDb();
  const finishIn = (project: Project) => {
    const left = landingsUnderWay(db).all(project.id);
    const cleanUp = worktreeManager.finishCutOffWork(project.path, left.length > 0);
    const follow = async ({ sessionId }: LandingUnderWay) => {
      const session = sessionManager.getSession(sessionId);
      if (!session || (await followLeftLanding(deps, session, project))) return;
      await cleanUp; // may have to wait for a git that outlived the quit, and that may land the work
      if (!(await followLeftLanding(deps, session, project))) endLanding(db).run(sessionId);
    };
    return [cleanUp, ...left.map(follow)].map((work) =>
      work.catch((error: unknown) =>
        logger.warn(`[Main] What was cut off in ${project.path} is left to the next start`, {
          error: errorMessage(error),
        }),
      ),
    );
  };
  await Promise.all(databaseService.getAllProjects().flatMap(finishIn));
}

/** False when the work is not where it was to land. */
async function followLeftLanding(deps: LandingDeps, session: Session, project: Project): Promise<boolean> {
  const { databaseService, worktreeManager } = deps;
  const { worktreePath } = session;
  const left = landingUnderWay(databaseService.getDb()).get(session.id);
  if (!left) return true; // somebody has landed it again meanwhile
  const { landedAt, mergeSha } = left;
  if (landedAt) {
    await followLanding(deps, session, project, left.target, { landedAt, mergeSha });
    return true;
  }
  // It may have another name by now, and older rows name "main" whatever it was.
  const isKnown = await branchExists(project.path, left.target);
  const target = isKnown ? left.target : await worktreeManager.getProjectMainBranch(project.path);
  const isThere = await isRepositoryRoot(worktreePath);
  const hasLanded = isThere && (await worktreeManager.getBranchLandingState(worktreePath, target)).landed;
  if (hasLanded) await followLanding(deps, session, project, target);
  return hasLanded;
}

function isAtWork(
  { databaseService, dispatchFacade }: Pick<LandingDeps, 'databaseService' | 'dispatchFacade'>,
  sessionId: string,
): boolean {
  return (
    dispatchFacade.hasTurnInFlightForSession(sessionId) || hasFlowAtWork(databaseService.getDb(), sessionId)
  );
}

function describeFailure(error: unknown, workingDirectory: string, projectPath: string) {
  if (!(error instanceof LandingError)) throw error;
  const { message, reason, originalError, gitOutput, commandLine } = error;
  return {
    ...refuse(message),
    ...(reason && { reason }),
    gitError: {
      ...(commandLine && { commands: [commandLine] }),
      output: gitOutput,
      workingDirectory,
      projectPath,
      originalError: originalError.message,
      ...(originalError instanceof MergeConflictError && { conflictedFiles: [...originalError.files] }),
    },
    ...(reason === 'nothing_to_land' && { alreadyUpToDate: true as const }),
  };
}

/** The work is on the main branch. */
async function followLanding(
  deps: LandingDeps,
  session: Session,
  project: Project,
  mainBranch: string,
  earlier?: Landed,
): Promise<void> {
  const { databaseService, gitStatusManager, logger } = deps;
  const { id } = session;
  const landed = earlier ?? (await noteLanding(deps, session));
  const { landedAt } = landed;
  const haveEnded = await attempt(deps, id, 'Ending the runs', async () =>
    deps.endHostedRuns?.(id, 'merged', landedAt),
  );
  const areSettled = await attempt(deps, id, 'Settling the runs', () =>
    stampMergedOutcomeForSession(deps, id, landed),
  );
  await attempt(deps, id, 'Clearing artifacts', () => reapArtifactsForSessionClose(deps, id, landedAt));
  inBackground('[IPC:git] git status after a landing', logger, () =>
    Promise.all([
      gitStatusManager.updateGitStatusAfterRebase(id),
      gitStatusManager.updateProjectGitStatusAfterMainUpdate(project.id),
    ]),
  );
  await attempt(deps, id, 'Telling the panels', async () => announceLanding(deps, session, mainBranch));
  // What has failed is left to the next start.
  if (haveEnded && areSettled) {
    await attempt(deps, id, 'Closing it', async () => endLanding(databaseService.getDb()).run(id));
  }
}

/** Nothing that fails after a landing makes it a failure. Answers whether all of the work is done. */
async function attempt(
  { logger }: LandingDeps,
  sessionId: string,
  what: string,
  work: () => Promise<unknown>,
): Promise<boolean> {
  try {
    return (await work()) !== false;
  } catch (error) {
    logger.error(`[IPC:git] ${what} failed after the landing of session ${sessionId}`, {
      error: errorMessage(error),
    });
    return false;
  }
}

/** Once for each landing, however often the rest is tried. */
async function noteLanding(deps: LandingDeps, { id, worktreePath }: Session): Promise<Landed> {
  const { databaseService, worktreeManager, logger } = deps;
  const landedAt = new Date().toISOString();
  // Not that of the project: others land there, too.
  const mergeSha = await worktreeManager.getHeadCommit(worktreePath).catch((error: unknown) => {
    logger.error(`[IPC:git] Failed to read merged SHA for session ${id}:`, { error: errorMessage(error) });
    return null;
  });
  const landed = { landedAt, mergeSha };
  await attempt(deps, id, 'Writing it down', async () =>
    confirmLanding(databaseService.getDb()).run({ ...landed, sessionId: id }),
  );
  trackUsage('session_resolved', { action: 'merge', had_conflicts: false });
  return landed;
}

/** False when some of it is left to do. */
async function stampMergedOutcomeForSession(
  { databaseService, logger }: LandingDeps,
  sessionId: string,
  { landedAt, mergeSha }: Landed,
): Promise<boolean> {
  const closeOut = await closeOutSessionAfterLanding(databaseService, sessionId, mergeSha, logger, landedAt);
  if (closeOut.stampedRuns > 0) {
    logger.info(
      `[IPC:git] Stamped outcome='merged' on ${closeOut.stampedRuns} run(s) for session ${sessionId}`,
    );
  }
  return closeOut.tasksLeft === 0;
}

/** For a session that ends here, whether its branch was landed outside the program or not at all. */
export async function markSessionComplete(
  deps: LandingDeps,
  { id, worktreePath }: Session,
  projectPath: string,
): Promise<GitWriteAnswer<MarkCompleteResult>> {
  const { databaseService, worktreeManager, logger } = deps;
  if (isAtWork(deps, id)) return AGENT_AT_WORK;
  await deps.endHostedRuns?.(id, 'completed');
  const mainBranch = await worktreeManager.getProjectMainBranch(projectPath);
  const { landed } = await worktreeManager.getBranchLandingState(worktreePath, mainBranch);
  let result: MarkCompleteResult;
  if (landed) {
    const mergeSha = await worktreeManager.getHeadCommit(projectPath);
    const closeOut = await closeOutSessionAfterLanding(databaseService, id, mergeSha, logger);
    result = { stamped: closeOut.stampedRuns, tasksMovedToDone: closeOut.tasksMovedToDone };
  } else {
    // The tasks stay open: their work is nowhere but on the branch.
    const db = databaseService.getDb();
    const hasSprint = selectSessionBatchIds(db, id).length > 0;
    const laneTasksLeftOpen = countIntegratedLaneTasksNotYetDone(databaseService, id, logger);
    result = { stamped: stampSessionRunsCompleted(db, id), ...(hasSprint && { laneTasksLeftOpen }) };
  }
  await reapArtifactsForSessionClose(deps, id);
  return { success: true, data: result };
}

async function reapArtifactsForSessionClose(
  { databaseService, reapRunArtifacts, logger }: LandingDeps,
  sessionId: string,
  until?: string,
): Promise<void> {
  for (const { id, projectId } of selectSessionRuns(databaseService.getDb(), sessionId, until)) {
    try {
      await reapRunArtifacts?.(projectId, id);
    } catch (error) {
      logger.warn(`[IPC:git] artifact reap failed for run ${id} (session ${sessionId}, continuing):`, {
        error: errorMessage(error),
      });
    }
  }
}

/** Tells the session's agent panels and the page. */
function announceLanding(
  { panelEventBus, pushToPage }: LandingDeps,
  { id, name, projectId }: Session,
  mainBranch: string,
): void {
  const message = `"${name}" is on ${mainBranch} now`;
  const event: PanelEvent = {
    type: 'git:landed',
    source: { panelId: 'git-system', panelType: 'git', sessionId: id },
    data: { message, triggeringSessionId: id, triggeringSessionName: name, projectId, mainBranch },
    timestamp: new Date().toISOString(),
  };
  panelEventBus.emitPanelEvent(event);
  pushToPage('panel:event', event);
}
