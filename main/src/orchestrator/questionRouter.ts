import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type PQueue from 'p-queue';
import type { QuestionAnswer, QuestionAnsweredEvent, QuestionPayload } from '../../../shared/types/questions';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { TERMINAL_RUN_STATUSES } from '../../../shared/workflows/runStateMachine';
import { errorMessage } from '../utils/errorMessage';
import type { DesignSessionLaunchDeps } from './design/designSessionLaunch';
import { type Ask, AskBook } from './inbox/askBook';
import { askerOf } from './inbox/askers';
import { isChatRun } from './inbox/gateRunStatus';
import { answersInText, embedAttachmentsIntoAnswer, redactSecretAnswers } from './inbox/questionAnswers';
import { recoverQuestions } from './inbox/questionRecovery';
import { buildSelfHealTags } from './inbox/questionSelfHeal';
import {
  type AnswerUnderWay,
  answerQuestion,
  answersInWords,
  answersUnderWay,
  closeAnswer,
  insertAnswered,
  insertQuestion,
  pendingQuestionsOfRun,
  timeOutQuestion,
} from './inbox/questionTable';
import { parsePayload, readReviewItemRow } from './inbox/reviewItemTable';
import { type RunGates, RunNotRunningError, runGatesOf } from './inbox/runGates';
import { makeLoggerLike } from './loggerLike';
import {
  APPROVE_IDEA_STEP_ID,
  decidePlanByAnswer,
  followGateAnswer,
  type QuestionGateDeps,
} from './questionGateEffects';
import {
  buildAskUserQuestionRecoveryGate,
  coWriteDecisionReviewItem,
  hasPendingQuestionRecovery,
} from './reviewItemListing';
import { emitReviewItemChangedById, ReviewItemRouter } from './reviewItemRouter';
import { emitGuarded } from './rpc/events';
import { announceRun, moveRun, readRunStatus } from './runs/transitions';
import { emitSeamError } from './telemetrySink';

export { embedAttachmentsIntoAnswer, redactSecretAnswers } from './inbox/questionAnswers';
export * from './inbox/questionSelfHeal';
export { RunNotRunningError };

export interface QuestionRequest {
  id: string;
  runId: string;
  /** See inbox/askers.ts. */
  asker: string | null;
  toolUseId: string;
  questions: QuestionPayload[];
  /** Milliseconds since 1970. */
  timestamp: number;
}

export class QuestionNotFoundError extends Error {
  override readonly name = 'QuestionNotFoundError';
  readonly code = 'not_found';

  constructor(questionId: string) {
    super(`No pending question found with id ${questionId}`);
  }
}

type QuestionAsk = Ask<QuestionRequest, QuestionAnswer>;

export interface ClearOptions {
  /** The agent ended before anybody answered: the question stays in the inbox, and its answer goes to the run. */
  preserveGates?: boolean;
}

const UNANSWERED: QuestionAnswer = { answers: {} };

/**
 * Every question that an agent asks a person in the middle of its work. Its run stands still until the answer.
 *
 * Emits "questionCreated" with the request and "questionAnswered" with {questionId, runId, status}, each after
 * the commit; the latter also for questions that nobody waits for any longer.
 */
export class QuestionRouter extends EventEmitter {
  private static instance: QuestionRouter | undefined;
  private readonly gates: RunGates;
  private readonly asks: AskBook<QuestionRequest, QuestionAnswer>;
  private readonly gateDeps: QuestionGateDeps;
  private isPaused = false;

  private constructor(
    private readonly db: DatabaseLike,
    private readonly logger: LoggerLike,
  ) {
    super();
    this.setMaxListeners(0);
    this.gates = runGatesOf(db);
    this.asks = new AskBook('question', this.gates);
    this.gateDeps = { db, logger };
  }

  static initialize(db: DatabaseLike, logger: LoggerLike = makeLoggerLike()): QuestionRouter {
    QuestionRouter.instance = new QuestionRouter(db, logger);
    return QuestionRouter.instance;
  }

  static getInstance(): QuestionRouter {
    if (QuestionRouter.instance) return QuestionRouter.instance;
    throw new Error('QuestionRouter has not been initialized. Start-up does so once the run queues exist.');
  }

  /** How a design session is started when somebody chooses one at the gate of an idea. */
  setDesignSessionLaunchDeps(deps: DesignSessionLaunchDeps): void {
    this.gateDeps.design = deps;
  }

  /**
   * Waits for a person's answer, however long it takes; an empty one means that nobody will answer. `source`
   * names the agent, so that its end settles only what it asked.
   */
  requestQuestion(
    runId: string,
    toolUseId: string,
    questions: QuestionPayload[],
    socketReply: (answer: QuestionAnswer) => void,
    source?: string,
  ): Promise<QuestionAnswer> {
    const asker = askerOf(source);
    const request = { id: randomUUID(), runId, asker, toolUseId, questions, timestamp: Date.now() };
    return this.asks.enter(request, socketReply, source, (ask) => this.open(ask));
  }

  /** Resolves once the answer is stored, what it decides has been done, and the agent has it. */
  async respond(questionId: string, answer: QuestionAnswer): Promise<void> {
    const ask = this.asks.findOpen(questionId);
    if (!ask) throw new QuestionNotFoundError(questionId);
    const given = embedAttachmentsIntoAnswer(answer);
    const tell = this.store(ask, given);
    this.asks.remove(ask); // before anything is awaited, so that a second answer finds nothing
    await tell().catch((error: unknown) =>
      this.warn(`not all have heard of the answer to ${questionId}`, error),
    );
    await this.carryOut(questionId, ask.runId, given);
    ask.release(given);
    this.attempt('respond', questionId, () => ask.socketReply(given));
    this.announceSettled(ask.request, 'answered');
  }

  /** The agent that had asked is gone, and the next one has been told `text`. That decides as much as any answer. */
  async closeRecovered(projectId: number, reviewItemId: string, text: string): Promise<void> {
    const { run_id: runId, payload_json } = readReviewItemRow(this.db, reviewItemId)!;
    if (!runId) return;
    const { recoveredQuestions, asker } = parsePayload(payload_json) ?? {};
    const questions: QuestionPayload[] = Array.isArray(recoveredQuestions) ? recoveredQuestions : [];
    const id = randomUUID();
    const answer = answersInText(questions, text);
    const stored = JSON.stringify(redactSecretAnswers(answer, questions));
    const resolution = `answered: ${answersInWords(stored)}`;
    const change = { op: 'resolve', actor: 'user', reviewItemId, resolution } as const;
    await ReviewItemRouter.getInstance().applyReviewItem(projectId, change, () => {
      const now = new Date().toISOString();
      const ofLane = typeof asker === 'string' ? asker : null;
      insertAnswered(this.db, { id, runId, asker: ofLane, toolUseId: reviewItemId, questions, now }, stored);
      return decidePlanByAnswer(this.db, runId, answer);
    });
    await this.carryOut(id, runId, answer);
  }

  /** For a quit: whoever stops waiting from now on was cut off, and what is open stays so for the next start. */
  pause(): void {
    this.isPaused = true;
  }

  getPending(): QuestionRequest[] {
    return this.asks.openRequests();
  }

  getQuestionQueue(runId: string): PQueue {
    return this.gates.queueOf(runId);
  }

  /** The run or its agents have ended. It rests, so that a person can take it further; a chat just goes on. */
  clearPendingForRun(runId: string, options: ClearOptions = {}): void {
    this.endAsks(runId, this.asks.of(runId), options);
    if (this.isPaused) return;
    this.attempt('clearPending', runId, () => {
      for (const { id } of pendingQuestionsOfRun(this.db, runId)) this.timeOut({ id, runId })?.();
      this.move(runId, isChatRun(this.db, runId) ? 'running' : 'awaiting_review');
    });
  }

  /** One agent of the run has ended; the others go on. */
  clearPendingForSource(runId: string, source: string, options: ClearOptions = {}): void {
    const asks = this.asks.of(runId, source);
    this.endAsks(runId, asks, options);
    if (this.isPaused) return;
    if (asks.some(({ isOpen }) => isOpen) && this.gates.openGatesOf(runId).length === 0)
      this.move(runId, 'running');
  }

  /** The agent has lost its way to us and works on without an answer, which it can still be given later. */
  keepLostQuestions(runId: string, source: string, questions: QuestionPayload[]): void {
    const isKnown = this.asks.of(runId, source).length > 0;
    if (isKnown) this.clearPendingForSource(runId, source, { preserveGates: true });
    else if (!hasPendingQuestionRecovery(this.db, runId)) this.keepAnswerable(runId, questions, source);
  }

  /** At start-up: nobody waits any longer for the answers to what the last process left open. */
  recoverStaleAwaitingInput(): void {
    recoverQuestions(this.db);
  }

  /**
   * At a start, before the agents go on: does what follows from answers of the last process. Only the beginning of
   * design sessions waits until `canBeginSessions`.
   */
  async carryOutLeftAnswers({ canBeginSessions }: { canBeginSessions: boolean }): Promise<void> {
    for (const left of answersUnderWay(this.db).all()) {
      if (left.stepId === APPROVE_IDEA_STEP_ID && !canBeginSessions) continue;
      await this.carryOut(left.id, left.runId, JSON.parse(left.answerJson) as QuestionAnswer, left);
    }
  }

  private async carryOut(
    questionId: string,
    runId: string,
    answer: QuestionAnswer,
    left?: AnswerUnderWay,
  ): Promise<void> {
    try {
      await followGateAnswer(this.gateDeps, runId, answer, left);
      closeAnswer(this.db, questionId);
    } catch (error) {
      this.warn(`the answer to ${questionId} is carried out by the next start`, error);
    }
  }

  /** Answers how to bring it before a person. */
  private open({ request }: QuestionAsk): () => void {
    request.timestamp = Date.now();
    const { runId } = request;
    const now = new Date(request.timestamp).toISOString();
    const { reviewItemId, parked, retire } = this.db.transaction(() => {
      const isAskedAgain = readRunStatus(this.db, runId) === 'awaiting_input';
      const retire = isAskedAgain ? this.retireEarlier(runId, now) : undefined;
      const reviewItemId = insertQuestion(this.db, { ...request, now });
      return {
        reviewItemId,
        parked: moveRun(this.db, runId, { from: 'running', to: 'awaiting_input' }),
        retire,
      };
    })();
    return () => {
      retire?.();
      announceRun(this.db, parked);
      emitGuarded(this, 'questionCreated', request);
      if (reviewItemId) emitReviewItemChangedById(this.db, reviewItemId, 'created');
    };
  }

  /**
   * An agent that asks while its run still waits for an answer has given up on the earlier question. Belongs
   * into a transaction; the function it answers releases whoever waited.
   */
  private retireEarlier(runId: string, now: string): () => void {
    const rows = pendingQuestionsOfRun(this.db, runId);
    const settled = rows.map(({ id }) => ({
      id,
      ask: this.asks.findOpen(id),
      ...timeOutQuestion(this.db, { id, runId }, now),
    }));
    return () => {
      for (const { id, ask, reviewItemId } of settled) {
        if (ask) this.asks.remove(ask);
        ask?.release(UNANSWERED);
        this.announceSettled({ id, runId }, 'timed_out');
        if (reviewItemId) emitReviewItemChangedById(this.db, reviewItemId, 'dismissed');
      }
      const connected = settled.filter(({ ask }) => ask).length;
      const tags = buildSelfHealTags(
        rows.map(({ created_at }) => created_at),
        connected,
        Date.now(),
      );
      emitSeamError('question-gate', new Error('A run that waited for an answer was asked anew'), tags);
    };
  }

  /** In one transaction with what it decides; the function it answers tells of it. */
  private store({ request }: QuestionAsk, answer: QuestionAnswer): () => Promise<void> {
    const { runId, questions } = request;
    const now = new Date().toISOString();
    const stored = JSON.stringify(redactSecretAnswers(answer, questions));
    const { settled, resumed, tellOfPlan } = this.db.transaction(() => ({
      settled: answerQuestion(this.db, request, stored, now),
      resumed: moveRun(this.db, runId, { from: 'awaiting_input', to: 'running' }),
      tellOfPlan: decidePlanByAnswer(this.db, runId, answer),
    }))();
    return async () => {
      announceRun(this.db, resumed);
      if (settled?.reviewItemId) emitReviewItemChangedById(this.db, settled.reviewItemId, 'resolved');
      await tellOfPlan();
    };
  }

  private endAsks(runId: string, asks: QuestionAsk[], { preserveGates }: ClearOptions): void {
    if (preserveGates && asks.length > 0 && !this.isPaused) {
      const questions = asks.flatMap(({ request }) => request.questions);
      this.keepAnswerable(runId, questions, asks[0]?.source);
    }
    for (const ask of asks) {
      this.asks.remove(ask);
      const announce = ask.isOpen && !this.isPaused ? this.timeOut(ask.request) : undefined;
      ask.release(UNANSWERED);
      announce?.();
    }
  }

  /** Not for a chat, where the user just says it: an answer from the inbox would begin a turn outside its panel. */
  private keepAnswerable(runId: string, questions: QuestionPayload[], source?: string): void {
    const reviewItemId = this.attempt('clearPending', runId, () => {
      const status = readRunStatus(this.db, runId);
      if (TERMINAL_RUN_STATUSES.some((terminal) => terminal === status) || isChatRun(this.db, runId))
        return null;
      const gate = buildAskUserQuestionRecoveryGate(runId, questions, new Date().toISOString());
      const asker = askerOf(source);
      return this.db.transaction(() => coWriteDecisionReviewItem(this.db, { ...gate, asker }))();
    });
    if (reviewItemId) emitReviewItemChangedById(this.db, reviewItemId, 'created');
  }

  private timeOut(question: { id: string; runId: string }): (() => void) | undefined {
    const now = new Date().toISOString();
    const settled = this.attempt('clearPending', question.id, () =>
      this.db.transaction(() => timeOutQuestion(this.db, question, now))(),
    );
    if (!settled) return undefined;
    return () => {
      this.announceSettled(question, 'timed_out');
      if (settled.reviewItemId) emitReviewItemChangedById(this.db, settled.reviewItemId, 'dismissed');
    };
  }

  private move(runId: string, to: 'running' | 'awaiting_review'): void {
    const move = this.attempt('clearPending', runId, () =>
      moveRun(this.db, runId, { from: 'awaiting_input', to }),
    );
    announceRun(this.db, move);
  }

  private announceSettled(
    { id, runId }: { id: string; runId: string },
    status: 'answered' | 'timed_out',
  ): void {
    emitGuarded(this, 'questionAnswered', { questionId: id, runId, status } satisfies QuestionAnsweredEvent);
  }

  /** What fails here must not leave an agent waiting. */
  private attempt<Result>(operation: string, id: string, work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      this.warn(`${operation} failed for ${id}`, error);
      return undefined;
    }
  }

  private warn(what: string, error: unknown): void {
    this.logger.warn(`[QuestionRouter] ${what}: ${errorMessage(error)}`);
  }
}
