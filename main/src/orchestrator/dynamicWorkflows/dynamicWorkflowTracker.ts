import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  type EventRouter,
  isTerminalTaskStatus,
  type PersistedEvent,
  RawEventsSink,
  type SubagentUsageEvent,
} from '../../../../shared/streamParser';
import type {
  DynamicWorkflowAgentState,
  DynamicWorkflowChangedEvent,
  DynamicWorkflowRunState,
} from '../../../../shared/types/dynamicWorkflows';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { getSession } from '../../database/repositories/sessions';
import { every, inBackground } from '../../utils/background';
import { conversationFolderOf } from '../../utils/conversationFolder';
import { errorMessage } from '../../utils/errorMessage';
import { emitGuarded } from '../rpc/events';
import { beginDemoWorkflow, DEMO_STEP_MS, demoWorkflowSteps } from './demoWorkflow';
import {
  DynamicWorkflowDetector,
  type DynamicWorkflowLaunch,
  type TaskNotification,
} from './dynamicWorkflowDetector';
import { type DynamicWorkflowCompletion, JournalTailer, readCompletionRecord } from './journalTailer';
import { parseScriptMeta, type WorkflowScriptMeta } from './scriptMeta';
import { fileWorkflowNotice, PROJECT_ID_SENTINEL, resolveWorkflowNotices } from './workflowNotices';
import { WorkflowScriptWatcher } from './workflowScriptWatcher';

/**
 * "changed" with {state} and "removed" with {wfRunId}; "event" with either of them, as a
 * `DynamicWorkflowChangedEvent`.
 */
export const dynamicWorkflowEvents = new EventEmitter().setMaxListeners(0);

/** The agent of a run, as its runtime starts it. */
export interface DynamicWorkflowRunContext {
  runId: string;
  sessionId: string;
  /** Workflow runs have no session row that could tell it. */
  worktreePath?: string;
}

export interface DynamicWorkflowTrackerOptions {
  logger: LoggerLike;
  /** Sums up anew what the run has used. */
  rollupUsage?: (db: DatabaseLike, runId: string, logger: LoggerLike) => unknown;
  rawEventsSink?: Pick<RawEventsSink, 'persistSubagentUsage'>;
  pollMs?: number;
  idleTimeoutMs?: number;
}

interface TrackedWorkflow {
  state: DynamicWorkflowRunState;
  /** As the files tell; what the page is shown stops changing with the end of the workflow. */
  agents: DynamicWorkflowAgentState[];
  /** Absent in a demonstration, behind which there are no files. */
  files?: { tailer: JournalTailer; recordPath: string };
  isEnding: boolean;
}

const MAX_TRACKED_PER_SESSION = 5;
const POLL_MS = 250;
/** An agent may wait long for a single tool, and writes nothing meanwhile. */
const IDLE_TIMEOUT_MS = 30 * 60_000;
/** What agents say last reaches their transcripts a moment after the end of the workflow. */
const TRANSCRIPT_DELAY_MS = 300;
const SCRIPT_META_RETRY_DELAYS_MS = [250, 1000, 3000];
/** The agent tells of the end a moment before the record of it is written. */
const RECORD_POLLS = 4;

/**
 * Watches the workflows that agents of Claude Code run by themselves: shows their progress, counts what they use
 * and tells of their end. Only watches: nothing that fails here reaches an agent or a session.
 */
export class DynamicWorkflowTracker {
  private static instance: DynamicWorkflowTracker | undefined;
  /** In the order of their launch. */
  private readonly workflows = new Map<string, TrackedWorkflow>();
  private readonly dismissedWfRunIds = new Set<string>();
  /** By run, what ends the search for its launches. */
  private readonly detachments = new Map<string, () => void>();
  private readonly rawEventsSink: DynamicWorkflowTrackerOptions['rawEventsSink'];

  private constructor(
    private readonly db: DatabaseLike,
    private readonly options: DynamicWorkflowTrackerOptions,
  ) {
    this.rawEventsSink = options.rawEventsSink ?? this.openRawEventsSink();
  }

  static initialize(db: DatabaseLike, options: DynamicWorkflowTrackerOptions): DynamicWorkflowTracker {
    DynamicWorkflowTracker.instance = new DynamicWorkflowTracker(db, options);
    return DynamicWorkflowTracker.instance;
  }

  static getInstance(): DynamicWorkflowTracker {
    if (DynamicWorkflowTracker.instance) return DynamicWorkflowTracker.instance;
    throw new Error('DynamicWorkflowTracker has not been initialized.');
  }

  static tryGetInstance(): DynamicWorkflowTracker | null {
    return DynamicWorkflowTracker.instance ?? null;
  }

  /** Takes the place of an earlier attachment of the same run. */
  attachToRouter(router: EventRouter<PersistedEvent>, run: DynamicWorkflowRunContext): void {
    this.detachRun(run.runId);
    const detector = new DynamicWorkflowDetector({
      onLaunch: (launch) => this.handleLaunch(run, launch),
      onNotification: (notification) => this.handleNotification(notification),
    });
    const leaveRouter = router.onRun(run.runId, (event) =>
      this.quietly(`event of ${run.runId}`, () => detector.handleEvent(event)),
    );
    const watcher = this.startScriptWatcher(run);
    this.detachments.set(run.runId, () => {
      leaveRouter();
      watcher?.stop();
    });
  }

  /** Workflows that have begun are followed to their end. */
  detachRun(runId: string): void {
    this.detachments.get(runId)?.();
    this.detachments.delete(runId);
  }

  list(sessionId?: string): DynamicWorkflowRunState[] {
    const states = [...this.workflows.values()].map(({ state }) => state);
    return sessionId === undefined ? states : states.filter((state) => state.sessionId === sessionId);
  }

  hasRunningForRun(runId: string): boolean {
    return this.list().some((state) => state.runId === runId && state.status === 'running');
  }

  /** Forgets the workflow for good, also when it is reported again. False when it was not known. */
  dismiss(wfRunId: string): boolean {
    this.dismissedWfRunIds.add(wfRunId);
    if (!this.forget(wfRunId)) return false;
    this.emit({ kind: 'removed', wfRunId });
    return true;
  }

  /** Answers how many there were. */
  dismissTerminalForSession(sessionId: string): number {
    const ended = this.list(sessionId).filter(({ status }) => status !== 'running');
    return ended.filter(({ wfRunId }) => this.dismiss(wfRunId)).length;
  }

  /** For a session that is closed: nobody needs to look at its notices any more. */
  resolveReviewItemsForSession(sessionId: string, actor: string): Promise<number> {
    return resolveWorkflowNotices(this.db, sessionId, actor, this.options.logger);
  }

  /** Shows a workflow that runs for a few seconds without any agent. */
  injectDemoWorkflow({ runId, sessionId }: { runId: string; sessionId: string }): void {
    const demo = beginDemoWorkflow();
    const workflow = this.track({
      ...demo,
      taskId: demo.wfRunId,
      runId,
      sessionId,
      ...this.lookupSession(sessionId),
      status: 'running',
    });
    const steps = demoWorkflowSteps();
    const stop = every(DEMO_STEP_MS, this.options.logger, () => {
      const changes = this.isTracked(workflow) ? steps.shift() : undefined;
      if (!changes) return stop();
      this.update(workflow, { ...changes, completedAt: changes.status && new Date().toISOString() });
    });
  }

  dispose(): void {
    for (const runId of [...this.detachments.keys()]) this.detachRun(runId);
    for (const wfRunId of [...this.workflows.keys()]) this.forget(wfRunId);
    this.dismissedWfRunIds.clear();
  }

  private startScriptWatcher(run: DynamicWorkflowRunContext): WorkflowScriptWatcher | undefined {
    const worktreePath = run.worktreePath?.trim() ? run.worktreePath : this.lookupWorktreePath(run.sessionId);
    if (!worktreePath) return undefined;
    const watcher = new WorkflowScriptWatcher(
      conversationFolderOf(worktreePath),
      (launch) => this.handleLaunch(run, { ...launch, taskId: launch.wfRunId }),
      this.options.logger,
    );
    watcher.start();
    return watcher;
  }

  /** The same launch may be reported twice, by the agent and by its files, which do not know the task. */
  private handleLaunch({ runId, sessionId }: DynamicWorkflowRunContext, launch: DynamicWorkflowLaunch): void {
    const { wfRunId, taskId, scriptPath } = launch;
    const earlier = this.workflows.get(wfRunId)?.state;
    const isResumed = taskId !== wfRunId && taskId !== earlier?.taskId && earlier?.status !== 'running';
    if (this.dismissedWfRunIds.has(wfRunId) || (earlier && !isResumed)) return;
    this.forget(wfRunId);
    const workflow = this.track({
      wfRunId,
      taskId,
      runId,
      sessionId,
      ...this.lookupSession(sessionId),
      name: basename(scriptPath, `-${wfRunId}.js`),
      phases: [],
      status: 'running',
      agents: [],
    });
    this.followFiles(workflow, launch);
    inBackground(`[dynamicWorkflowTracker] script of ${wfRunId}`, this.options.logger, () =>
      this.describe(workflow, scriptPath),
    );
    this.enforceSessionCap(sessionId);
  }

  private followFiles(workflow: TrackedWorkflow, { wfRunId, taskId, transcriptDir }: DynamicWorkflowLaunch) {
    const { logger, pollMs = POLL_MS, idleTimeoutMs = IDLE_TIMEOUT_MS } = this.options;
    const recordPath = join(transcriptDir, '../../../workflows', `${wfRunId}.json`);
    const ending = `[dynamicWorkflowTracker] end of ${wfRunId}`;
    const tailer = new JournalTailer({
      journalPath: join(transcriptDir, 'journal.jsonl'),
      recordPath,
      taskId: taskId === wfRunId ? undefined : taskId,
      pollMs,
      idleTimeoutMs,
      onAgents: (agents) => {
        workflow.agents = agents;
        const isRunning = workflow.state.status === 'running' && this.isTracked(workflow);
        if (isRunning) this.update(workflow, { agents });
      },
      onComplete: (completion) => inBackground(ending, logger, () => this.finalize(workflow, completion)),
      onStalled: () => inBackground(ending, logger, () => this.handleStalled(workflow)),
      logger,
    });
    workflow.files = { tailer, recordPath };
    tailer.start();
  }

  /** The script may still be being written. */
  private async describe(workflow: TrackedWorkflow, scriptPath: string): Promise<void> {
    let failure: unknown;
    for (const delayMs of [0, ...SCRIPT_META_RETRY_DELAYS_MS]) {
      if (delayMs > 0) await wait(delayMs, undefined, { ref: false });
      if (!this.isTracked(workflow)) return;
      try {
        const { name, description, phases } = readScriptMeta(scriptPath);
        this.update(workflow, { name: name ?? workflow.state.name, description, phases });
        return;
      } catch (error) {
        failure = error;
      }
    }
    this.warn(`could not read workflow script ${scriptPath}`, failure);
  }

  private handleNotification({ taskId, status }: TaskNotification): void {
    const workflow = [...this.workflows.values()].find(({ state }) => state.taskId === taskId);
    if (!workflow || !isTerminalTaskStatus(status)) return;
    const { logger } = this.options;
    inBackground(`[dynamicWorkflowTracker] notification of ${taskId}`, logger, async () => {
      const record = await this.readRecord(workflow);
      await this.finalize(workflow, record ?? { status: status === 'completed' ? 'completed' : 'failed' });
    });
  }

  private async readRecord({ files, state }: TrackedWorkflow): Promise<DynamicWorkflowCompletion | null> {
    if (!files) return null;
    const { logger, pollMs = POLL_MS } = this.options;
    for (let poll = 0; ; poll++) {
      const record = await readCompletionRecord(files.recordPath, logger, state.taskId);
      if (record || poll === RECORD_POLLS) return record;
      await wait(pollMs, undefined, { ref: false });
    }
  }

  private finalize(workflow: TrackedWorkflow, completion: DynamicWorkflowCompletion): Promise<void> {
    return this.end(workflow, 'finished', () => ({
      ...completion,
      // The last word of an agent does not always reach the journal.
      agents: workflow.agents.map((agent) => ({ ...agent, status: 'done' })),
    }));
  }

  private handleStalled(workflow: TrackedWorkflow): Promise<void> {
    return this.end(workflow, 'stalled', () => ({ status: 'failed' }));
  }

  /** The first to notice the end decides how it was. Whoever comes later only brings the usage up to date. */
  private async end(
    workflow: TrackedWorkflow,
    ending: 'finished' | 'stalled',
    changes: () => Partial<DynamicWorkflowRunState>,
  ): Promise<void> {
    const isFirst = !workflow.isEnding;
    workflow.isEnding = true;
    await this.persistTerminalSubagentUsage(workflow);
    if (!isFirst || !this.isTracked(workflow)) return;
    workflow.files?.tailer.stop();
    this.update(workflow, { ...changes(), completedAt: new Date().toISOString() });
    await fileWorkflowNotice(workflow.state, ending, this.options.logger);
  }

  /** The agents of a workflow do not speak in the stream of the run, so what they used is added to it here. */
  private async persistTerminalSubagentUsage(workflow: TrackedWorkflow): Promise<void> {
    const { wfRunId, runId } = workflow.state;
    const { logger, rollupUsage } = this.options;
    try {
      if (workflow.files) await wait(TRANSCRIPT_DELAY_MS, undefined, { ref: false });
      await workflow.files?.tailer.drainToEof();
      for (const agent of workflow.agents) {
        const dedupKey = `subagent:${wfRunId}:${agent.agentId}`;
        this.rawEventsSink?.persistSubagentUsage(runId, usageEventOf(wfRunId, agent), dedupKey);
      }
      await rollupUsage?.(this.db, runId, logger);
    } catch (error) {
      this.warn(`terminal subagent usage capture failed for ${wfRunId}`, error);
    }
  }

  private track(state: DynamicWorkflowRunState): TrackedWorkflow {
    const workflow: TrackedWorkflow = { state, agents: state.agents, isEnding: false };
    this.workflows.set(state.wfRunId, workflow);
    this.emit({ kind: 'changed', run: state });
    return workflow;
  }

  /** False once it was dismissed, even when the same id is followed again. */
  private isTracked(workflow: TrackedWorkflow): boolean {
    return this.workflows.get(workflow.state.wfRunId) === workflow;
  }

  private update(workflow: TrackedWorkflow, changes: Partial<DynamicWorkflowRunState>): void {
    workflow.state = withoutAbsent({ ...workflow.state, ...changes });
    this.emit({ kind: 'changed', run: workflow.state });
  }

  private forget(wfRunId: string): boolean {
    this.workflows.get(wfRunId)?.files?.tailer.stop();
    return this.workflows.delete(wfRunId);
  }

  /** Running ones are always kept. */
  private enforceSessionCap(sessionId: string): void {
    const ofSession = this.list(sessionId);
    const ended = ofSession.filter(({ status }) => status !== 'running');
    const excess = Math.max(ofSession.length - MAX_TRACKED_PER_SESSION, 0);
    for (const { wfRunId } of ended.slice(0, excess)) this.forget(wfRunId);
  }

  private emit(event: DynamicWorkflowChangedEvent): void {
    const payload = event.kind === 'changed' ? { state: event.run } : { wfRunId: event.wfRunId };
    emitGuarded(dynamicWorkflowEvents, event.kind, payload);
    emitGuarded(dynamicWorkflowEvents, 'event', event);
  }

  private lookupSession(sessionId: string): Pick<DynamicWorkflowRunState, 'sessionName' | 'projectId'> {
    try {
      const session = getSession(this.db, sessionId);
      if (session) {
        return { sessionName: session.name ?? '', projectId: session.project_id ?? PROJECT_ID_SENTINEL };
      }
      this.options.logger.warn(
        `[dynamicWorkflowTracker] session ${sessionId} not found — using sentinel project id`,
      );
    } catch (error) {
      this.warn(`session lookup failed for ${sessionId}`, error);
    }
    return { sessionName: '', projectId: PROJECT_ID_SENTINEL };
  }

  private lookupWorktreePath(sessionId: string): string | undefined {
    return this.quietly(
      `worktree lookup failed for ${sessionId}`,
      () => getSession(this.db, sessionId)?.worktree_path,
    );
  }

  private openRawEventsSink(): RawEventsSink | undefined {
    const { logger } = this.options;
    return this.quietly('raw-events sink initialization failed', () => new RawEventsSink(this.db, logger));
  }

  private quietly<Result>(failure: string, work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      this.warn(failure, error);
      return undefined;
    }
  }

  private warn(failure: string, error: unknown): void {
    this.options.logger.warn(`[dynamicWorkflowTracker] ${failure}: ${errorMessage(error)}`);
  }
}

function usageEventOf(wfRunId: string, agent: DynamicWorkflowAgentState): SubagentUsageEvent {
  return {
    type: 'subagent_usage',
    subagent: { wfRunId, agentId: agent.agentId },
    message: {
      model: agent.model ?? 'unknown',
      usage: {
        input_tokens: agent.inputTokens ?? 0,
        output_tokens: agent.outputTokens ?? 0,
        cache_read_input_tokens: agent.cacheReadInputTokens ?? 0,
        cache_creation_input_tokens: agent.cacheCreationInputTokens ?? 0,
      },
    },
  };
}

function readScriptMeta(scriptPath: string): WorkflowScriptMeta {
  const meta = parseScriptMeta(readFileSync(scriptPath, 'utf8'));
  if (!meta) throw new Error('it does not say what it is');
  return meta;
}
