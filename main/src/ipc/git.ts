/**
 * The git work of a session, as the page asks for it. Each operation is a few lines here; what it does stands in
 * sessionGit/:
 *
 *   combinedDiff       what changed, and since when; worktreeDiff reads it
 *   comparisonBases    what the changes can be compared with
 *   commitAll          what a commit takes along
 *   landing            how the work reaches the main branch, and what happens around it
 *   closeOut           what runs, tasks and sprints learn of that
 */
import type { Session } from '../../../shared/types/session';
import type { Project } from '../database';
import type { SessionGitOpsLike } from '../orchestrator/rpc/contracts/sessionGitOps';
import {
  areSessionRunsMerged,
  sessionCompletedNoCodeWork,
  stampSessionRunsPrOpen,
} from '../orchestrator/runs/sessionRunOutcomes';
import { askGit, checkedOutBranch, isPartOfOtherCheckout, isRepositoryRoot } from '../services/git';
import { getCurrentBranch } from '../services/gitPlumbingCommands';
import type { GitStatusManager } from '../services/gitStatusManager';
import type { SessionManager } from '../services/sessionManager';
import { WorktreeChangeNotifier } from '../services/worktreeChangeNotifier';
import { PushError } from '../services/worktreeManager';
import { inBackground } from '../utils/background';
import { END_OF_OPTIONS } from '../utils/commandRunner';
import { answeringWithReason, type Refusal, refuse } from './requests';
import { type DiffDeps, readCombinedDiff } from './sessionGit/combinedDiff';
import { commitAll } from './sessionGit/commitAll';
import { readComparisonBases } from './sessionGit/comparisonBases';
import { type LandingDeps, landSession, markSessionComplete } from './sessionGit/landing';

export {
  backfillLandedSprintCloseOuts,
  closeOutSessionAfterLanding,
  countIntegratedLaneTasksNotYetDone,
  LANDED_CLOSE_OUT_BACKFILL_CUTOFF,
} from './sessionGit/closeOut';

export interface GitOpsDeps extends LandingDeps, DiffDeps {
  sessionManager: SessionManager;
  gitStatusManager: GitStatusManager;
  /**
   * Optional, and handed on as it is to stampSessionRunsPrOpen when a push opens a pull request.
   */
  isRunExecuting?: (runId: string) => boolean;
}

export { finishCutOffWork } from './sessionGit/landing';

/**
 * One refusal for three cases: no such session, a session without a worktree path, and a worktree
 * folder that git counts as part of another checkout. The page cannot tell them apart by the
 * message.
 */
const NO_WORKTREE = 'Session or worktree path not found';

/**
 * Requests pass through nested wrappers: reading finds the session, readingProject adds its
 * project, and inOwnWorktree checks the folder just before git work that changes or judges the
 * branch. Each wrapper either refuses or calls the next, so the work inside may count on what they
 * found. Only cancelStatusForProject goes without a session.
 */
export function createGitOps(deps: GitOpsDeps): SessionGitOpsLike {
  const { databaseService, sessionManager, worktreeManager, gitStatusManager, logger } = deps;
  // Made once here and not per request, so that all subscriptions of these operations go through
  // the same notifier.
  const changes = new WorktreeChangeNotifier(logger);

  /** Reads of a session. `failure` is what the page hears of an error without a message. */
  const reading = <Answer>(
    { sessionId }: { sessionId: string },
    failure: string,
    work: (session: Session) => Promise<Answer>,
  ): Promise<Answer | Refusal> =>
    answeringWithReason(logger, failure, async () => {
      // Looked up again for each request. Both an unknown id and an empty path end in the refusal,
      // so `work` can use session.worktreePath without a check of its own.
      const session = sessionManager.getSession(sessionId);
      return session?.worktreePath ? work(session) : refuse(NO_WORKTREE);
    });

  const readingProject = <Answer>(
    request: { sessionId: string },
    failure: string,
    work: (session: Session, project: Project) => Promise<Answer>,
  ) =>
    reading<Answer | Refusal>(request, failure, async (session) => {
      // Runs inside reading, so a session without a project gets an ordinary refusal, and an error
      // thrown by the lookup is answered with `failure` or its own message.
      const project = sessionManager.getProjectForSession(session.id);
      return project ? work(session, project) : refuse('Project not found for session');
    });

  /** Refuses where the worktree is gone and git would take the project itself for it. */
  const inOwnWorktree = async <Answer>(session: Session, work: () => Promise<Answer>) => {
    // A session in the main repository or in place has no folder of its own that could be gone.
    // The check is skipped for it, as it would otherwise be measured by a rule meant for
    // worktrees.
    const hasWorktree = !session.isMainRepo && !session.inPlace;
    return hasWorktree && (await isPartOfOtherCheckout(session.worktreePath)) ? refuse(NO_WORKTREE) : work();
  };

  // Not waited for: the request is answered while the status is still being read, and a failure
  // here does not turn a finished commit into a failed one.
  const refreshStatus = ({ id }: Session) =>
    inBackground(`[IPC:git] git status of session ${id}`, logger, () =>
      gitStatusManager.refreshSessionGitStatus(id),
    );

  return {
    getCombinedDiff: (request) =>
      reading(request, 'Failed to get the diff', async (session) => ({
        success: true,
        data: await readCombinedDiff(deps, session, request),
      })),

    getComparisonBases: (request) =>
      reading(request, 'Failed to get comparison bases', async (session) => {
        // Unlike readingProject, a missing project is no refusal here. It falls back to 'main', as
        // does a lookup that throws, through the catch below, so the bases can still be read.
        const findMainBranch = async () => {
          const project = sessionManager.getProjectForSession(session.id);
          return project ? worktreeManager.getProjectMainBranch(project.path) : 'main';
        };
        // Handed over as a function, which leaves it to readComparisonBases whether and when the
        // main branch is looked up.
        const data = await readComparisonBases(session, () => findMainBranch().catch(() => 'main'));
        return { success: true, data };
      }),

    getCurrentBranch: (request) =>
      reading(request, 'Failed to get current branch', async ({ archived, worktreePath }) => {
        // Inside a folder that is not itself a repository root, git would search upwards and name
        // the branch of whatever checkout surrounds it. Such a folder, like an archived session,
        // gets a null branch in a successful answer. For an archived one the folder is not even
        // looked at.
        const isThere = !archived && (await isRepositoryRoot(worktreePath));
        return { success: true, data: { branch: isThere ? getCurrentBranch(worktreePath) : null } };
      }),

    getRemoteUrl: (request) =>
      reading(request, 'Failed to get remote URL', async ({ worktreePath }) => ({
        success: true,
        data: await worktreeManager.getRemoteUrlAndBranch(worktreePath),
      })),

    getBranchCommitSubjects: (request) =>
      readingProject(request, 'Failed to read branch commits', async ({ worktreePath }, { path }) => {
        // Two dots mean the commits that HEAD reaches and the main branch does not. With a main
        // branch `main` the range is `main..HEAD`, which is empty once the main branch holds
        // everything.
        const range = `${await worktreeManager.getProjectMainBranch(path)}..HEAD`;
        // `%s` prints one subject line for each commit, newest first. The marker before the range
        // keeps a branch name that begins with a dash from being read as an option.
        const subjects = await askGit(worktreePath, ['log', '--pretty=%s', END_OF_OPTIONS, range]);
        // Splitting an empty text would give one empty subject, so no output has to become an
        // empty list. "Fix a\nAdd b\n" becomes two subjects, as the trim takes the last line break
        // away first.
        return { success: true, data: { subjects: subjects.trim() ? subjects.trim().split('\n') : [] } };
      }),

    getGitCommands: (request) =>
      readingProject(request, 'Failed to get git commands', async ({ worktreePath }, { path }) => {
        const mainBranch = await worktreeManager.getProjectMainBranch(path);
        // Asked of the worktree itself, while the main branch is asked of the project's folder, so
        // the commands name the branch that is checked out now.
        const branchName = await checkedOutBranch(worktreePath);
        const squash = worktreeManager.generateSquashCommands(mainBranch, branchName);
        const merge = worktreeManager.generateMergeCommands(mainBranch, branchName);
        return { success: true, data: { mainBranch, branchName, squash, merge } };
      }),

    getDeliveryState: (request) =>
      readingProject(request, 'Failed to read whether the branch has landed', (session, project) =>
        inOwnWorktree(session, async () => {
          const mainBranch = await worktreeManager.getProjectMainBranch(project.path);
          const landing = await worktreeManager.getBranchLandingState(session.worktreePath, mainBranch);
          const db = databaseService.getDb();
          // Asked whether or not the branch has landed, as it is a question to the database about
          // the session's runs and not to git.
          const hasUnstampedWork = sessionCompletedNoCodeWork(db, session.id);
          // Both sides must agree: git has the branch landed, and the database has the session's
          // runs as merged. A branch that landed while its runs are not yet recorded so gives
          // landed true and isSettled false. The database is not asked before the branch has
          // landed.
          const isSettled = landing.landed && areSessionRunsMerged(db, session.id);
          return { success: true, data: { ...landing, hasUnstampedWork, isSettled } };
        }),
      ),

    commit: (request) =>
      reading(request, 'Failed to commit', (session) =>
        inOwnWorktree(session, async () => {
          // An objection is a text for the page, and nothing means that the commit went through.
          // Errors that are thrown take the other way, through reading.
          const objection = await commitAll(session.worktreePath, request.commitMessage);
          // Comes before the objection is looked at, so the status is read anew after a refused
          // commit too.
          refreshStatus(session);
          return objection ? refuse(objection) : { success: true };
        }),
      ),

    push: (request) =>
      reading(request, 'Git push failed', (session) =>
        inOwnWorktree(session, async () => {
          try {
            const data = await worktreeManager.gitPush(session.worktreePath);
            // Stands after the push, so a push that fails leaves the runs as they were. A plain
            // push stamps nothing.
            if (request.opensPullRequest) {
              stampSessionRunsPrOpen(databaseService.getDb(), session.id, deps.isRunExecuting);
            }
            return { success: true, data };
          } catch (error) {
            // Only a PushError carries git's output and the folder it ran in, which the page gets
            // beside the reason. Any other error goes up to reading, which answers with the
            // message alone.
            if (!(error instanceof PushError)) throw error;
            const { message, gitOutput: output, workingDirectory } = error;
            return { ...refuse(message), gitError: { output, workingDirectory } };
          }
        }),
      ),

    // The whole request goes along to landSession, and not its target alone as in rebaseToMain.
    squashAndRebaseToMain: (request) =>
      readingProject(request, 'Failed to land the session', (session, project) =>
        inOwnWorktree(session, () => landSession(deps, session, project, request)),
      ),

    // The same landing as squashAndRebaseToMain, but with the target alone. Anything else that the
    // request may hold does not reach landSession.
    rebaseToMain: (request) =>
      readingProject(request, 'Failed to land the session', (session, project) =>
        inOwnWorktree(session, () => landSession(deps, session, project, { target: request.target })),
      ),

    markComplete: (request) =>
      readingProject(request, 'Failed to mark the session as complete', (session, project) =>
        inOwnWorktree(session, () => markSessionComplete(deps, session, project.path)),
      ),

    cancelStatusForProject: ({ projectId }) =>
      answeringWithReason(logger, 'Error cancelling git status:', () => {
        // Goes by project and not by session, so there is no worktree to check. A project without
        // sessions hands on an empty list of ids.
        const sessions = databaseService.getAllSessions(projectId);
        gitStatusManager.cancelMultipleGitStatus(sessions.map(({ id }) => id));
        return { success: true };
      }),

    // The answer carries a function, and whoever subscribed owns it: the listener stays registered
    // until `unsubscribe` is called.
    subscribeWorktreeChanges: (request, listener) =>
      reading(request, 'Failed to watch the worktree', async ({ id, worktreePath }) => ({
        success: true,
        unsubscribe: changes.subscribe(id, worktreePath, listener),
      })),
  };
}
