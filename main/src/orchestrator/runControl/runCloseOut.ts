/**
 * The end of a run that has a worktree of its own. Older releases started such runs; those of today work in the
 * worktree of a session and end with it.
 */
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { allowedSourcesFor } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { announceRun, moveRun, transitionToCanceled } from '../runs/transitions';

/**
 * The optional members belong to the last part of the teardown, where one that is absent is simply
 * passed over.
 */
export interface RunCloseoutDeps {
  worktreeManager: {
    getProjectMainBranch(projectPath: string): Promise<string>;
    squashAndMergeWorktreeToMain(
      projectPath: string,
      worktreePath: string,
      mainBranch: string,
      commitMessage: string,
    ): Promise<void>;
    mergeWorktreeToMain(projectPath: string, worktreePath: string, mainBranch: string): Promise<void>;
    removeWorktreeByPath(projectPath: string, worktreePath: string): Promise<void>;
    deleteBranch(projectPath: string, branch: string, options: { force: boolean }): Promise<unknown>;
    gitPush(worktreePath: string): Promise<unknown>;
    getRemoteUrlAndBranch(worktreePath: string): Promise<{ remoteUrl: string; branchName: string }>;
  };
  sessionManager: { getProjectById(projectId: number): { path: string } | null | undefined };
  /** Ends its agents at once, and its shells, none of which may outlive the worktree. */
  endProcesses: (runId: string) => Promise<unknown>;
  clearPendingApprovalsForRun: (runId: string) => void;
  disposeMonitorResources: (runId: string) => void;
  cancelVerificationsForRun?: (runId: string) => unknown;
  reapRunArtifacts?: (projectId: number, runId: string) => unknown;
  reapPrototypeServers?: (runId: string) => unknown;
  logger: LoggerLike;
}

export type CloseOutRefusalCode = 'not_found' | 'no_worktree' | 'session_hosted';

/**
 * Thrown only while the run is being looked up, before anything has changed. The code lets a
 * caller tell a run that cannot be closed out this way from a failure midway.
 */
export class CloseOutRefusal extends Error {
  override readonly name = 'CloseOutRefusal';

  constructor(
    readonly code: CloseOutRefusalCode,
    message: string,
  ) {
    super(message);
  }
}

interface RunRow {
  worktreePath: string | null;
  branchName: string | null;
  projectId: number;
  sessionId: string | null;
}

const runById = statement<[runId: string], RunRow>(`
  SELECT worktree_path AS worktreePath, branch_name AS branchName, project_id AS projectId, session_id AS sessionId
  FROM workflow_runs WHERE id = ?`);

/**
 * A run that has passed every check: it has a worktree, a known project and no session. Its branch
 * name may still be null, and then no branch is deleted.
 */
interface OwnRun extends Pick<RunRow, 'branchName' | 'projectId'> {
  runId: string;
  worktreePath: string;
  projectPath: string;
}

/**
 * Each way of closing out a run calls this first. The order of the checks decides the code: a run
 * with a session but no worktree is refused as 'no_worktree', not as 'session_hosted'.
 */
function resolveRunForCloseout(db: DatabaseLike, runId: string, deps: RunCloseoutDeps): OwnRun {
  const run = runById(db).get(runId);
  if (!run) throw new CloseOutRefusal('not_found', `Run ${runId} not found`);
  const { worktreePath, branchName, projectId, sessionId } = run;
  if (!worktreePath) throw new CloseOutRefusal('no_worktree', `Run ${runId} has no worktree to close out`);
  const project = deps.sessionManager.getProjectById(projectId);
  if (!project) {
    throw new CloseOutRefusal('not_found', `Project ${projectId} not found for run ${runId}`);
  }
  if (sessionId) {
    const message = `Run ${runId} is session-hosted: land, push or dismiss its session instead.`;
    throw new CloseOutRefusal('session_hosted', message);
  }
  return { runId, worktreePath, branchName, projectId, projectPath: project.path };
}

/**
 * Lands the worktree on the main branch, records the run as completed and then clears up. A
 * landing that fails for any reason but having nothing to land throws before the row is written,
 * so the run keeps its status and its worktree.
 */
export async function mergeRun(
  db: DatabaseLike,
  runId: string,
  { strategy, commitMessage }: { strategy: 'squash' | 'preserve'; commitMessage?: string },
  deps: RunCloseoutDeps,
): Promise<void> {
  const run = resolveRunForCloseout(db, runId, deps);
  const { projectPath, worktreePath, branchName } = run;
  const { worktreeManager } = deps;
  const mainBranch = await worktreeManager.getProjectMainBranch(projectPath);
  try {
    if (strategy === 'squash') {
      // A message of blanks counts as none: for a branch named 'own' it becomes 'Land own', and
      // without a branch name the run id stands in. A usable message is passed on untrimmed.
      const message = commitMessage?.trim() ? commitMessage : `Land ${branchName ?? runId}`;
      await worktreeManager.squashAndMergeWorktreeToMain(projectPath, worktreePath, mainBranch, message);
    } else {
      await worktreeManager.mergeWorktreeToMain(projectPath, worktreePath, mainBranch);
    }
  } catch (error) {
    // A planner writes to the board alone and has nothing to land.
    if (!(error instanceof Error && 'reason' in error && error.reason === 'nothing_to_land')) throw error;
  }
  complete(db, runId, 'merged');
  await tearDown(run, deps, { isBranchDone: true, isDelivered: true });
}

/**
 * Pushes the branch and answers where it went. The pull request itself is not opened here.
 */
export async function createRunPullRequest(
  db: DatabaseLike,
  runId: string,
  deps: RunCloseoutDeps,
): Promise<{ remoteUrl: string; branchName: string }> {
  const run = resolveRunForCloseout(db, runId, deps);
  await deps.worktreeManager.gitPush(run.worktreePath);
  // Asked while the worktree still exists, as the teardown below removes the path it is read from.
  const remote = await deps.worktreeManager.getRemoteUrlAndBranch(run.worktreePath);
  complete(db, runId, 'pr_open');
  // The local branch is kept, unlike after a merge or a dismissal.
  await tearDown(run, deps, { isBranchDone: false, isDelivered: true });
  return remote;
}

export async function dismissRun(db: DatabaseLike, runId: string, deps: RunCloseoutDeps): Promise<void> {
  const run = resolveRunForCloseout(db, runId, deps);
  // Awaited before the status is written, so the run is not marked as canceled while its agents
  // are still being ended. The teardown calls this once more.
  await deps.endProcesses(runId);
  announceRun(db, transitionToCanceled(db, { runId, outcome: outcomeOf(db, runId) ?? 'dismissed' }));
  await tearDown(run, deps, { isBranchDone: true, isDelivered: false });
}

/**
 * Writes status and outcome in one move. An outcome that is already in the row wins: 'pr_open'
 * stays even when 'merged' is passed, and only a null one is filled in.
 */
function complete(db: DatabaseLike, runId: string, outcome: string): void {
  const columns = { outcome: outcomeOf(db, runId) ?? outcome };
  announceRun(db, moveRun(db, runId, { from: allowedSourcesFor('completed'), to: 'completed', columns }));
}

const selectOutcome = statement<[runId: string], { outcome: string | null }>(
  'SELECT outcome FROM workflow_runs WHERE id = ?',
);

/**
 * Gives null for a run without an outcome and undefined for a missing row. Callers use ??, which
 * treats both alike.
 */
function outcomeOf(db: DatabaseLike, runId: string): string | null | undefined {
  return selectOutcome(db).get(runId)?.outcome;
}

/** What became of the run is written, so nothing here but the worktree itself can fail it. */
async function tearDown(
  { runId, projectId, projectPath, worktreePath, branchName }: OwnRun,
  deps: RunCloseoutDeps,
  { isBranchDone, isDelivered }: { isBranchDone: boolean; isDelivered: boolean },
): Promise<void> {
  deps.clearPendingApprovalsForRun(runId);
  deps.disposeMonitorResources(runId);
  await deps.endProcesses(runId);
  // Comes after the processes have ended, since they may still be using the directory, and before
  // the branch is deleted, because git refuses to delete a branch that is checked out in a
  // worktree. If this throws, neither the branch nor the steps below are dealt with.
  await deps.worktreeManager.removeWorktreeByPath(projectPath, worktreePath);
  // A squashed branch is no ancestor of the main one.
  if (isBranchDone && branchName)
    await deps.worktreeManager.deleteBranch(projectPath, branchName, { force: true });

  // Wrapped in functions so that nothing starts before its turn in the loop, and so that one that
  // throws at once is caught just like one that rejects. The keys serve as names in the log.
  const rest = {
    cancelVerificationsForRun: () => deps.cancelVerificationsForRun?.(runId),
    // After a dismissal isDelivered is false, so the artifacts are not reaped and the loop merely
    // awaits false.
    reapRunArtifacts: () => isDelivered && deps.reapRunArtifacts?.(projectId, runId),
    reapPrototypeServers: () => deps.reapPrototypeServers?.(runId),
  };
  for (const [name, step] of Object.entries(rest)) {
    try {
      // Awaited one by one, so a step begins only when the one before it has finished or failed.
      await step();
    } catch (error) {
      const context = { runId, error: errorMessage(error) };
      deps.logger.error(`[runs.closeout] ${name} failed — proceeding`, context);
    }
  }
}
