/*
 * Turns a request to run a workflow into a row in `workflow_runs` and passes that run to the
 * executor. `launch` first checks the request without writing a run, then inserts the row, ties it
 * to the session's worktree, stores its seeds and a snapshot of its steps, and finally publishes
 * and queues it. A refusal before the insert leaves no run, while an error during the later
 * preparation marks a run that is still starting as failed. `startCopy` joins this path near its
 * end, for a run whose row already exists. The database carries the state between these steps, so
 * their order matters.
 */
import type { RuntimeMix, TuningLevel } from '../../../shared/tuning';
import type { CliSubstrate } from '../../../shared/types/executionModel';
import type { ExperimentArm } from '../../../shared/types/experiments';
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import type { Workflow } from '../../../shared/types/workflowRows';
import {
  isHalvoranWorkflowName,
  QUICK_WORKFLOW_NAME,
  resolveWorkflowDefinition,
  seedKindAccepts,
  seedKindOf,
  VERIFY_SETUP_WORKFLOW_NAME,
} from '../../../shared/types/workflows';
import { withoutAbsent } from '../../../shared/utils/withoutAbsent';
import { LIVE_RUN_STATUSES_SQL_IN } from '../../../shared/workflows/runStateMachine';
import { type DbSession, getSession, updateSession } from '../database/repositories/sessions';
import { statement } from '../database/statement';
import { errorMessage } from '../utils/errorMessage';
import { assertIdeaNotBusy } from './ideaBusy';
import type { RunExecutor } from './runExecutor';
import type { RunQueueRegistry } from './runQueueRegistry';
import type { RunStreamPublisher } from './runs/runEventBridge';
import type { RunGraphChoices } from './runs/runGraph';
import { redrive } from './runs/runQueueDiscipline';
import { buildStepsSnapshotJson } from './runs/stepsSnapshot';
import { announceRun, markRunStarting, readRunStatus, transitionToFailed } from './runs/transitions';
import { requireWorktree } from './sessions/requireWorktree';
import {
  type SessionPermissionModeDeps,
  updateSessionAgentPermissionMode,
} from './sessions/sessionPermissionMode';
import type { SprintLaneStore } from './sprintLaneStore';
import type { TaskChangeRouter } from './taskChangeRouter';
import type { VariantResolver } from './variantResolver';
import { loadVerifyConfig } from './verify/verifyConfig';
import type { WorkflowRegistry } from './workflowRegistry';
import { type RunLaunch, writeRunLaunch } from './workflowStore';

/** What is missing among the optional ones switches off what needs it. */
export interface RunLauncherDeps {
  db: DatabaseLike;
  workflowRegistry: Pick<
    WorkflowRegistry,
    'getById' | 'getRunById' | 'resolveEffectiveTuningLevel' | 'createRun'
  >;
  worktreeManager: {
    /** Of the branch that is checked out there; fails where there is none. */
    getProjectMainBranch(path: string): Promise<string>;
    /**
     * The commit found here is stored as the run's `base_sha`.
     */
    getHeadCommit(path: string): Promise<string>;
  };
  logger: LoggerLike;
  publisher?: RunStreamPublisher;
  /**
   * Execution needs this and `runQueues` together. With either one absent, the run is still
   * announced but not driven.
   */
  runExecutor?: Pick<RunExecutor, 'execute'>;
  runQueues?: RunQueueRegistry;
  /**
   * Without it the task ids of a launch lead to no batch, and `batch_id` stays unset.
   */
  sprintBatchCreator?: Pick<SprintLaneStore, 'createForRun'>;
  sessionPermission?: SessionPermissionModeDeps;
  variantResolver?: Pick<VariantResolver, 'resolveForLaunch'>;
  board?: Pick<
    TaskChangeRouter,
    'captureEntryStageIfUnset' | 'recomputeTaskExecutionStage' | 'recomputeTasksForBatch'
  >;
  /** Answers the lines that were missing. */
  excludeFromGit?: (projectPath: string, lines: readonly string[]) => Promise<{ added: string[] } | null>;
}

export interface LaunchOptions extends Pick<RunGraphChoices, 'frozenSpec'> {
  tuningLevel?: TuningLevel;
  /**
   * Giving a mix has the same effect on the choice of variant as `baseline`.
   */
  runtimeMix?: RuntimeMix;
  requestedVariantId?: string;
  /** Runs the workflow itself, without a draw among its variants. */
  baseline?: boolean;
  /**
   * A workflow whose seed kind is `idea` keeps just one of these; see `checkSeeds`.
   */
  ideaIds?: string[];
  /**
   * An empty string counts as given, and is refused by a workflow that takes no prompt.
   */
  seedPrompt?: string;
  experiment?: { experimentId: string; arm: ExperimentArm };
}

export interface LaunchedRun {
  runId: string;
  /** That of the session. */
  worktreePath: string;
  /**
   * Empty when no branch can be read from the worktree and the session has no base branch either.
   */
  branchName: string;
}

/**
 * `session_busy` can pass once the other run ends; `invalid_launch` means that the request or the
 * session itself does not fit.
 */
export type RunLaunchErrorCode = 'session_busy' | 'invalid_launch';

/** The run cannot be as it was asked for. */
export class RunLaunchError extends Error {
  override readonly name = 'RunLaunchError';

  constructor(
    readonly code: RunLaunchErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/**
 * Filled once in `launch` and then adjusted in place by `checkSeeds`. The busy checks and
 * `writeSeeds` read the adjusted values, so `checkSeeds` has to come before them.
 */
interface Seeds {
  taskId?: string;
  taskIds: string[];
  ideaId?: string;
  ideaIds: string[];
  /** An empty list says that somebody has chosen none. */
  findingIds?: string[];
  prompt?: string;
}

/**
 * Starts workflows in sessions. A run works in the worktree of its session, on whatever branch stands there; the
 * launch comes back once the run is in the hands of the executor.
 */
export class RunLauncher {
  constructor(private readonly deps: RunLauncherDeps) {}

  async launch(
    workflowId: string,
    projectPath: string,
    substrate?: CliSubstrate,
    taskId?: string,
    ideaId?: string,
    sessionId?: string,
    requestedPermissionMode?: PermissionMode,
    _baseBranch?: string,
    seedTaskIds?: string[],
    projectId?: number,
    requestedExecutionModel?: string,
    findingIds?: string[],
    requestedModel?: string,
    requestedEvalEnabled?: boolean,
    requestedVerifyEnabled?: boolean,
    options: LaunchOptions = {},
    requestedAgentProvider?: string,
    requestedAgentRuntime?: string,
  ): Promise<LaunchedRun> {
    const { db, workflowRegistry, logger } = this.deps;
    const workflow = workflowRegistry.getById(workflowId);
    if (!workflow) throw invalid(`RunLauncher.launch: workflow ${workflowId} not found`);
    const seeds: Seeds = {
      taskId,
      taskIds: seedTaskIds ?? [],
      ideaId,
      ideaIds: options.ideaIds ?? [],
      findingIds,
      prompt: options.seedPrompt,
    };
    const flow = checkSeeds(workflow, seeds);
    if (!sessionId) throw invalid('RunLauncher.launch: sessionId is required (run cannot be session-less)');
    const session = getSession(db, sessionId);
    if (!session) throw invalid(`RunLauncher.launch: session ${sessionId} not found`);
    // A missing `ideaId` becomes an empty list that `flat` removes, and the set drops repeats:
    // `ideaId` "a" with `ideaIds` ["a", "b"] checks "a" and "b" once each.
    const assertFree = () => {
      assertSessionIsFree(db, sessionId);
      for (const id of new Set([seeds.ideaId ?? [], seeds.ideaIds].flat())) assertIdeaNotBusy(db, id);
    };
    // This early check spares a launch that is bound to be refused the choice of a variant and the
    // reading of the verify configuration.
    assertFree();
    // A session without a path passes here and is turned down in `host`, by which time the run
    // exists and is recorded as failed.
    if (session.worktree_path) requireWorktree(db, sessionId);

    const variant = this.pickVariant(workflowId, options);
    // The one await ahead of the insert, and so the moment in which another launch can take the
    // session.
    const projectVerifyConfig = (await loadVerifyConfig(projectPath, logger)) ?? undefined;

    assertFree(); // somebody else may have been quicker meanwhile; from here to the insert nobody can
    // No await may come between the check above and `markRunStarting` below, or two launches could
    // both find the session free. Setting up verification forces `requestedVerifyEnabled` to true
    // whatever was asked; `flow` is the definition's id, so the name of the workflow does not
    // decide this. The fields of the variant are spread in last.
    const created = workflowRegistry.createRun(
      workflowId,
      substrate,
      sessionId,
      requestedPermissionMode,
      withoutAbsent({
        projectId,
        requestedExecutionModel,
        requestedModel,
        requestedEvalEnabled,
        requestedVerifyEnabled: flow === VERIFY_SETUP_WORKFLOW_NAME ? true : requestedVerifyEnabled,
        requestedAgentProvider,
        requestedAgentRuntime,
        tuningLevel: options.tuningLevel,
        runtimeMix: options.runtimeMix,
        frozenSpec: options.frozenSpec,
        experimentId: options.experiment?.experimentId,
        experimentArm: options.experiment?.arm,
        projectVerifyConfig,
        ...variant,
      }),
    );
    const { runId } = created;
    announceRun(db, markRunStarting(db, runId));
    // The row now counts as live and blocks its session. Whatever throws from here on must
    // therefore end in the catch, or the session would stay busy with a run that nobody drives.
    try {
      const launched = await this.host(runId, session);
      // The caller's project wins over that of the workflow, whose own may be null; with neither
      // there can be no sprint batch.
      await this.writeSeeds(runId, seeds, projectId ?? workflow.project_id, created.substrate);
      // The mode has gone to `createRun` already; here it is set on the session too. When none was
      // asked for, the session keeps the one it has.
      if (requestedPermissionMode && this.deps.sessionPermission) {
        updateSessionAgentPermissionMode(this.deps.sessionPermission, sessionId, requestedPermissionMode);
      }
      // Stored before `start`, so that the executor and whoever hears of the run find the steps in
      // place.
      writeRunLaunch(db, runId, { steps_snapshot_json: buildStepsSnapshotJson(db, runId, workflow) });
      await this.ensureGitExcludeEntry(projectPath);
      this.start({ ...launched, workflowId, sessionId });
      return launched;
    } catch (error) {
      // The status is read afresh because the run may have moved on during the awaits. If it was
      // cancelled meanwhile, for instance, that outcome stands and is not overwritten with a
      // failure. The caller gets the original error either way.
      const fromStatus = readRunStatus(db, runId);
      if (fromStatus === 'starting') {
        announceRun(db, transitionToFailed(db, { runId, fromStatus, errorMessage: errorMessage(error) }));
      }
      throw error;
    }
  }

  /** For a run that takes the place of another, with all that this one had been given. */
  startCopy(runId: string): void {
    const { db, workflowRegistry, sessionPermission } = this.deps;
    const run = workflowRegistry.getRunById(runId);
    // Without a move to `starting`, or without a row, the method returns quietly: nothing is
    // announced and nothing is queued. This keeps a run that cannot enter that state from being
    // driven.
    const move = markRunStarting(db, runId);
    if (!run || !move) return;
    announceRun(db, move);
    const { workflow_id: workflowId, session_id, worktree_path, branch_name } = run;
    // A run that has no session goes under its own id instead.
    const sessionId = session_id ?? runId;
    sessionPermission?.sessionManager.refreshSessionFromDatabase(sessionId);
    this.start({
      runId,
      workflowId,
      sessionId,
      worktreePath: worktree_path ?? '',
      branchName: branch_name ?? '',
    });
  }

  /** Keeps the worktrees of sessions and the drafts of prototypes out of the project's status. Never fails. */
  async ensureGitExcludeEntry(projectPath: string): Promise<void> {
    // The answer is undefined when the dependency is absent and may be null when it is present;
    // both end the method below. So does an empty `added`, which means that a project whose lines
    // are already there logs nothing.
    const excluded = await this.deps.excludeFromGit?.(projectPath, [
      '.halvoran/worktrees/',
      '.halvoran/prototype/',
    ]);
    if (!excluded?.added.length) return;
    this.deps.logger.info(
      `RunLauncher: excluded ${excluded.added.join(', ')} via git exclude in ${projectPath}`,
    );
  }

  /**
   * Gives the part of the `createRun` fields that depends on the variant, or an empty object when
   * there is no resolver or no assignment. The tuning level is resolved first because the resolver
   * chooses with it.
   */
  private pickVariant(workflowId: string, options: LaunchOptions) {
    const { workflowRegistry, variantResolver } = this.deps;
    const { tuningLevel, requestedVariantId, runtimeMix, baseline = false } = options;
    const level = workflowRegistry.resolveEffectiveTuningLevel(workflowId, tuningLevel);
    const assignment = variantResolver?.resolveForLaunch(workflowId, level, requestedVariantId, {
      baseline: baseline || runtimeMix !== undefined, // a mix belongs to the workflow itself
    });
    if (!assignment) return {};
    const { variant, source, rotationExperimentId } = assignment;
    // The experiment id is kept only if the variant came from a rotation; for another source the
    // expression gives false, then undefined, and the key is dropped. An assignment without a
    // variant can still carry that id. Nulls become undefined so that `withoutAbsent` removes them
    // as well.
    return withoutAbsent({
      rotationExperimentId: (source === 'rotation' && rotationExperimentId) || undefined,
      ...(variant && {
        variantId: variant.variantId,
        variantLabel: variant.variantLabel,
        variantSpecJson: variant.specJson,
        variantModel: variant.model ?? undefined,
        variantExecutionModel: variant.executionModel ?? undefined,
        variantAgentProvider: variant.agentProvider ?? undefined,
        variantAgentRuntime: variant.agentRuntime ?? undefined,
      }),
    });
  }

  /**
   * Ties the run and the session to each other. Both git reads come before the writes, so a
   * session is not pointed at a run whose worktree could not be read.
   */
  private async host(runId: string, session: DbSession): Promise<LaunchedRun> {
    const { db, worktreeManager, sessionPermission } = this.deps;
    const { worktree_path: worktreePath, base_branch: baseBranch } = session;
    if (session.in_place) {
      throw invalid(
        `Session ${session.id} works directly in the project checkout (in-place). A workflow needs a worktree.`,
      );
    }
    if (!worktreePath) throw invalid(`Session ${session.id} has no worktree_path.`);
    const branchName = await worktreeManager.getProjectMainBranch(worktreePath).catch(() => baseBranch ?? ''); // a detached HEAD
    // Unlike the branch, the commit has no fallback: if it cannot be read, the error goes up to
    // `launch` and the run fails.
    const baseSha = await worktreeManager.getHeadCommit(worktreePath);
    writeRunLaunch(db, runId, { worktree_path: worktreePath, branch_name: branchName, base_sha: baseSha });
    updateSession(db, session.id, { run_id: runId });
    // Has to follow the update, which went straight to the database, so that the session manager
    // picks up the new `run_id`.
    sessionPermission?.sessionManager.refreshSessionFromDatabase(session.id);
    return { runId, worktreePath, branchName };
  }

  private async writeSeeds(
    runId: string,
    { taskId, taskIds, ideaId, ideaIds, findingIds, prompt }: Seeds,
    projectId: number | null,
    substrate: CliSubstrate,
  ): Promise<void> {
    const { db, sprintBatchCreator, board } = this.deps;
    // A batch needs at least one task and a known project. It is created before the links are
    // written because its id is one of them.
    const batch =
      taskIds.length > 0 && projectId !== null
        ? sprintBatchCreator?.createForRun(projectId, substrate, taskIds)
        : undefined;
    // With `ideaIds` ["a", "b"], `seed_idea_id` is "a" and `seed_idea_ids` holds the whole list as
    // JSON. With only `ideaId` "a", the single column is set and the list stays absent. An empty
    // `findingIds` is still truthy and is stored as "[]", which keeps "none chosen" apart from
    // "not asked".
    const links: RunLaunch = {
      task_id: taskId,
      batch_id: batch?.batchId,
      seed_idea_id: ideaIds[0] ?? ideaId,
      seed_idea_ids: ideaIds.length > 0 ? JSON.stringify(ideaIds) : undefined,
      seed_finding_ids: findingIds && JSON.stringify(findingIds),
      seed_prompt: prompt,
    };
    writeRunLaunch(db, runId, withoutAbsent(links));
    // The entry stage is captured before the recomputation, which may move the task to another
    // stage.
    if (taskId) {
      await board?.captureEntryStageIfUnset(taskId, runId);
      await board?.recomputeTaskExecutionStage(taskId);
    }
    if (batch) await board?.recomputeTasksForBatch(batch.batchId);
  }

  /**
   * The last step for new runs and copies alike. Publishing comes before queueing, so listeners
   * learn of the run before its execution can report anything.
   */
  private start(run: LaunchedRun & { workflowId: string; sessionId: string }): void {
    const { publisher, runExecutor, runQueues, logger } = this.deps;
    publisher?.publish(run.runId, {
      type: 'run_started',
      payload: run,
      timestamp: new Date().toISOString(),
    });
    if (!runExecutor || !runQueues) return;
    const failureText = '[RunLauncher] execute() rejected after the launch';
    // Deliberately not awaited: the launch is complete once the run is queued. A later rejection
    // of `execute` is logged with `failureText` and does not reach the caller of `launch`.
    void redrive(run.runId, () => {}, { runQueues, runExecutor, logger, failureText });
  }
}

function invalid(message: string): RunLaunchError {
  return new RunLaunchError('invalid_launch', message);
}

/** A copy of one of our workflows takes what the original takes. Answers of which one it is, if any. */
function checkSeeds(workflow: Workflow, seeds: Seeds): string | undefined {
  // Resolved from the name and the stored spec together, so the checks below follow the definition
  // and not the name alone.
  const definition = resolveWorkflowDefinition(workflow.name, workflow.spec_json);
  const kind = seedKindOf(definition);
  // Only a list with something in it is checked; an empty one passes for every kind of workflow.
  if (seeds.taskIds.length > 0 && !seedKindAccepts(kind, 'taskIds')) {
    throw invalid("seedTaskIds is only valid for the 'sprint' workflow");
  }
  if (seeds.ideaIds.length > 0 && !seedKindAccepts(kind, 'ideaIds')) {
    throw invalid("ideaIds is only valid for the 'planner' workflow");
  }
  // Such a workflow works on a single idea. Given no `ideaId` and `ideaIds` ["a", "b"], it keeps
  // "a" and forgets "b"; an `ideaId` that was given stays. Clearing the list also means that the
  // busy check and the stored links see that one idea alone.
  if (kind === 'idea') {
    seeds.ideaId ??= seeds.ideaIds[0];
    seeds.ideaIds = [];
  }
  // Nobody but the person knows what a workflow of their own needs to hear.
  const takesWords = definition?.id === 'launch' || !isHalvoranWorkflowName(definition?.id);
  if (seeds.prompt !== undefined && !takesWords) {
    throw invalid("seedPrompt is only valid for the 'launch' workflow");
  }
  return definition?.id;
}

/**
 * Runs of the quick workflow are left out, so they do not block a launch in the same session. One
 * row is enough, as it is needed only to refuse and to name the workflow in the message.
 */
const liveFlowOf = statement<[sessionId: string], { name: string }>(`
  SELECT workflows.name FROM workflow_runs run JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.session_id = ? AND run.status IN ${LIVE_RUN_STATUSES_SQL_IN}
    AND workflows.name <> '${QUICK_WORKFLOW_NAME}' LIMIT 1`);

function assertSessionIsFree(db: DatabaseLike, sessionId: string): void {
  const flow = liveFlowOf(db).get(sessionId);
  if (!flow) return;
  const message = `This session already has a running workflow, "${flow.name}". Wait until it ends, or cancel it.`;
  throw new RunLaunchError('session_busy', message);
}
