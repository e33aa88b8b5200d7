import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type EventRouter, type PersistedEvent, TypedEventNarrowing } from '../../../../shared/streamParser';
import type { ArtifactType } from '../../../../shared/types/artifacts';
import type { QuestionAnswer, QuestionPayload } from '../../../../shared/types/questions';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import type { WorkflowStep } from '../../../../shared/types/workflows';
import { ArtifactRouter } from '../../orchestrator/artifactRouter';
import type { CreateEntity, UpdateEntity } from '../../orchestrator/backlog/changes';
import { DynamicWorkflowTracker } from '../../orchestrator/dynamicWorkflows';
import { buildReviewQueueHumanGate } from '../../orchestrator/gates/reviewQueueHumanGateWiring';
import type { StepStatus } from '../../orchestrator/programmatic';
import { type CreateReviewItem, ReviewItemRouter } from '../../orchestrator/reviewItemRouter';
import { StepResultStore } from '../../orchestrator/runs/stepResultStore';
import { buildStepTransitionEvent } from '../../orchestrator/runs/stepTransitionBridge';
import { type LaneUpdate, SprintLaneStore } from '../../orchestrator/sprintLaneStore';
import { type TaskChange, TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import { selectRun } from '../../orchestrator/workflowStore';
import { errorMessage } from '../../utils/errorMessage';
import { demoCommit } from './demoCommit';

export type DemoScript = (context: DemoScriptContext) => Promise<void>;

/** Ends a script that somebody has stopped. That is no failure. */
export class DemoScriptAborted extends Error {
  constructor() {
    super('demo script aborted');
  }
}

/** Puts a question before a person and waits for the answer, or until the signal takes the question back. */
export type AskPerson = (
  runId: string,
  toolUseId: string,
  questions: QuestionPayload[],
  signal: AbortSignal,
) => Promise<QuestionAnswer>;

export interface DemoScriptInputs {
  runId: string;
  sessionId: string;
  worktreePath: string;
  db: DatabaseLike;
  signal: AbortSignal;
  emitOutput: (event: unknown) => void;
  /** For the turns of a run: leads into its stored events. */
  eventRouter?: EventRouter<PersistedEvent>;
  askPerson?: AskPerson;
  logger: LoggerLike;
  /** Whose words these are in a run: those of the agent of one step, or of one task in it. */
  speaker?: { halvoran_step_id: string; halvoran_spawn_key: string };
}

type CreateFields = Omit<CreateEntity, 'actor' | 'runId'>;
type UpdateFields = Omit<UpdateEntity, 'actor' | 'runId'>;

const ENDED_STATUSES: readonly unknown[] = [undefined, 'canceled', 'failed', 'completed'];

/** What a script can do. It speaks as Claude does, and everything behind its words is the real thing. */
export class DemoScriptContext {
  private readonly narrowing = new TypedEventNarrowing();

  constructor(private readonly inputs: DemoScriptInputs) {}

  get db(): DatabaseLike {
    return this.inputs.db;
  }
  get runId(): string {
    return this.inputs.runId;
  }

  async sleep(ms: number): Promise<void> {
    await wait(ms, undefined, { signal: this.inputs.signal }).catch(() => {});
    this.checkpoint();
  }

  say(text: string): void {
    this.emitAssistant({ type: 'text', text });
  }

  think(thinking: string): void {
    this.emitAssistant({ type: 'thinking', thinking });
  }

  /** A tool call with its result; answers the id of the call. */
  tool(name: string, input: unknown, result: string): string {
    const id = `demo-tool-${shortId()}`;
    this.emitAssistant({ type: 'tool_use', id, name, input });
    this.emitToolResult(id, result);
    return id;
  }

  /** Shows how Claude splits work among agents of its own. */
  startOwnWorkflow(): void {
    const { runId, sessionId } = this.inputs;
    DynamicWorkflowTracker.tryGetInstance()?.injectDemoWorkflow({ runId, sessionId });
  }

  /** The run waits until a person has answered. */
  async askQuestion(questions: QuestionPayload[]): Promise<QuestionAnswer> {
    const { askPerson, runId, signal } = this.inputs;
    if (!askPerson) throw new Error('Nobody can answer questions yet.');
    const id = `demo-ask-${shortId()}`;
    this.emitAssistant({ type: 'tool_use', id, name: 'AskUserQuestion', input: { questions } });
    const answer = await askPerson(runId, id, questions, signal);
    this.emitToolResult(id, JSON.stringify(answer.answers));
    return answer;
  }

  private emitAssistant(block: Record<string, unknown>): void {
    const id = `demo-${randomUUID()}`;
    this.emitStreamEvent({
      type: 'assistant',
      message: { id, model: 'demo', role: 'assistant', content: [block] },
    });
  }

  private emitToolResult(tool_use_id: string, content: string): void {
    this.emitStreamEvent({
      type: 'user',
      message: { role: 'user', content: [{ type: 'tool_result', tool_use_id, content }] },
    });
  }

  emitStreamEvent(event: Record<string, unknown>): void {
    this.checkpoint();
    const { eventRouter, runId, sessionId, emitOutput, logger, speaker } = this.inputs;
    const ownEvent = { ...event, session_id: sessionId, ...speaker };
    try {
      eventRouter?.emitForRun(runId, this.narrowing.narrow(ownEvent));
    } catch (error) {
      logger.warn(`[DemoScriptContext] eventRouter.emitForRun failed: ${errorMessage(error)}`);
    }
    emitOutput(ownEvent);
  }

  /** A turn of the agent that does a step, or one task in it. What `play` answers are its last words. */
  async playTurn(
    stepId: string,
    play: (agent: DemoScriptContext) => Promise<string>,
    taskId?: string,
  ): Promise<void> {
    const { runId, worktreePath } = this.inputs;
    const speaker = { halvoran_step_id: stepId, halvoran_spawn_key: taskId ? `${runId}:${taskId}` : runId };
    const agent = new DemoScriptContext({ ...this.inputs, speaker });
    agent.emitStreamEvent({ type: 'system', subtype: 'init', cwd: worktreePath, model: 'demo', tools: [] });
    const begin = Date.now();
    const result = await play(agent);
    agent.say(result);
    const told = {
      subtype: 'success',
      is_error: false,
      duration_ms: Date.now() - begin,
      num_turns: 1,
      result,
    };
    agent.emitStreamEvent({ type: 'result', ...told });
  }

  /** Moves the timeline of the run. */
  reportStep(stepId: string, status: StepStatus): void {
    this.checkpoint();
    buildStepTransitionEvent(this.runId, stepId, status, this.db, this.inputs.logger);
  }

  /** The run waits until a person has decided. */
  async passGate(step: WorkflowStep): Promise<'approve' | 'revise' | 'reject'> {
    this.checkpoint();
    const { runId, signal, logger } = this.inputs;
    const gate = buildReviewQueueHumanGate(logger);
    const verdict = await gate.resolve({ runId, projectId: this.resolveProjectId(), step, signal });
    if (verdict === 'abort') throw new DemoScriptAborted();
    const results = new StepResultStore(this.db);
    if (verdict === 'reject') results.record({ runId, stepId: step.id, outcome: 'rejected', attempts: 1 });
    else {
      results.deleteForSteps(runId, [step.id]); // it may have been rejected before
      await this.waitUntilRunning();
    }
    return verdict;
  }

  /** Answers the id of what was written. */
  async writeBacklog(change: CreateFields | UpdateFields): Promise<string> {
    this.checkpoint();
    const ofRun: TaskChange = { ...change, actor: 'agent:demo', runId: this.runId };
    return (await TaskChangeRouter.getInstance().applyChange(this.resolveProjectId(), ofRun)).taskId;
  }

  /** Shows people a document of the run; the next one of its type takes its place. */
  async showDocument(atype: ArtifactType, label: string, markdown: string): Promise<void> {
    this.checkpoint();
    const document = { atype, label, payloadJson: JSON.stringify({ markdown }) };
    const report = { op: 'create', actor: 'agent:demo', runId: this.runId, ...document } as const;
    await ArtifactRouter.getInstance().apply(this.resolveProjectId(), report);
  }

  moveLane(lane: Omit<LaneUpdate, 'runId'>): void {
    this.checkpoint();
    SprintLaneStore.getInstance().updateLane({ ...lane, runId: this.runId });
  }

  /** Waits while people decide about the run, and ends the script with the run. */
  async waitUntilRunning(pollMs = 400): Promise<void> {
    for (;;) {
      this.checkpoint();
      const status = selectRun(this.db, this.runId)?.status;
      if (status === 'running') return;
      if (ENDED_STATUSES.includes(status)) throw new DemoScriptAborted();
      await this.sleep(pollMs);
    }
  }

  async createReviewItem(item: Omit<CreateReviewItem, 'op' | 'actor' | 'runId'>): Promise<string> {
    this.checkpoint();
    const change = { ...item, op: 'create', actor: 'agent:demo', runId: this.runId } as const;
    const created = await ReviewItemRouter.getInstance().applyReviewItem(this.resolveProjectId(), change);
    return created.reviewItemId;
  }

  /** Of the run itself: the built-in workflows belong to no project. */
  resolveProjectId(): number {
    const run = selectRun(this.db, this.runId);
    if (run) return run.project_id;
    throw new Error(`[DemoScriptContext] cannot resolve project for run ${this.runId}`);
  }

  /** Undefined when the worktree has no such file. */
  readFile(file: string): string | undefined {
    const path = join(this.inputs.worktreePath, file);
    return existsSync(path) ? readFileSync(path, 'utf8') : undefined;
  }

  writeFile(file: string, text: string): void {
    const path = join(this.inputs.worktreePath, file);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  }

  /** Everything that has changed in the worktree. */
  commit(message: string): void {
    this.checkpoint();
    demoCommit(this.inputs.worktreePath, message);
  }

  private checkpoint(): void {
    if (this.inputs.signal.aborted) throw new DemoScriptAborted();
  }
}

function shortId(): string {
  return randomUUID().slice(0, 8);
}
