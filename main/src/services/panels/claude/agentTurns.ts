import { randomUUID } from 'node:crypto';
import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { DEFAULT_PERMISSION_MODE } from '../../../../../shared/types/permissionMode';
import type { DatabaseLike, LoggerLike } from '../../../../../shared/types/seams';
import { writeTogether } from '../../../database/writeTogether';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import { QuestionRouter } from '../../../orchestrator/questionRouter';
import { AskUserQuestionFailureDetector } from '../../../orchestrator/runControl/askUserQuestionFailureDetector';
import { buildAssistantTextEvent } from '../../../orchestrator/syntheticEvents';
import { errorMessage } from '../../../utils/errorMessage';
import { endStrays } from '../../../utils/strayProcesses';
import { Breaths } from '../../../utils/workSlices';
import { displayAgentModelSelection } from '../agentModelContext';
import type {
  AgentEventsSink,
  CliManagerEvents,
  CliProcessEntry,
  CliSpawnOutcome,
} from '../cli/AbstractCliManager';
import { messageFor } from '../cli/earlierTalk';
import { endedEarly } from '../cli/failureTexts';
import type { OptionsFingerprint } from '../cli/optionsFingerprint';
import { type EndOfRest, PREPARED_REST_MS, RestingProcesses } from '../cli/restingProcesses';
import { isWarmSdkEnabled } from '../cli/warmSwitch';
import { FLOODED, FloodWatch } from '../floodWatch';
import type { AgentMessageReader, NextStep } from './agentMessageReader';
import {
  type AgentResult,
  explainCrash,
  isInit,
  isPiece,
  resultOfCrash,
  SESSION_ERROR_FALLBACK,
} from './agentMessages';
import { hasAgentAtWork, hasOnlyCommands, noBackgroundTasks } from './backgroundTasks';
import { noteModelUnavailabilityFromError } from './modelFallback';
import type { RunResources, SpawnPipeline } from './runResources';
import type { SdkQuery } from './sdkQuery';
import type { ClaudeSpawnOptions, SdkRun, Turn } from './sdkRun';
import { createPersistentPromptInput, createStreamingPromptInput } from './streamingPromptInput';
import { isWarmCloseReason, SDK_WARM_SESSION_TTL_MS, WARM_CLOSE_REASON_CAP } from './warmSessions';

/** How long an agent may take to speak of a task that has ended. */
const HOLD_GRACE_MS = 10_000;
/** How long a run's turn waits for commands in the background. A build ends, a server does not. */
const LONGEST_SILENCE_MS = 10 * 60_000;
/** Between the end of a task and the turn that the agent takes for it. */
const BREATH_MS = 300;
/** How long a process may take to end by itself. With a task in the background it would wait for that. */
const CLOSE_GRACE_MS = 2_000;
/** A person may take days to answer, so silence is worth a line in the log and nothing more. */
const SILENT_TURN_MS = 30 * 60_000;

/** The error with which an agent has ended a run's turn, in its own words. */
export class SdkSessionTerminalError extends Error {
  override readonly name = 'SdkSessionTerminalError';
}

type ResultStep = Extract<NextStep, { kind: 'result' }>;
type RetryStep = Extract<NextStep, { kind: 'retry' }>;

/** Not a bare promise, which an asynchronous function would wait for. */
export interface StartedTurn {
  outcome: Promise<CliSpawnOutcome | void>;
}

export interface AgentTurnsDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  reader: AgentMessageReader;
  resources: RunResources;
  /** The manager's table of live processes. */
  processes: Map<string, CliProcessEntry>;
  tell: <Name extends keyof CliManagerEvents>(name: Name, payload: CliManagerEvents[Name][0]) => void;
  tellError: (run: SdkRun, error: string) => void;
  fingerprint: (options: Options, runId: string) => OptionsFingerprint;
  /** Delivers what people have typed while the agent was at work. */
  drainInput: (panelId: string) => void;
}

/**
 * The life of agent processes: their turns, the rest between them, and their end.
 *
 * A process ends in one place only, after its stream has (`tearDown`). Whoever wants it to end marks it as
 * closing first, then asks, then waits for `iteratorDone`; a closing process takes no turn.
 */
export class AgentTurns {
  readonly runs = new Map<string, SdkRun>();
  /** Why a resting process was closed, for the next cold start. */
  readonly closeReasons = new Map<string, string>();
  private readonly resting = new RestingProcesses<SdkRun>(SDK_WARM_SESSION_TTL_MS, (run, reason) =>
    this.endRest(run, reason),
  );

  constructor(private readonly deps: AgentTurnsDeps) {}

  /** Starts the process with its first turn. Nothing may be awaited between the admission and this call. */
  start(run: SdkRun, query: SdkQuery, spawn: ClaudeSpawnOptions, reason?: string): StartedTurn {
    const { spawnKey } = run.identity;
    const { turn, outcome } = createTurn(spawn, 'cold', reason ?? this.closeReasons.get(spawnKey));
    this.closeReasons.delete(spawnKey);
    this.openInput(run, turn);
    this.register(run, spawn.eventsSink);
    this.beginTurn(run, turn);
    run.iteratorDone = this.drive(run, query);
    return { outcome };
  }

  /** Starts the process ahead of its first turn. It rests until `push` brings that, though not for long. */
  prepare(run: SdkRun, query: SdkQuery): void {
    run.input = createPersistentPromptInput();
    run.fingerprint = this.deps.fingerprint(run.options, run.identity.runId);
    this.register(run);
    this.keepPrepared(run);
    run.iteratorDone = this.drive(run, query);
  }

  /** Also for one that waits already, when its message is still being written. */
  keepPrepared(run: SdkRun): void {
    if (run.state.name === 'starting') this.resting.add(run, PREPARED_REST_MS);
  }

  private register(run: SdkRun, eventsSink?: AgentEventsSink): void {
    const { identity } = run;
    const { spawnKey, panelId, sessionId, worktreePath } = identity;
    const { router } = this.deps.resources.register(identity, eventsSink);
    if (identity.isRunTurn) this.keepLostQuestions(run, router);
    this.runs.set(spawnKey, run);
    run.entry = { panelId, sessionId, worktreePath };
    this.deps.processes.set(spawnKey, run.entry);
  }

  private keepLostQuestions(run: SdkRun, router: SpawnPipeline['router']): void {
    const { runId, spawnKey } = run.identity;
    const detector = new AskUserQuestionFailureDetector((questions) => {
      // Whoever stops an agent wants no answer of it.
      if (!run.isStopped) QuestionRouter.getInstance().keepLostQuestions(runId, spawnKey, questions);
    });
    router.onRun(runId, (event) => detector.handleEvent(event));
  }

  /** Gives a resting process its next turn; null when it no longer takes any. */
  push(run: SdkRun, spawn: ClaudeSpawnOptions): StartedTurn | null {
    const { turn, outcome } = createTurn(spawn, 'warm');
    const { messageId: id } = turn;
    // The agent reads the message only after this function has returned.
    if (!run.input?.push(this.messageFor(run, spawn), { id, images: spawn.images })) return null;
    this.beginTurn(run, turn);
    return { outcome };
  }

  emitTurnStart({ identity }: SdkRun, spawn: ClaudeSpawnOptions): void {
    const { panelId, sessionId, worktreePath } = identity;
    const timestamp = new Date();
    const data = {
      type: 'session_info',
      initial_prompt: spawn.prompt,
      claude_command: 'sdk-in-process',
      worktree_path: worktreePath,
      model: displayAgentModelSelection('claude', spawn.model, 'default'),
      permission_mode: spawn.permissionMode || DEFAULT_PERMISSION_MODE,
      timestamp: timestamp.toISOString(),
    };
    this.deps.tell('output', { panelId, sessionId, type: 'json', data, timestamp });
    this.deps.tell('spawned', { panelId, sessionId });
  }

  /** Resolves once the process is gone. */
  async closeWarmSession(spawnKey: string, reason: string): Promise<void> {
    const run = this.runs.get(spawnKey);
    if (!run?.fingerprint) return;
    if (isWarmCloseReason(reason)) this.recordWarmCloseReason(spawnKey, reason);
    this.endProcess(run);
    await run.iteratorDone;
  }

  private endRest({ identity: { spawnKey } }: SdkRun, reason: EndOfRest): void {
    this.deps.logger.info(`[ClaudeCodeManager] the resting agent of ${spawnKey} is ended (${reason})`);
    void this.closeWarmSession(spawnKey, reason);
  }

  /** Ends a process at once, in the middle of its turn if need be. */
  async abort(spawnKey: string): Promise<void> {
    const run = this.runs.get(spawnKey);
    if (!run) return;
    this.resting.remove(run);
    run.beginEnd(true);
    stopAtOnce(run);
    await run.iteratorDone;
    if (this.runs.get(spawnKey) === run) this.runs.delete(spawnKey);
    await endStrays({ spawnKey });
  }

  recordWarmCloseReason(spawnKey: string, reason: string): void {
    this.closeReasons.delete(spawnKey); // moves it to the newest end
    this.closeReasons.set(spawnKey, reason);
    const [oldest] = this.closeReasons.keys();
    if (oldest !== undefined && this.closeReasons.size > WARM_CLOSE_REASON_CAP)
      this.closeReasons.delete(oldest);
  }

  private beginTurn(run: SdkRun, turn: Turn): void {
    this.resting.remove(run);
    run.beginTurn(turn, SILENT_TURN_MS, () =>
      this.deps.logger.warn(
        `[ClaudeCodeManager] the agent of ${run.identity.spawnKey} has said nothing for ${SILENT_TURN_MS / 60_000} minutes`,
      ),
    );
    const { db, logger } = this.deps;
    writeTogether(db, logger, () => {
      this.echoPrompt(run, turn.spawn);
      this.emitTurnStart(run, turn.spawn);
    });
  }

  /** Puts the person's words among the stored events. Whoever follows a run has them from nowhere else. */
  private echoPrompt({ identity }: SdkRun, spawn: ClaudeSpawnOptions): void {
    if (spawn.eventsSink || spawn.hidePromptFromTranscript) return;
    const { runId, spawnKey, panelId, sessionId, isRunTurn } = identity;
    const content = [{ type: 'text' as const, text: spawn.prompt }];
    const data = { type: 'user' as const, message: { role: 'user' as const, content } };
    this.deps.resources.pipelines.get(spawnKey)?.router.emitForRun(runId, data);
    if (isRunTurn)
      this.deps.tell('output', { panelId, sessionId, type: 'json', data, timestamp: new Date() });
  }

  private messageFor({ identity, conversationId, options }: SdkRun, spawn: ClaudeSpawnOptions): string {
    return messageFor(this.deps.db, identity, spawn, Boolean(conversationId || options.resume));
  }

  private openInput(run: SdkRun, turn: Turn): void {
    // A new one for each attempt: in the same conversation the agent takes no message twice.
    turn.messageId = randomUUID();
    const isWarm = isWarmSdkEnabled() && !turn.spawn.endsWithTurn;
    const create = isWarm ? createPersistentPromptInput : createStreamingPromptInput;
    run.input = create(this.messageFor(run, turn.spawn), turn.spawn.images, turn.messageId);
    run.fingerprint = isWarm ? this.deps.fingerprint(run.options, run.identity.runId) : null;
  }

  /** Reads the agent's messages for as long as its process lives, over any number of turns. */
  private async drive(run: SdkRun, query: SdkQuery): Promise<void> {
    let failure: unknown;
    try {
      let retry: NextStep | null;
      do {
        run.query = query({ prompt: run.input!.stream, options: run.options });
        retry = await this.readStream(run, run.query);
      } while (retry?.kind === 'retry' && this.renew(run, retry));
    } catch (error) {
      failure = inPlainWords(explainCrash(error));
    }
    try {
      if (failure) this.showCrash(run, failure);
      await this.tearDown(run);
      this.settle(run, failure);
    } catch (error) {
      this.deps.logger.error(
        `[ClaudeCodeManager] the end of ${run.identity.spawnKey}: ${errorMessage(error)}`,
      );
      run.turn?.reject(error);
    }
  }

  private showCrash(run: SdkRun, failure: unknown): void {
    const { turn, isEnding, identity, unfinishedText } = run;
    if (!turn || isEnding || identity.isRunTurn) return;
    if (unfinishedText)
      this.deps.reader.publish(run, buildAssistantTextEvent(unfinishedText, run.options.model));
    this.deps.reader.publish(run, resultOfCrash(failure, Date.now() - turn.submitTs));
  }

  private async readStream(run: SdkRun, stream: AsyncIterable<unknown>): Promise<NextStep | null> {
    try {
      const retry = await this.readMessages(run, stream);
      if (retry) return retry;
    } catch (error) {
      if (!isUnheard(run)) throw error;
    }
    if (!isUnheard(run)) return null;
    const options = { resume: run.conversationId ?? run.options.resume };
    return { kind: 'retry', options, isNewConversation: false };
  }

  private async readMessages(run: SdkRun, stream: AsyncIterable<unknown>): Promise<NextStep | null> {
    const breaths = new Breaths();
    const flood = new FloodWatch();
    for await (const message of stream) {
      if (!isPiece(message) && flood.isReached()) {
        stopAtOnce(run); // or leaving the loop would wait for the process
        throw new Error(FLOODED);
      }
      const step = this.deps.reader.read(run, message);
      if (step?.kind === 'retry') {
        run.input?.close(); // or leaving the loop would wait for the process
        return step;
      }
      if (step) this.judge(run, step);
      this.watchSilence(run, message);
      await breaths.take();
    }
    return null;
  }

  private judge(run: SdkRun, { result, meaning }: ResultStep): void {
    const { turn } = run;
    if (!turn) {
      if (this.resting.has(run)) this.resting.add(run); // the agent has rested only since now
      return;
    }
    if (meaning === 'other') return;
    turn.isAnswered = true;
    turn.resultText = result.answer;
    switch (meaning) {
      case 'held':
        turn.heldResult = result;
        break;
      case 'failed':
        turn.failure = new SdkSessionTerminalError(result.text || SESSION_ERROR_FALLBACK);
        this.endProcess(run);
        break;
      case 'ended':
        this.rest(run, result);
    }
  }

  /** An agent may go on by itself after it has answered, and nothing but silence tells that it will not. */
  private watchSilence(run: SdkRun, message: unknown): void {
    const { turn, tasks } = run;
    run.hush();
    if (turn) {
      if (isInit(message)) turn.heldResult = null;
      const { heldResult } = turn;
      if (!heldResult) return;
      if (tasks.live.size === 0) run.afterSilence(HOLD_GRACE_MS, () => this.rest(run, heldResult));
      else if (hasOnlyCommands(tasks))
        run.afterSilence(LONGEST_SILENCE_MS, () => this.stopCommands(run, heldResult));
      return;
    }
    if (hasAgentAtWork(tasks)) this.tellBackgroundWork(run);
    run.afterSilence(tasks.continuationPending ? HOLD_GRACE_MS : BREATH_MS, () => {
      tasks.continuationPending = false;
      this.tellBackgroundWork(run);
    });
  }

  /** The agent hears of it, and may go on about it. */
  private stopCommands(run: SdkRun, heldResult: AgentResult): void {
    const { live } = run.tasks;
    const names = [...live.values()].map(({ description }) => description).join(', ');
    const notice = `Nothing was heard for ten minutes, so what still ran in the background was stopped: ${names}`;
    this.deps.reader.publish(run, buildAssistantTextEvent(notice));
    for (const id of live.keys()) run.query?.stopTask?.(id).catch(() => {}); // then the process ends with it
    run.afterSilence(HOLD_GRACE_MS, () => this.rest(run, heldResult));
  }

  /** Makes the process ready for the same turn once more; false when it is to end instead. */
  private renew(run: SdkRun, { options, isNewConversation }: RetryStep): boolean {
    const { turn } = run;
    if (!turn || run.isEnding) return false;
    turn.path = 'cold';
    run.abortController = new AbortController();
    run.options = { ...run.options, ...options, abortController: run.abortController };
    run.processInstanceId = randomUUID();
    run.tasks = noBackgroundTasks();
    if (isNewConversation) run.conversationId = null;
    run.hush();
    this.openInput(run, turn);
    return true;
  }

  /** The turn is over. The process rests if another turn may follow, else the turn ends with it. */
  private rest(run: SdkRun, { isError }: AgentResult): void {
    const { turn, identity } = run;
    if (!turn || run.isEnding) return;
    turn.isOver = true;
    if (!run.fingerprint || isError || run.isSteered) {
      this.endProcess(run);
      return;
    }
    this.finishTurn(run, turn, 0);
    this.resting.add(run);
    this.deps.drainInput(identity.panelId);
    turn.resolve({ resultText: turn.resultText });
  }

  /** Asks the process to end, and makes it when it does not. */
  private endProcess(run: SdkRun): void {
    // What was said into a turn that had just ended would become a turn of its own.
    const isUrgent = run.isSteered || run.tasks.live.size > 0;
    this.resting.remove(run);
    run.beginEnd();
    run.input?.close();
    const timer = setTimeout(() => stopAtOnce(run), isUrgent ? 0 : CLOSE_GRACE_MS);
    void run.iteratorDone.then(() => clearTimeout(timer));
  }

  /** The one place where anything of a process is taken away. */
  private async tearDown(run: SdkRun): Promise<void> {
    const { spawnKey, runId, sessionId } = run.identity;
    const { resources, processes } = this.deps;
    this.resting.remove(run);
    run.hush();
    run.input?.close();
    if (run.asks.close()) this.settleAsks(run, resources.spawnKeysByRunId.get(runId)?.size === 1);
    resources.cleanupPipeline(spawnKey);
    resources.removeSpawn(run.identity);
    if (this.runs.get(spawnKey) === run) this.runs.delete(spawnKey);
    if (processes.get(spawnKey) === run.entry) processes.delete(spawnKey);
    run.tasks = noBackgroundTasks();
    this.tellBackgroundWork(run);
    await resources.releaseBundle(sessionId);
  }

  /** What the agent has asked of people. Other agents of the run may be asking too. */
  private settleAsks({ identity, isStopped }: SdkRun, isLastOfRun: boolean): void {
    const { runId, spawnKey } = identity;
    // A question outlives an agent that has gone by itself, so that it can still be answered.
    const options = { preserveGates: !isStopped };
    try {
      if (isLastOfRun) {
        ApprovalRouter.getInstance().clearPendingForRun(runId);
        QuestionRouter.getInstance().clearPendingForRun(runId, options);
      } else {
        ApprovalRouter.getInstance().clearPendingForSource(runId, spawnKey);
        QuestionRouter.getInstance().clearPendingForSource(runId, spawnKey, options);
      }
    } catch (error) {
      this.deps.logger.warn(`[ClaudeCodeManager] requests of ${spawnKey} stay open: ${errorMessage(error)}`);
    }
  }

  /** Ends the turn that ended with its process, if there was one. */
  private settle(run: SdkRun, thrown: unknown): void {
    const { turn, identity, isEnding } = run;
    const { logger } = this.deps;
    const crash = isEnding ? undefined : thrown;
    if (crash) noteModelUnavailabilityFromError(run.options.model, errorMessage(crash), logger);
    if (!turn) {
      if (crash) logger.warn(`[ClaudeCodeManager] a resting agent has ended: ${errorMessage(crash)}`);
      return;
    }
    const failure = turn.failure ?? crash;
    if (!failure) {
      this.finishTurn(run, turn, 0);
      if (turn.isOver) this.deps.drainInput(identity.panelId);
      turn.resolve(turn.isOver || !isEnding ? { resultText: turn.resultText } : undefined);
      return;
    }
    this.recordWarmCloseReason(identity.spawnKey, 'error');
    if (!identity.isRunTurn) this.deps.tellError(run, errorMessage(failure));
    this.finishTurn(run, turn, 1);
    if (identity.isRunTurn) turn.reject(failure);
    else turn.resolve(); // a chat shows what went wrong, and its next turn begins a new process
  }

  private finishTurn(run: SdkRun, turn: Turn, exitCode: number): void {
    const { panelId, sessionId } = run.identity;
    run.finishTurn();
    const now = Date.now();
    const firstMs = turn.firstEventTs === null ? -1 : turn.firstEventTs - turn.submitTs;
    const reason = turn.path === 'cold' && turn.reason ? ` reason=${turn.reason}` : '';
    this.deps.logger.info(
      `[Timing] sdk turn panel=${panelId} path=${turn.path} submitToFirstEvent=${firstMs} turnTotal=${now - turn.submitTs}${reason}`,
    );
    this.tellBackgroundWork(run);
    this.deps.tell('exit', { panelId, sessionId, exitCode, signal: null });
  }

  /** What a run's agents do in the background is part of its turn. */
  private tellBackgroundWork(run: SdkRun): void {
    const { panelId, sessionId } = run.identity;
    const isAtWork = !run.turn && hasAgentAtWork(run.tasks);
    if (isAtWork === run.isKnownAtWork) return;
    run.isKnownAtWork = isAtWork;
    this.deps.tell('background-work', { panelId, sessionId, isAtWork });
  }
}

function createTurn(
  spawn: ClaudeSpawnOptions,
  path: Turn['path'],
  reason?: string,
): { turn: Turn; outcome: StartedTurn['outcome'] } {
  let settle!: Pick<Turn, 'resolve' | 'reject'>;
  const outcome = new Promise<CliSpawnOutcome | void>((resolve, reject) => {
    settle = { resolve, reject };
  });
  const turn: Turn = {
    spawn,
    messageId: randomUUID(),
    path,
    reason,
    submitTs: Date.now(),
    firstEventTs: null,
    isAnswered: false,
    resultText: null,
    heldResult: null,
    isOver: false,
    failure: null,
    ...settle,
  };
  return { turn, outcome };
}

/** The agent SDK tells of a process that has ended in words for developers, and after them what that wrote last. */
function inPlainWords(error: unknown): unknown {
  const message = errorMessage(error);
  const end = /^Claude Code process (?:exited with code|terminated by signal) \w+/.exec(message)?.[0];
  if (!end) return error;
  const lastWords = message.slice(end.length).replace(/^\. stderr: /, '');
  return new Error(endedEarly('Claude', lastWords), { cause: error });
}

/** The process had ended already when it was given the turn. */
function isUnheard({ turn, isEnding }: SdkRun): boolean {
  return turn?.path === 'warm' && turn.firstEventTs === null && !isEnding;
}

function stopAtOnce(run: SdkRun): void {
  // Asked to, the agent ends its tools at once and keeps what was said. The signal alone takes seconds.
  run.query?.interrupt?.().catch(() => {}); // it may be past listening
  run.input?.close();
  run.abortController.abort();
}
