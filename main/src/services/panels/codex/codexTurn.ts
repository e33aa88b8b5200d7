import { stripVTControlCharacters } from 'node:util';
import {
  type AgentResultEvent,
  type AgentStreamEvent,
  agentStreamEventToClaudeStreamEvent,
  EventRouter,
  type PersistedEvent,
  RawEventsSink,
  textUnderWay,
} from '../../../../../shared/streamParser';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { writeTogether } from '../../../database/writeTogether';
import { AgentInvocationStore } from '../../../orchestrator/agentInvocationStore';
import { errorMessage } from '../../../utils/errorMessage';
import { displayAgentModelSelection } from '../agentModelContext';
import type { AgentEventsSink, CliSpawnOutcome } from '../cli/AbstractCliManager';
import { messageFor } from '../cli/earlierTalk';
import { endedEarly } from '../cli/failureTexts';
import { speakerOf } from '../cli/turnLaneManager';
import { AppServerEndedError, AppServerExitedError } from './appServer/errors';
import {
  buildResultEvent,
  CODEX_EVENT_SOURCE,
  formatTurnError,
  projectLiveText,
  projectTurnSessionEvent,
} from './appServer/eventProjector';
import type { ThreadTokenUsageUpdated } from './appServer/protocol';
import type { TurnSessionEvent } from './appServer/turnSession';
import type { BoundTurn, CodexAppServerEntry } from './codexAppServerEntry';
import {
  buildCodexAppServerThreadConfiguration,
  buildCodexAppServerTurnOptions,
  type CodexSpawn,
} from './codexRunConfig';
import { type CodexUsageOwner, createCodexUsageOwner } from './codexUsageTracker';

export interface CodexTurnDeps {
  db: DatabaseLike;
  /** Hears everything that the turn puts out. */
  onOutput: (data: unknown) => void;
  logger: LoggerLike;
}

/**
 * One turn on one process. It ends with the first of these: Codex says so, its process fails, or somebody stops it.
 *
 * The agents of a run store what they say under the run. The assistant brings a place of its own, since no run stands
 * behind it.
 */
export class CodexTurn implements BoundTurn {
  private readonly startedAtMs = Date.now();
  private owner: CodexUsageOwner | undefined;
  private readonly router = new EventRouter<PersistedEvent>();
  private readonly sink: AgentEventsSink;
  private context: AgentResultEvent['context'];
  private answerText: string | null = null;
  /** What Codex is writing. It tells it whole once it is done, and not at all when the turn ends before. */
  private unfinishedText = '';
  private hasResult = false;
  private isStopped = false;
  private resolve!: (outcome: CliSpawnOutcome | void) => void;
  private reject!: (error: unknown) => void;
  private readonly end = new Promise<CliSpawnOutcome | void>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });

  constructor(
    private readonly spawn: CodexSpawn,
    private readonly entry: CodexAppServerEntry,
    private readonly deps: CodexTurnDeps,
  ) {
    const { db, logger } = deps;
    this.sink =
      spawn.options.eventsSink ??
      // What is not understood is stored as Codex said it, and never a second time.
      new RawEventsSink(db, logger, { skipEventTypes: ['agent_unknown'] });
  }

  /** Resolves with nothing when somebody has stopped the turn. */
  async run(): Promise<CliSpawnOutcome | void> {
    const { runId } = this.spawn.identity;
    this.sink.attachToRouter(this.router, runId);
    this.entry.bind(this, this.spawn.mode);
    if (!this.isStopped) {
      this.announce();
      this.converse().catch(this.reject);
    }
    try {
      return await this.end.finally(() => this.keepUnfinished());
    } catch (thrown) {
      const error = inPlainWords(thrown);
      if (!this.hasResult) this.emitFailure(errorMessage(error));
      throw error;
    } finally {
      // The result tells what the turn has used; a stopped one has none.
      if (this.owner && !this.hasResult) this.entry.usage.recordInterruptedRoot(this.owner);
      this.entry.release(this.owner);
      this.sink.dispose(runId);
    }
  }

  /** Whoever stops it ends the process as well. */
  stop(): void {
    this.isStopped = true;
    this.entry.isStopped = true;
    this.resolve();
  }

  follow(event: TurnSessionEvent): void {
    if (this.isStopped) return;
    if (event.type === 'thread.tokenUsage.updated') this.followContext(event.tokenUsage);
    if (event.type === 'item.completed' && event.item.type === 'agentMessage' && event.item.text.trim()) {
      this.answerText = event.item.text;
    }
    const live = projectLiveText(event);
    if (live) {
      this.unfinishedText = textUnderWay(live, this.unfinishedText);
      this.deps.onOutput({ ...live, ...this.speaker });
    }
    if (event.type === 'turn.error' && event.willRetry) {
      this.deps.onOutput({ type: 'system', subtype: 'api_retry', ...this.speaker }); // as Claude Code says it
    }
    const context = {
      model: this.model,
      durationMs: Date.now() - this.startedAtMs,
      usage: this.usage,
      context: this.context,
      result: this.answerText ?? undefined,
    };
    for (const projected of projectTurnSessionEvent(event, context)) {
      // A fault that ends the turn is told again by the end itself.
      if (event.type === 'turn.error' && projected.type === 'agent_result') continue;
      if (!this.isHidden(event)) this.emit(projected);
    }
    if (event.type === 'turn.failed') this.reject(new Error(formatTurnError(event.error)));
    if (event.type === 'turn.completed') {
      this.resolve(event.status === 'completed' ? { resultText: this.answerText } : undefined);
    }
  }

  fail(error: Error): void {
    if (!this.isStopped) this.reject(error);
  }

  private async converse(): Promise<void> {
    const { entry, spawn } = this;
    const { options, identity } = spawn;
    const isOpen = entry.conversationId !== null;
    if (!isOpen) await entry.start();
    const invocation = this.recordInvocation();
    const configuration = buildCodexAppServerThreadConfiguration(spawn);
    const isNew = !isOpen && (await entry.openThread(configuration, options.resumeSessionId));
    const threadId = entry.conversationId ?? '';
    invocation?.captureThread(threadId);
    this.emit({
      type: 'agent_init',
      ...CODEX_EVENT_SOURCE,
      external_session_id: threadId,
      cwd: identity.worktreePath,
      model: this.model,
      tools: [],
      mcp_servers: [{ name: 'halvoran', status: 'configured' }],
      permission_mode: this.shownMode,
      sdk_version: entry.userAgent,
    });
    if (this.isStopped) return;
    const owner = createCodexUsageOwner({
      invocationId: invocation?.id ?? identity.spawnKey,
      runId: identity.runId,
      model: this.model,
      rootThreadId: threadId,
    });
    this.owner = owner;
    entry.usage.bindOwner(owner);
    const { turnId } = await entry.session.startTurn(
      messageFor(this.deps.db, identity, options, !isNew),
      buildCodexAppServerTurnOptions(spawn),
    );
    owner.codexTurnId = turnId;
    invocation?.captureTurn(threadId, turnId);
  }

  private announce(): void {
    const { options, identity } = this.spawn;
    this.emit({
      type: 'agent_session_info',
      ...CODEX_EVENT_SOURCE,
      initial_prompt: options.prompt,
      command: 'codex app-server',
      worktree_path: identity.worktreePath,
      model: this.model,
      permission_mode: this.shownMode,
      timestamp: new Date().toISOString(),
    });
  }

  private keepUnfinished(): void {
    const { unfinishedText: text, model } = this;
    if (!text) return;
    const content = [{ type: 'text' as const, text }];
    this.emit({ type: 'agent_message', ...CODEX_EVENT_SOURCE, role: 'assistant', model, content });
  }

  private followContext({ last, modelContextWindow }: ThreadTokenUsageUpdated['tokenUsage']): void {
    if (modelContextWindow) this.context = { used: last.inputTokens, window: modelContextWindow };
  }

  private isHidden(event: TurnSessionEvent): boolean {
    if (!this.spawn.options.hidePromptFromTranscript) return false;
    return event.type === 'item.completed' && event.item.type === 'userMessage';
  }

  private emitFailure(result: string): void {
    const threadId = this.entry.conversationId ?? undefined;
    const durationMs = Date.now() - this.startedAtMs;
    this.emit(buildResultEvent({ threadId, durationMs, usage: this.usage, isError: true, result }));
  }

  /** Stored first, then told. */
  private emit(event: AgentStreamEvent): void {
    const { identity } = this.spawn;
    if (event.type === 'agent_result') {
      this.keepUnfinished();
      this.hasResult = true;
    }
    this.unfinishedText = textUnderWay(event, this.unfinishedText);
    const { speaker } = this;
    const store = () => this.router.emitForRun(identity.runId, { ...event, ...speaker });
    if (event.type === 'agent_unknown') return store();
    const { db, logger, onOutput } = this.deps;
    writeTogether(db, logger, () => {
      store();
      onOutput({ ...agentStreamEventToClaudeStreamEvent(event), ...speaker });
    });
  }

  private get speaker(): Record<string, string> {
    return speakerOf(this.spawn.identity, this.spawn.options);
  }

  private get usage(): AgentResultEvent['usage'] {
    return this.owner?.accumulator.rootSnapshot();
  }

  private get model(): string {
    return displayAgentModelSelection('codex', this.spawn.options.model, 'default');
  }

  private get shownMode(): string {
    return this.spawn.options.agentPermissionMode ?? 'default';
  }

  /** Notes the conversation, by which the next turn goes on. Without the note the turn goes on all the same. */
  private recordInvocation() {
    const { options, identity } = this.spawn;
    if (options.isolation) return undefined;
    const store = new AgentInvocationStore(this.deps.db);
    const { runId, panelId } = identity;
    const agentInvocationId = store.createInvocation({
      runId,
      stepId: options.agentInvocationStepId,
      ...CODEX_EVENT_SOURCE,
      model: options.model,
      panelId,
    });
    const quietly = (what: string, work: () => unknown) => {
      try {
        work();
      } catch (error) {
        this.deps.logger.warn(`[CodexSdkManager] failed to ${what}: ${errorMessage(error)}`);
      }
    };
    return {
      id: agentInvocationId,
      captureThread: (threadId: string) =>
        quietly(`capture Codex thread id for run ${runId}`, () =>
          store.captureExternalSessionId(runId, agentInvocationId, threadId),
        ),
      captureTurn: (threadId: string, codexTurnId: string) =>
        quietly(`link Codex turn ${codexTurnId} to invocation ${agentInvocationId}`, () =>
          store.recordCodexTurn({ agentInvocationId, runId, threadId, codexTurnId }),
        ),
    };
  }
}

function inPlainWords(error: unknown): unknown {
  if (!(error instanceof AppServerEndedError || error instanceof AppServerExitedError)) return error;
  return new Error(endedEarly('Codex', lastWords(error.cause)), { cause: error });
}

/** What it wrote beside its log, which is full of faults that end nothing. */
function lastWords(cause: unknown): string | undefined {
  const lines = cause ? stripVTControlCharacters(errorMessage(cause)).split('\n') : [];
  return lines
    .filter((line) => !/^(\d{4}-\d\d-\d\dT|WARNING:)/.test(line))
    .join('\n')
    .trim();
}
