/*
 * Carries one message through a Codex app-server process and turns what comes back into transcript
 * events and an outcome. run binds the turn to its process, lets converse open the thread and
 * start the turn, then waits on a single promise. Events reach follow, which writes them out and
 * settles that promise when Codex reports the end; fail and stop settle it from outside. The
 * hasResult flag is shared by all these paths and keeps a failure from being reported twice.
 * Cleanup in run comes last, however the turn ended.
 */
import { stripVTControlCharacters } from 'node:util';
import type { AgentResultEvent } from '../../../../../shared/streamParser';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { AgentInvocationStore } from '../../../orchestrator/agentInvocationStore';
import { errorMessage } from '../../../utils/errorMessage';
import type { CliSpawnOutcome } from '../cli/AbstractCliManager';
import { messageFor } from '../cli/earlierTalk';
import { endedEarly } from '../cli/failureTexts';
import { TurnTranscript } from '../cli/turnTranscript';
import { AppServerEndedError, AppServerExitedError } from './appServer/errors';
import {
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
  /**
   * Set by converse once the thread is known. Until then there is no usage to report, and run has
   * nobody to book an interrupted turn on.
   */
  private owner: CodexUsageOwner | undefined;
  private readonly transcript: TurnTranscript;
  private context: AgentResultEvent['context'];
  /**
   * The latest agent message that is not blank. Each later one replaces it, so after 'Looking' and
   * then 'Done' the result is 'Done'; null means the agent said nothing.
   */
  private answerText: string | null = null;
  private hasResult = false;
  private isStopped = false;
  /**
   * Both are filled while the promise below is created, as its executor runs at once. Keep them
   * declared above it: where class fields are defined in order, a bare declaration further down
   * would reset them to undefined.
   */
  private resolve!: (outcome: CliSpawnOutcome | void) => void;
  private reject!: (error: unknown) => void;
  /**
   * Only the first settlement counts, as with every promise. That is why stop, fail, follow and
   * converse may each settle it without asking whether another was earlier.
   */
  private readonly end = new Promise<CliSpawnOutcome | void>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });

  constructor(
    private readonly spawn: CodexSpawn,
    private readonly entry: CodexAppServerEntry,
    private readonly deps: CodexTurnDeps,
  ) {
    const { identity, options } = spawn;
    this.transcript = new TurnTranscript({ ...deps, source: CODEX_EVENT_SOURCE, identity, options });
  }

  /** Resolves with nothing when somebody has stopped the turn. */
  async run(): Promise<CliSpawnOutcome | void> {
    this.entry.bind(this, this.spawn.mode);
    // A turn can be stopped before it runs. The promise is then already resolved, so nothing is
    // announced or sent, but the cleanup below still releases the process.
    if (!this.isStopped) {
      this.transcript.announce({ command: 'codex app-server', permission_mode: this.shownMode });
      // Not awaited on purpose: the outcome comes from the promise, so a stop ends run even while
      // converse still waits for Codex. An error after that falls on a settled promise and changes
      // nothing.
      this.converse().catch(this.reject);
    }
    try {
      return await this.end;
    } catch (thrown) {
      const error = inPlainWords(thrown);
      // follow may already have written a result for this failure. Only without one is the failure
      // put into the transcript here, while the error goes on to the caller in either case.
      if (!this.hasResult) this.emitFailure(errorMessage(error));
      throw error;
    } finally {
      this.transcript.close();
      // The result tells what the turn has used; a stopped one has none.
      if (this.owner && !this.hasResult) this.entry.usage.recordInterruptedRoot(this.owner);
      this.entry.release(this.owner);
    }
  }

  /** Whoever stops it ends the process as well. */
  stop(): void {
    // Set before resolving, so that events or a process failure arriving from now on are ignored.
    // The entry is marked too, since it outlives this object.
    this.isStopped = true;
    this.entry.isStopped = true;
    this.resolve();
  }

  /**
   * The order matters: answer and context are updated first, so a result projected from this same
   * event already contains them. Output is written before the promise is settled, because run
   * closes the transcript soon after.
   */
  follow(event: TurnSessionEvent): void {
    if (this.isStopped) return;
    if (event.type === 'thread.tokenUsage.updated') this.followContext(event.tokenUsage);
    if (event.type === 'item.completed' && event.item.type === 'agentMessage' && event.item.text.trim()) {
      this.answerText = event.item.text;
    }
    const live = projectLiveText(event);
    if (live) this.transcript.write(live);
    if (event.type === 'turn.error' && event.willRetry) {
      this.transcript.write({ type: 'system', subtype: 'api_retry' }); // as Claude Code says it
    }
    const context = {
      model: this.transcript.model,
      durationMs: Date.now() - this.startedAtMs,
      usage: this.usage,
      context: this.context,
      result: this.answerText ?? undefined,
    };
    for (const projected of projectTurnSessionEvent(event, context)) {
      // A fault that ends the turn is told again by the end itself.
      if (event.type === 'turn.error' && projected.type === 'agent_result') continue;
      // What is not understood is stored as Codex said it, and never a second time.
      if (projected.type === 'agent_unknown' || this.isHidden(event)) continue;
      // Has to be set before the reject below, as the catch in run reads it to decide whether a
      // failure still needs to be told.
      if (projected.type === 'agent_result') this.hasResult = true;
      this.transcript.emit(projected);
    }
    if (event.type === 'turn.failed') this.reject(new Error(formatTurnError(event.error)));
    if (event.type === 'turn.completed') {
      // A turn that completes with any other status resolves with nothing, just like a stopped
      // one. A completed turn without an answer still gives an object, with null as its text.
      this.resolve(event.status === 'completed' ? { resultText: this.answerText } : undefined);
    }
  }

  fail(error: Error): void {
    if (!this.isStopped) this.reject(error);
  }

  /**
   * Opens what is missing, then sends the message. A process that already holds a conversation
   * skips both start and openThread. One prepared ahead has none yet, so start is called on it a
   * second time here and has to bear that.
   */
  private async converse(): Promise<void> {
    const { entry, spawn } = this;
    const { options, identity } = spawn;
    const isOpen = entry.conversationId !== null;
    if (!isOpen) await entry.start();
    const invocation = this.recordInvocation();
    const configuration = buildCodexAppServerThreadConfiguration(spawn);
    // True only for a thread that openThread reports as new; an open conversation short-circuits
    // to false. The negated value goes to messageFor below, so a new thread passes false and a
    // continued one true.
    const isNew = !isOpen && (await entry.openThread(configuration, options.resumeSessionId));
    const threadId = entry.conversationId ?? '';
    invocation?.captureThread(threadId);
    this.transcript.introduce({
      external_session_id: threadId,
      mcp_servers: [{ name: 'halvoran', status: 'configured' }],
      permission_mode: this.shownMode,
      sdk_version: entry.userAgent,
    });
    // A stop may have come during the waits above. Leaving here keeps the message from being sent
    // and the owner from being bound.
    if (this.isStopped) return;
    const owner = createCodexUsageOwner({
      invocationId: invocation?.id ?? identity.spawnKey,
      runId: identity.runId,
      model: this.transcript.model,
      rootThreadId: threadId,
    });
    // Kept and bound before startTurn is awaited, so that usage reported early has an owner and a
    // stop during the wait can still be booked by run.
    this.owner = owner;
    entry.usage.bindOwner(owner);
    const { turnId } = await entry.session.startTurn(
      messageFor(this.deps.db, identity, options, !isNew),
      buildCodexAppServerTurnOptions(spawn),
    );
    // Codex names the turn only in its answer, so the owner is completed afterwards.
    owner.codexTurnId = turnId;
    invocation?.captureTurn(threadId, turnId);
  }

  private followContext({ last, modelContextWindow }: ThreadTokenUsageUpdated['tokenUsage']): void {
    // Takes the input of the last request, not a sum over the turn. With 50000 input tokens and a
    // window of 200000, used is 50000. Without a window the earlier value stays.
    if (modelContextWindow) this.context = { used: last.inputTokens, window: modelContextWindow };
  }

  private isHidden(event: TurnSessionEvent): boolean {
    if (!this.spawn.options.hidePromptFromTranscript) return false;
    return event.type === 'item.completed' && event.item.type === 'userMessage';
  }

  private emitFailure(failure: string): void {
    // Also tells the cleanup in run that the usage went out with this result and must not be
    // recorded as interrupted.
    this.hasResult = true;
    this.transcript.conclude({ failure, usage: this.usage, conversationId: this.entry.conversationId });
  }

  private get usage(): AgentResultEvent['usage'] {
    return this.owner?.accumulator.rootSnapshot();
  }

  private get shownMode(): string {
    return this.spawn.options.agentPermissionMode ?? 'default';
  }

  /** Notes the conversation, by which the next turn goes on. Without the note the turn goes on all the same. */
  private recordInvocation() {
    const { options, identity } = this.spawn;
    // Isolated turns have no record, which is why the calls in converse are optional and the spawn
    // key stands in for the invocation id.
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
    // Catches what is thrown while an id is being stored, so such a failure costs a warning and
    // not the turn.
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

/**
 * Rewords only the two errors that tell of an ended process and keeps the original as the cause.
 * Anything else passes through unchanged, the same object included.
 */
function inPlainWords(error: unknown): unknown {
  if (!(error instanceof AppServerEndedError || error instanceof AppServerExitedError)) return error;
  return new Error(endedEarly('Codex', lastWords(error.cause)), { cause: error });
}

/** What it wrote beside its log, which is full of faults that end nothing. */
function lastWords(cause: unknown): string | undefined {
  // Control characters go first, since the filter looks at how a line starts and a colour code in
  // front would hide the timestamp. Of a timestamped line, a 'WARNING:' line and 'disk full', only
  // 'disk full' is left.
  const lines = cause ? stripVTControlCharacters(errorMessage(cause)).split('\n') : [];
  return lines
    .filter((line) => !/^(\d{4}-\d\d-\d\dT|WARNING:)/.test(line))
    .join('\n')
    .trim();
}
