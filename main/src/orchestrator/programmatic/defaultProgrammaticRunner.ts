/*
 * Takes a run from its stored definition to the end of its walk and turns a failed walk into an
 * error. `run` first settles which definition holds, then builds a step runner, which spawns the
 * agents, and a host, which answers for gates, findings and lanes, and hands both to a
 * `WorkflowController`. The two share the run's directives and build slots, so guidance that the
 * host sets reaches the next agent. What can change during a walk, such as the batch or the
 * permission mode, is passed on as a function and read when it is needed.
 */
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import {
  flattenSteps,
  isHumanGate,
  resolveWorkflowDefinition,
  type WorkflowDefinition,
} from '../../../../shared/types/workflows';
import { statement } from '../../database/statement';
import type { EffectiveAgent } from '../agents';
import { listRunOwnedIdeaIds } from '../runEntityOwnership';
import { requireWorktree } from '../sessions/requireWorktree';
import { resolveRunFrozenSpec } from '../specHash';
import { sweepBuildBreaks } from './buildBreaks';
import type { FanOutDriver, ProgrammaticRunContext, ProgrammaticRunner, StepReport } from './controllerTypes';
import type { EnvironmentActions } from './environmentActions';
import { findRevisionRequest, readGateResolutionNote, readStepGrounding } from './groundingReaders';
import { type LaneBuildSlots, laneBuildSlotsDisabled } from './laneBuildSlots';
import type { MonitorContext } from './monitor/chatPrompts';
import type { RunMonitor } from './monitorTypes';
import { ProgrammaticRunHost, type ProgrammaticRunHostArgs } from './programmaticRunHost';
import { createRunDirectives, type RunDirectives } from './runDirectives';
import { programmaticDisallowedTools, SpawnStepRunner, type StepSpawner } from './spawnStepRunner';
import { definitionMergesDecomposition } from './stepPrompt';
import { WorkflowController } from './workflowController';

/** Of a run's host, what is the same for all runs. */
type SharedHostArgs = Pick<
  ProgrammaticRunHostArgs,
  | 'reporter'
  | 'gate'
  | 'blockingGate'
  | 'systemicGate'
  | 'visualGate'
  | 'enqueueVisualVerification'
  | 'awaitReviewWritesSettled'
  | 'listRunReviewItems'
  | 'countMonitorResolves'
>;

/** What of it needs a run takes the run's id first. */
type ForRun<Name extends keyof ProgrammaticRunHostArgs> = {
  /**
   * An operation `(a: A) => R` of the host becomes `(runId: string, a: A) => R` here.
   * `NonNullable` strips the undefined of optional members, which would otherwise not match a
   * function type and end up as `never`.
   */
  [Key in Name]?: NonNullable<ProgrammaticRunHostArgs[Key]> extends (...args: infer Args) => infer Result
    ? (runId: string, ...args: Args) => Result
    : never;
};

/**
 * Many of these are optional, and one left out reaches the host or step runner as undefined. A new
 * operation that takes the run's id has to be named both here and in `hostArgsOf`; if it is
 * optional, the compiler does not notice when the second is forgotten.
 */
export interface DefaultProgrammaticRunnerDeps
  extends SharedHostArgs,
    ForRun<
      | 'forgetStepResults'
      | 'humanGateSkip'
      | 'readAdversarialReview'
      | 'annotateReviewItem'
      | 'resolveReviewItemAsMonitor'
      | 'fileMonitorFinding'
      | 'fileSetAsideFinding'
      | 'fileLaneTriageFinding'
      | 'fileRunScopedFinding'
      | 'fileVerificationSkippedFinding'
      | 'fileBuildBreakFinding'
      | 'readLaneTask'
      | 'adjustRunTask'
      | 'retireLaneRequests'
      | 'resolveVerificationPosture'
    > {
  db: DatabaseLike;
  logger: LoggerLike;
  spawner: StepSpawner;
  /**
   * Takes the run's id already in the form the host calls it, so it is passed on without binding.
   */
  stepResultRecorder?: (runId: string, report: StepReport) => void;
  /** What the run's settings say about its agents at present. */
  resolveAgents?: (runId: string) => EffectiveAgent[];
  /** At each step: people change it while the run is under way. */
  resolvePermissionMode?: (runId: string) => PermissionMode;
  /** Builds the supervisor and makes it known, so that people can talk to it also after the walk. */
  monitorFactory?: (ctx: MonitorContext) => RunMonitor;
  /**
   * Called only once the run has a batch, and not again after it has returned a driver.
   */
  fanOutDriverFactory?: (sprint: { runId: string; batchId: string; worktreePath: string }) => FanOutDriver;
  seedTasksProvider?: (batchId: string) => string | null;
  createLaneBuildSlots?: (worktreePath: string) => LaneBuildSlots;
  createEnvironmentActions?: (worktreePath: string) => EnvironmentActions;
  /** Before a walk goes on at a step: questions about how it stood before must not hold it up. */
  clearPendingGateItems?: (runId: string) => unknown;
  /**
   * Called after `clearPendingGateItems` has finished, and likewise not when the walk starts at a
   * human gate.
   */
  maybeResumeRun?: (runId: string) => unknown;
  /** Steps that pretend to run into a limit. Only while we develop. */
  fakeSystemicStepIds?: readonly string[];
}

/**
 * `batchId` is null as long as the run has no sprint.
 */
const batchOfRun = statement<[runId: string], { batchId: string | null }>(
  'SELECT batch_id AS batchId FROM workflow_runs WHERE id = ?',
);

/** Leads runs through their workflows. Everything that belongs to one walk is made for it and dropped after it. */
export class DefaultProgrammaticRunner implements ProgrammaticRunner {
  /**
   * The instance holds nothing but its dependencies, so walks of several runs can use it side by
   * side.
   */
  constructor(private readonly deps: DefaultProgrammaticRunnerDeps) {}

  async run(ctx: ProgrammaticRunContext): Promise<void> {
    // A caller that passes its own directives can change the guidance while the walk is under way.
    // Step runner, host and controller must get this same object, or a retry text set by one would
    // not be seen by the other.
    const { runId, signal, resumeFromStepId, completedStepIds, directives = createRunDirectives() } = ctx;
    // Comes first, so that a workflow without steps throws before a monitor or build slots are
    // made.
    const definition = this.resolveDefinition(ctx);
    const laneBuildSlots = laneBuildSlotsDisabled()
      ? undefined
      : this.deps.createLaneBuildSlots?.(ctx.worktreePath);
    const steps = this.createStepRunner(ctx, definition, directives, laneBuildSlots);
    const host = this.createHost(ctx, directives, laneBuildSlots);
    // Has to be finished before the walk starts, or it could sweep away a question that the new
    // walk has just asked.
    await this.settleOldQuestions(runId, definition, resumeFromStepId);
    const walk = new WorkflowController(steps, host);
    const result = await walk.run(runId, definition, signal, resumeFromStepId, completedStepIds, directives);
    // Only 'failed' throws. A walk that was aborted, or rejected at a human gate, is logged with
    // its outcome and resolves.
    if (result.outcome === 'failed') {
      const reason = `run ${runId} failed at step '${result.failedStepId ?? '?'}'`;
      throw new Error(`DefaultProgrammaticRunner: ${reason}`);
    }
    const { outcome } = result;
    this.deps.logger.info('[ProgrammaticRunner] programmatic run finished', {
      runId,
      outcome,
      steps: result.steps.length,
    });
  }

  /** What the run froze at its start; its workflow may have been edited since. */
  private resolveDefinition({ runId, workflow }: ProgrammaticRunContext): WorkflowDefinition {
    // Without a frozen spec, name and steps both come from the workflow in the context.
    const frozen = resolveRunFrozenSpec(this.deps.db, runId);
    const name = frozen?.workflowName ?? workflow.name;
    const definition = resolveWorkflowDefinition(name, frozen?.specJson ?? workflow.spec_json);
    if (!definition) throw new Error(`The workflow "${name}" has no steps that could be run.`);
    return definition;
  }

  /** A gate takes up its own question again. Any other step begins anew, and what was asked about it is void. */
  private async settleOldQuestions(
    runId: string,
    definition: WorkflowDefinition,
    resumeFromStepId: string | undefined,
  ): Promise<void> {
    // A fresh run has no `resumeFromStepId`, so no step matches and nothing is cleared; an id that
    // the definition does not know ends the same way. With steps a, gate g, b, resuming at 'g'
    // returns here and resuming at 'b' goes on.
    const step = flattenSteps(definition).find(({ id }) => id === resumeFromStepId);
    if (!step || isHumanGate(step)) return;
    await this.deps.clearPendingGateItems?.(runId);
    await this.deps.maybeResumeRun?.(runId);
  }

  private createStepRunner(
    {
      runId,
      panelId,
      sessionId,
      worktreePath,
      run,
      workflow,
      agentPermissionMode,
      injectEvent,
    }: ProgrammaticRunContext,
    definition: WorkflowDefinition,
    { stepGuidance, retryGuidance }: RunDirectives,
    laneBuildSlots: LaneBuildSlots | undefined,
  ): SpawnStepRunner {
    const { deps } = this;
    // Worked out once, as the definition stays the same for the whole walk.
    const mergedDecomposition = definitionMergesDecomposition(definition);
    // The agents are asked for again at each lookup, so changed settings count from the next step
    // on. An agent with the right key that pins nothing is passed over and gives undefined.
    const agentOf = (agentKey: string) =>
      deps.resolveAgents?.(runId).find((agent) => agent.agentKey === agentKey && isPinned(agent));
    const options = {
      ...{ panelId, sessionId, runId, worktreePath, laneBuildSlots, injectEvent },
      workflowName: workflow.name,
      model: run.model,
      promptRenderContext: {
        provider: run.agent_provider,
        runtime: run.agent_runtime,
        executionModel: run.execution_model,
      },
      // Without a resolver, or when it has no answer, the mode that the run was started with
      // holds.
      agentPermissionMode: () => deps.resolvePermissionMode?.(runId) ?? agentPermissionMode,
      resolveStepAgent: agentOf,
      disallowedTools: programmaticDisallowedTools(definition),
      // Stays in the map after reading, so it holds for each attempt at the step, unlike the retry
      // guidance below.
      stepGuidance: (stepId: string) => stepGuidance.get(stepId),
      // Reading uses the text up. If the host has set 'use tabs' for 'make', the first call
      // returns it and the next one undefined, so a later attempt is not told the same again.
      retryGuidance: (stepId: string) => {
        const guidance = retryGuidance.get(stepId);
        retryGuidance.delete(stepId);
        return guidance;
      },
      adversarialReviewMarkdown: (options?: { reportedSinceMs: number }) =>
        deps.readAdversarialReview?.(runId, options),
      // Gathered from the database for each step, so a prompt knows what earlier steps have
      // decided. `item` is there only for work on a single item; without it the grounding is that
      // of the run. The keys after the spread win over those of the same name in it.
      readGrounding: (_step: unknown, { item }: { item?: { id: string } }) => ({
        ...readStepGrounding(deps.db, runId, item?.id),
        mergedDecomposition,
        runOwnedIdeaIds: listRunOwnedIdeaIds(deps.db, runId),
        taskScope: this.readTaskScope(runId),
      }),
      // A run without a session skips the check, because there is nothing to look the worktree up
      // by.
      requireWorktree: () => run.session_id && requireWorktree(deps.db, run.session_id, worktreePath),
      fakeSystemicStepIds: deps.fakeSystemicStepIds,
    };
    return new SpawnStepRunner(deps.spawner, options, deps.logger);
  }

  /** A step of the same walk may have begun the sprint. */
  private readBatchId(runId: string): string | undefined {
    // A missing row and a null batch both come out as undefined.
    return batchOfRun(this.deps.db).get(runId)?.batchId ?? undefined;
  }

  private readTaskScope(runId: string): string | undefined {
    const batchId = this.readBatchId(runId);
    // `||` also turns null or an empty text from the provider into undefined, so callers have one
    // case for no scope.
    return (batchId && this.deps.seedTasksProvider?.(batchId)) || undefined;
  }

  private createHost(
    { runId, worktreePath, run, workflow, injectEvent }: ProgrammaticRunContext,
    { retryGuidance }: RunDirectives,
    laneBuildSlots: LaneBuildSlots | undefined,
  ): ProgrammaticRunHost {
    const { deps } = this;
    const { db, logger } = deps;
    const projectId = run.project_id;
    const monitorContext = { runId, projectId, workflowName: workflow.name, worktreePath };
    // The shared arguments are spread first; what is made for this run comes after them and would
    // win.
    return new ProgrammaticRunHost({
      ...hostArgsOf(deps, runId),
      ...{ runId, projectId, logger, injectEvent, laneBuildSlots },
      monitor: deps.monitorFactory?.(monitorContext),
      recordStepResult: deps.stepResultRecorder,
      // The other end of `retryGuidance` in the step runner, which takes the text out again. A
      // second text for the same step replaces one not yet read.
      setRetryGuidance: (stepId, text) => void retryGuidance.set(stepId, text),
      readGateResolutionNote: (stepId) => readGateResolutionNote(db, runId, stepId),
      findRevisionRequest: (stepIds) => findRevisionRequest(db, runId, stepIds),
      sweepBuildBreaks: () => sweepBuildBreaks(db, runId),
      environmentActions: deps.createEnvironmentActions?.(worktreePath),
      fanOut: this.fanOutProvider(runId, worktreePath),
    });
  }

  /** The driver is made once, but not before there is a sprint. */
  private fanOutProvider(runId: string, worktreePath: string): () => FanOutDriver | undefined {
    // Lives in the closure, so it belongs to this one walk.
    let driver: FanOutDriver | undefined;
    return () => {
      // Until there is a driver, each call looks for a batch. If the first step begins the sprint,
      // a call before it returns undefined and one after it makes the driver. From then on the
      // database is not asked, and the driver keeps its batch.
      const batchId = driver ? undefined : this.readBatchId(runId);
      if (batchId) driver = this.deps.fanOutDriverFactory?.({ runId, batchId, worktreePath });
      return driver;
    };
  }
}

/** One that says nothing about where it runs leaves that to its run. */
function isPinned({ runtime, model, providerModel, effort }: EffectiveAgent): boolean {
  // An agent with only a `model` counts as pinned; one where all four are null or undefined does
  // not.
  return Boolean(runtime ?? model ?? providerModel ?? effort);
}

function hostArgsOf(
  deps: DefaultProgrammaticRunnerDeps,
  runId: string,
): Omit<ProgrammaticRunHostArgs, 'runId' | 'projectId'> {
  // Puts the run's id in front: `bind(op)(a)` calls `op(runId, a)`. A missing operation stays
  // undefined instead of becoming a function that fails when called, so the host can tell that it
  // is not there. The operation is called without `deps` as its receiver and must not rely on
  // `this`.
  const bind = <Args extends unknown[], Result>(
    operation: ((runId: string, ...args: Args) => Result) | undefined,
  ) => operation && ((...args: Args) => operation(runId, ...args));
  // Members up to `countMonitorResolves` are the same for all runs and go through as they are; the
  // rest are tied to this run.
  return {
    reporter: deps.reporter,
    gate: deps.gate,
    blockingGate: deps.blockingGate,
    systemicGate: deps.systemicGate,
    visualGate: deps.visualGate,
    enqueueVisualVerification: deps.enqueueVisualVerification,
    awaitReviewWritesSettled: deps.awaitReviewWritesSettled,
    listRunReviewItems: deps.listRunReviewItems,
    countMonitorResolves: deps.countMonitorResolves,
    forgetStepResults: bind(deps.forgetStepResults),
    humanGateSkip: bind(deps.humanGateSkip),
    readAdversarialReview: bind(deps.readAdversarialReview),
    annotateReviewItem: bind(deps.annotateReviewItem),
    resolveReviewItemAsMonitor: bind(deps.resolveReviewItemAsMonitor),
    fileMonitorFinding: bind(deps.fileMonitorFinding),
    fileSetAsideFinding: bind(deps.fileSetAsideFinding),
    fileLaneTriageFinding: bind(deps.fileLaneTriageFinding),
    fileRunScopedFinding: bind(deps.fileRunScopedFinding),
    fileVerificationSkippedFinding: bind(deps.fileVerificationSkippedFinding),
    fileBuildBreakFinding: bind(deps.fileBuildBreakFinding),
    readLaneTask: bind(deps.readLaneTask),
    adjustRunTask: bind(deps.adjustRunTask),
    retireLaneRequests: bind(deps.retireLaneRequests),
    resolveVerificationPosture: bind(deps.resolveVerificationPosture),
  };
}
