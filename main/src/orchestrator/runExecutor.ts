import { type AgentProvider } from '../../../shared/agents';
import { providerLabel, providerSupportsOrchestrated } from '../../../shared/types/executionModel';
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { DatabaseLike } from '../../../shared/types/seams';
import type { Workflow, WorkflowRunRow } from '../../../shared/types/workflowRows';
import type { RunStatus } from '../../../shared/workflows/runStateMachine';
import type { CliSpawnOptions, CliTurnEvent } from '../services/panels/cli/cliContract';
import type { SubstrateDispatchFacade } from '../services/substrateDispatchFacade';
import { errorMessage } from '../utils/errorMessage';
import { AgentInvocationStore } from './agentInvocationStore';
import { type ProgrammaticRunner, type RunDirectives, type StepStatus } from './programmatic';
import { MonitorRegistry } from './programmatic/monitor/monitorRegistry';
import { NextTurns } from './runs/nextTurns';
import { bridgeEvents, type RunStreamPublisher } from './runs/runEventBridge';
import { composeTurnPrompt, type TurnPromptDeps } from './runs/runPrompt';
import { RunSteering } from './runs/runSteering';
import { requireWorktree } from './sessions/requireWorktree';
import { resolveRunAgentPermissionMode } from './sessions/sessionPermissionMode';

export { RESUME_CONTINUE_PROMPT } from './runs/runPrompt';

/** Each writes one edge of the run's status, and tells of it. Throws when somebody else has moved the run. */
export interface LifecycleTransitions {
  /** With the first message of an agent. */
  running(runId: string): void;
  restAwaitingReview(runId: string): void;
  /** When somebody types into the terminal of a run that rests. */
  resumed(runId: string): void;
  failed(runId: string, fromStatus: RunStatus, message: string): void;
  canceled(runId: string): void;
}

/** What is missing among the optional ones switches off what needs it. */
export interface RunExecutorDeps extends TurnPromptDeps {
  spawner: Pick<SubstrateDispatchFacade, 'spawnCliProcess' | 'abort'>;
  registry: {
    getRunById(runId: string): WorkflowRunRow | null;
    getById(workflowId: string): Workflow | null;
  };
  lifecycleTransitions?: LifecycleTransitions;
  db?: DatabaseLike;
  publisher?: RunStreamPublisher;
  source?: Pick<SubstrateDispatchFacade, 'on' | 'off'>;
  stepEmitter?: { emit(runId: string, status: StepStatus): void };
  getDefaultAgentPermissionMode?: () => unknown;
  programmaticRunner?: ProgrammaticRunner;
  /** Stages the text and drives the run again, without waiting for that: it is called within a task of the run's queue. */
  queuedInputDeliverer?: { deliver(runId: string, text: string): void };
  /** Whether a terminal agent has only handed over to a workflow of its own, which will call it again. */
  hasRunningDynamicWorkflow?: (runId: string) => boolean;
  /** Whether a question of an agent that has died still waits for its answer. */
  hasOpenQuestion?: (runId: string) => boolean;
  /** Settles what open gates have announced elsewhere, once the run rests. */
  reconcileAtSettle?: (runId: string) => unknown;
}

/** One turn of the agent that leads a run, or one walk through its steps. */
interface Execution {
  /** Somebody has ended it, and writes the status of the run themselves. */
  isStopped: boolean;
  /** Only a walk has it. */
  walk?: AbortController;
  undo: (() => void)[];
}

/** Statuses in which somebody has decided meanwhile that the run does not go on. */
const AT_REST: readonly RunStatus[] = ['canceled', 'completed', 'failed', 'paused'];

/**
 * Drives runs: each `execute` is one turn of the agent that leads the run, or one walk through its steps, and ends
 * with the run at rest or failed. It never completes a run; people do.
 *
 * Whoever calls `execute` does so as a task of the run's queue; see runs/runQueueDiscipline.ts. What the turn is to be
 * about is staged before, and forgotten at its end.
 */
export class RunExecutor {
  private readonly executions = new Map<string, Execution>();
  private readonly next: NextTurns;
  private readonly steering: RunSteering;
  private isPaused = false;

  constructor(private readonly deps: RunExecutorDeps) {
    this.next = new NextTurns(deps.db);
    this.steering = new RunSteering(deps);
  }

  /** Fails with what failed the run, after that is written. A run that somebody stops has not failed. */
  async execute(runId: string): Promise<void> {
    const { registry, logger, programmaticRunner } = this.deps;
    const run = registry.getRunById(runId);
    const workflow = run && registry.getById(run.workflow_id);
    if (!run || !workflow || AT_REST.includes(run.status) || this.isPaused) {
      logger.info('[RunExecutor] the run is left alone', { runId, status: run?.status ?? 'gone' });
      this.next.forget(runId);
      this.next.endDelivery(runId, false);
      return;
    }
    const execution: Execution = { isStopped: false, undo: [] };
    this.executions.set(runId, execution);
    // A person's own words are for an agent, also where the walk that they were said into has ended.
    const isWalk = run.execution_model === 'programmatic' && !this.next.of(runId).nudge;
    const runner = isWalk ? programmaticRunner : undefined;
    try {
      if (runner) await this.walk(run, workflow, runner, execution);
      else await this.runTurn(run, workflow, execution);
      if (!this.isStopped(execution)) await this.rest(runId, execution);
    } catch (error) {
      if (this.isStopped(execution)) return;
      if (this.fail(runId, execution, error)) throw error;
    } finally {
      this.tearDown(runId, execution);
    }
  }

  /** From the start of an execution to its end; a terminal may rest several times in between. */
  hasActiveExecution(runId: string): boolean {
    return this.executions.has(runId);
  }

  /** Whether something is under way that nobody has stopped. */
  isGoingOn(runId: string): boolean {
    const execution = this.executions.get(runId);
    return execution !== undefined && !this.isStopped(execution);
  }

  // The next turn

  setPendingNudge(runId: string, text: string, { hideFromTranscript = false } = {}): void {
    this.next.stage(runId, { nudge: { text, isHidden: hideFromTranscript } });
  }

  setPendingResume(runId: string): void {
    this.next.stage(runId, { isResume: true });
  }

  setPendingResumeStep(runId: string, stepId: string): void {
    this.next.stage(runId, { resumeStepId: stepId });
  }

  setPendingCompletedSteps(runId: string, stepIds: string[]): void {
    this.next.stage(runId, { completedStepIds: stepIds });
  }

  /** Keeps what a person says during a turn. It becomes the next one. */
  queueInput(runId: string, text: string): void {
    this.next.keep(runId, text);
  }

  /** For a message that is taken back. False when it is under way already. */
  dequeueInput(runId: string, text: string): boolean {
    return this.next.takeBack(runId, text);
  }

  listQueuedInput(runId: string): string[] {
    return this.next.listKept(runId);
  }

  /** True when there was something to say: the run then goes on at once. */
  drainQueuedInputAtRest(runId: string): boolean {
    const { queuedInputDeliverer } = this.deps;
    const text = queuedInputDeliverer && this.next.takeAll(runId);
    if (text === undefined) return false;
    queuedInputDeliverer?.deliver(runId, text);
    return true;
  }

  // Stopping

  /** Ends what the run does at the moment. The caller writes its status, in the run's queue. */
  async stopRun(runId: string): Promise<void> {
    const execution = this.executions.get(runId);
    if (execution) execution.isStopped = true;
    this.requestProgrammaticCancel(runId); // first, or the walk would start the next agent
    await this.deps.spawner.abort(runId);
  }

  /** True when there was a walk to end. */
  requestProgrammaticCancel(runId: string): boolean {
    const walk = this.executions.get(runId)?.walk;
    walk?.abort();
    return walk !== undefined;
  }

  /** Cancels every run that is at work. */
  async cancel(): Promise<void> {
    for (const [runId, execution] of [...this.executions]) {
      if (this.executions.get(runId) !== execution) continue;
      await this.stopRun(runId);
      this.write(runId, ({ canceled }) => canceled(runId));
      this.emitStep(runId, 'done');
      this.tearDown(runId, execution);
    }
  }

  /** For a quit: whatever ends from now on was cut off, and the next start decides what becomes of it. */
  pause(): void {
    this.isPaused = true;
    // A step whose agent ends with the program would count as done.
    for (const { walk } of this.executions.values()) walk?.abort();
  }

  // Steering a walk

  addUserSkip(runId: string, stepId: string): void {
    this.steering.skip(runId, stepId, true);
  }

  removeUserSkip(runId: string, stepId: string): void {
    this.steering.skip(runId, stepId, false);
  }

  setStepGuidance(runId: string, stepId: string, text: string): void {
    this.steering.guide(runId, stepId, text);
  }

  peekRunDirectives(runId: string): RunDirectives | undefined {
    return this.steering.peek(runId);
  }

  getOrCreateRunDirectives(runId: string): RunDirectives {
    return this.steering.of(runId);
  }

  /** Sends one lane back. The caller has checked the step, and ends the turn that the lane's agent is in. */
  requestLaneRewind(runId: string, itemId: string, stepId: string): void {
    this.steering.rewindLane(runId, itemId, stepId);
  }

  /** What an agent would be told that led the run from its beginning. */
  composeLaunchPrompt(runId: string): string {
    const { registry } = this.deps;
    const run = registry.getRunById(runId);
    const workflow = run && registry.getById(run.workflow_id);
    if (!run || !workflow) throw new Error(`Run ${runId} has no workflow any more.`);
    return composeTurnPrompt(run, workflow, {}, this.deps).prompt;
  }

  /** Answers the function with which the run's supervisor speaks into the transcript. */
  ensureProgInjectEvent(runId: string): (event: object) => void {
    return this.steering.openTranscript(runId);
  }

  /** When the run's work is delivered or given up, and nobody talks to its supervisor any more. */
  disposeMonitorResources(runId: string): void {
    MonitorRegistry.getInstance().unregister(runId);
    this.steering.dispose(runId);
    this.next.dropKept(runId);
  }

  // One execution

  private async runTurn(run: WorkflowRunRow, workflow: Workflow, execution: Execution): Promise<void> {
    const { spawner, db } = this.deps;
    this.assertDrivable(run);
    this.followEvents(run.id, execution);
    this.emitStep(run.id, 'running');
    const { prompt, systemPromptAppend, hidePromptFromTranscript, isResumed } = composeTurnPrompt(
      run,
      workflow,
      this.next.of(run.id),
      this.deps,
    );
    if (run.substrate === 'interactive') this.followTerminal(run.id, execution);
    const conversation = db && new AgentInvocationStore(db).getLatestTopLevelResumeTarget(run.id);
    const resumeSessionId = conversation?.externalSessionId ?? run.claude_session_id ?? undefined;
    const turn = spawner.spawnCliProcess({
      panelId: run.id,
      sessionId: run.id,
      runId: run.id,
      worktreePath: run.worktree_path ?? '',
      prompt,
      hidePromptFromTranscript,
      systemPromptAppend: systemPromptAppend || undefined,
      agentPermissionMode: this.permissionModeOf(run),
      model: run.model ?? undefined,
      resumeSessionId: isResumed ? resumeSessionId : undefined,
    } satisfies CliSpawnOptions);
    try {
      await turn;
      this.next.endDelivery(run.id, true);
    } finally {
      this.next.endDelivery(run.id, false); // unless the agent had it by then
    }
  }

  private async walk(
    run: WorkflowRunRow,
    workflow: Workflow,
    runner: ProgrammaticRunner,
    execution: Execution,
  ): Promise<void> {
    const { id: runId } = run;
    const { resumeStepId, completedStepIds } = this.next.of(runId);
    execution.walk = new AbortController();
    this.assertWorktree(run);
    this.followEvents(runId, execution);
    await runner.run({
      runId,
      panelId: runId,
      sessionId: runId,
      worktreePath: run.worktree_path ?? '',
      run,
      workflow,
      agentPermissionMode: this.permissionModeOf(run),
      signal: execution.walk.signal,
      injectEvent: this.steering.openTranscript(runId),
      directives: this.steering.of(runId),
      ...(resumeStepId !== undefined && { resumeFromStepId: resumeStepId }),
      ...(completedStepIds && { completedStepIds }),
    });
  }

  private assertDrivable(run: WorkflowRunRow): void {
    const provider: AgentProvider = run.agent_provider;
    if (!providerSupportsOrchestrated(provider)) {
      throw new Error(`${providerLabel(provider)} has no orchestrated integration in this build.`);
    }
    this.assertWorktree(run);
  }

  private assertWorktree({ session_id }: WorkflowRunRow): void {
    if (this.deps.db && session_id) requireWorktree(this.deps.db, session_id);
  }

  private permissionModeOf(run: WorkflowRunRow): PermissionMode {
    const { db, getDefaultAgentPermissionMode = () => undefined } = this.deps;
    return db
      ? resolveRunAgentPermissionMode(db, run.id, getDefaultAgentPermissionMode)
      : run.permission_mode_snapshot;
  }

  private followEvents(runId: string, execution: Execution): void {
    const { source, publisher, logger } = this.deps;
    if (!source || !publisher) return;
    const bridge = bridgeEvents({
      runId,
      source,
      publisher,
      logger,
      skipPersistence: true, // each lane stores the events of its own agents
      onFirstMessage: () => {
        this.next.endDelivery(runId, true);
        this.write(runId, ({ running }) => running(runId));
      },
    });
    execution.undo.push(() => bridge.dispose());
  }

  /** A terminal goes on living after a turn, so the run rests whenever its agent does. */
  private followTerminal(ownRunId: string, execution: Execution): void {
    const { source, hasRunningDynamicWorkflow } = this.deps;
    if (!source) return;
    const onStart = ({ runId }: CliTurnEvent) => {
      if (runId !== ownRunId || this.isStopped(execution)) return;
      this.write(runId, ({ running }) => running(runId));
      this.write(runId, ({ resumed }) => resumed(runId));
    };
    const onEnd = ({ runId }: CliTurnEvent) => {
      if (runId !== ownRunId || this.isStopped(execution) || hasRunningDynamicWorkflow?.(runId)) return;
      this.write(runId, ({ restAwaitingReview }) => restAwaitingReview(runId));
    };
    source.on('turn-start', onStart);
    source.on('turn-end', onEnd);
    execution.undo.push(
      () => void source.off('turn-start', onStart),
      () => void source.off('turn-end', onEnd),
    );
  }

  // Its end

  private isStopped(execution: Execution): boolean {
    return execution.isStopped || this.isPaused || execution.walk?.signal.aborted === true;
  }

  private async rest(runId: string, execution: Execution): Promise<void> {
    if (this.drainQueuedInputAtRest(runId)) return;
    this.write(runId, ({ restAwaitingReview }) => restAwaitingReview(runId));
    if (!execution.walk) this.emitStep(runId, 'done');
    // At once, or the answer that has ended the walk would set the run going again, with nobody at work.
    this.tearDown(runId, execution);
    try {
      await this.deps.reconcileAtSettle?.(runId);
    } catch (error) {
      const context = { runId, error: errorMessage(error) };
      this.deps.logger.warn('[RunExecutor] gate side-effect reconciliation failed (fail-soft)', context);
    }
  }

  /** Answers whether the run has failed. */
  private fail(runId: string, execution: Execution, error: unknown): boolean {
    const { registry, logger, hasOpenQuestion } = this.deps;
    const message = errorMessage(error);
    const hasFailed = !hasOpenQuestion?.(runId);
    if (hasFailed) {
      const status = registry.getRunById(runId)?.status;
      if (status) this.write(runId, ({ failed }) => failed(runId, status, message));
    } else {
      // Nobody would look for a question in a run that has failed. Its answer starts the agent again.
      logger.warn('[RunExecutor] the agent has ended before its question was answered', {
        runId,
        error: message,
      });
      this.write(runId, ({ restAwaitingReview }) => restAwaitingReview(runId));
    }
    // After the status, which tells whoever hears of the step what it came to.
    if (!execution.walk) this.emitStep(runId, 'done');
    return hasFailed;
  }

  private tearDown(runId: string, execution: Execution): void {
    for (const undo of execution.undo.splice(0).reverse()) undo();
    if (this.executions.get(runId) !== execution) return;
    this.executions.delete(runId);
    this.next.forget(runId);
  }

  /** Somebody else may have moved the run first. That changes nothing about the end of the execution. */
  private write(runId: string, write: (transitions: LifecycleTransitions) => void): void {
    if (!this.deps.lifecycleTransitions) return;
    try {
      write(this.deps.lifecycleTransitions);
    } catch (error) {
      this.deps.logger.info('[RunExecutor] the run keeps its status', { runId, reason: errorMessage(error) });
    }
  }

  emitStep(runId: string, status: StepStatus): void {
    try {
      this.deps.stepEmitter?.emit(runId, status);
    } catch (error) {
      const context = { runId, status, error: errorMessage(error) };
      this.deps.logger.warn('[RunExecutor] stepEmitter.emit threw (fail-soft)', context);
    }
  }
}
