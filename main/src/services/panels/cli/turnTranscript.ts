import {
  type AgentStreamEvent,
  agentStreamEventToClaudeStreamEvent,
  EventRouter,
  type PersistedEvent,
  RawEventsSink,
  textUnderWay,
} from '../../../../../shared/streamParser';
import type {
  AgentInitEvent,
  AgentResultEvent,
  AgentSessionInfoEvent,
  AgentTokenUsage,
} from '../../../../../shared/streamParser/agentStreamEvent';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { writeTogether } from '../../../database/writeTogether';
import { AgentInvocationStore } from '../../../orchestrator/agentInvocationStore';
import { errorMessage } from '../../../utils/errorMessage';
import { displayAgentModelSelection } from '../agentModelContext';
import type { AgentEventsSink, CliSpawnOptions } from './AbstractCliManager';
import { speakerOf } from './turnLaneManager';
import type { ChildIdentity } from './warmChildren';

/** Who speaks: the agent's provider and the lane it runs in. */
export type EventSource = Required<Pick<AgentStreamEvent, 'provider' | 'runtime'>>;

export interface TurnTranscriptOptions {
  source: EventSource;
  identity: ChildIdentity;
  options: CliSpawnOptions;
  db: DatabaseLike;
  /** Hears everything that the turn puts out. */
  onOutput: (data: unknown) => void;
  logger: LoggerLike;
}

/** What counts only now, in the forms in which Claude Code says it. */
export type LiveOutput =
  /** A piece of a text that is being written, or with nothing in it the beginning of one. */
  | { type: 'stream_event'; event: { type: string; delta?: { type?: 'text_delta'; text: string } } }
  /** The model does not answer, and the agent will ask again. */
  | { type: 'system'; subtype: 'api_retry'; retry_delay_ms?: number };

/** What one turn says: stored under its run first, then told to the manager's listeners. */
export class TurnTranscript {
  /** As people know it. */
  readonly model: string;
  private readonly startedAtMs = Date.now();
  private readonly router = new EventRouter<PersistedEvent>();
  private readonly sink: AgentEventsSink;
  /** What the agent is writing. It comes whole, but not when the turn ends before. */
  private unfinishedText = '';

  constructor(private readonly deps: TurnTranscriptOptions) {
    const { source, options, db, logger, identity } = deps;
    this.model = displayAgentModelSelection(source.provider, options.model, 'default');
    this.sink = options.eventsSink ?? new RawEventsSink(db, logger);
    this.sink.attachToRouter(this.router, identity.runId);
  }

  close(): void {
    this.keepUnfinished();
    this.sink.dispose(this.deps.identity.runId);
  }

  write(live: LiveOutput): void {
    this.unfinishedText = textUnderWay(live, this.unfinishedText);
    const { identity, options, onOutput } = this.deps;
    onOutput({ ...live, ...speakerOf(identity, options) });
  }

  emit(event: AgentStreamEvent): void {
    if (event.type === 'agent_result') this.keepUnfinished();
    this.unfinishedText = textUnderWay(event, this.unfinishedText);
    const { identity, options, onOutput, db, logger } = this.deps;
    const speaker = speakerOf(identity, options);
    writeTogether(db, logger, () => {
      this.router.emitForRun(identity.runId, { ...event, ...speaker });
      if (event.type === 'agent_unknown') return;
      onOutput({ ...agentStreamEventToClaudeStreamEvent(event), ...speaker });
    });
  }

  /** Comes before the agent says anything. */
  announce(about: Pick<AgentSessionInfoEvent, 'command' | 'permission_mode'>): void {
    const { source, options, identity } = this.deps;
    this.emit({
      type: 'agent_session_info',
      ...source,
      ...about,
      model: this.model,
      initial_prompt: options.prompt,
      worktree_path: identity.worktreePath,
      timestamp: new Date().toISOString(),
    });
  }

  /** Comes with the agent's process, once the conversation has its name. */
  introduce(about: Omit<AgentInitEvent, 'type' | 'model' | 'cwd' | 'tools'>): void {
    const { deps, model } = this;
    const cwd = deps.identity.worktreePath;
    this.emit({ type: 'agent_init', ...deps.source, ...about, model, cwd, tools: [] });
  }

  /** Comes once, when it is known why the turn has ended. `failure` says what went wrong. */
  conclude(turn: {
    answer?: string | null;
    failure?: string;
    costUsd?: number;
    usage?: AgentTokenUsage;
    conversationId?: string | null;
  }): void {
    const { answer, failure, costUsd, usage, conversationId } = turn;
    const is_error = failure !== undefined;
    const event: AgentResultEvent = {
      type: 'agent_result',
      ...this.deps.source,
      subtype: is_error ? 'error_during_execution' : 'success',
      is_error,
      duration_ms: Date.now() - this.startedAtMs,
      num_turns: 1,
      result: failure ?? answer ?? undefined,
      cost_usd: costUsd,
      total_cost_usd: costUsd,
      usage,
      external_session_id: conversationId ?? undefined,
    };
    this.emit(withoutAbsent(event));
  }

  private keepUnfinished(): void {
    const { unfinishedText: text, model } = this;
    if (!text) return;
    this.emit({
      type: 'agent_message',
      ...this.deps.source,
      role: 'assistant',
      model,
      content: [{ type: 'text', text }],
    });
  }

  /** Notes the turn and, once it is known, the conversation, by which the next turn goes on. */
  recordInvocation(): (conversationId: string) => void {
    const { source, options, identity, db, logger } = this.deps;
    const { runId, panelId } = identity;
    const store = new AgentInvocationStore(db);
    const stepId = options.agentInvocationStepId;
    const id = store.createInvocation({ runId, stepId, ...source, model: options.model, panelId });
    return (conversationId) => {
      try {
        store.captureExternalSessionId(runId, id, conversationId);
      } catch (error) {
        logger.warn(`The conversation of run ${runId} could not be noted: ${errorMessage(error)}`);
      }
    };
  }
}
