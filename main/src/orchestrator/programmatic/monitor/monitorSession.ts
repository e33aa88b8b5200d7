/*
 * Turns questions from people and from a running workflow into short model queries over the run's
 * recorded history, and writes what comes of them into the run's transcript. A consult builds a
 * prompt, makes one structured query and parses the result into a decision; a person's message
 * yields a reply and perhaps an action. Chat turns, button answers and lane triage share one
 * promise chain, while step triage and the review and gate consults go past it. One proposed
 * action may wait between exchanges, and the next exchange uses it up. Chat and triage turn a
 * failed query into a fallback; the review and gate consults let it reject.
 */
import { randomUUID } from 'node:crypto';
import type { LoggerLike } from '../../../../../shared/types/seams';
import type { WorkflowStep } from '../../../../../shared/types/workflows';
import { errorMessage } from '../../../utils/errorMessage';
import { buildAssistantTextEvent, buildLoginRequiredEvent, buildUserTextEvent } from '../../syntheticEvents';
import type { ReviewLoopDecision, ReviewLoopRequest } from '../controllerTypes';
import type {
  BlockingItemDecision,
  BlockingItemsRequest,
  GateEscalationDecision,
  GateEscalationRequest,
  LaneTriageDecision,
  LaneTriageRequest,
  RunMonitor,
  TriageAdvice,
} from '../monitorTypes';
import {
  actuationFailureFallback,
  type ConverseAction,
  type ConverseControl,
  type ConverseOutput,
  MONITOR_CONVERSE_SCHEMA,
  type MonitorActions,
  parseConverseOutput,
  runAction,
  stageDescription,
} from './chatActions';
import { buildActionAnswerPrompt, buildAnswerPrompt, type MonitorContext } from './chatPrompts';
import {
  blockingItemsSummary,
  buildBlockingItemsPrompt,
  buildGateEscalationPrompt,
  gateEscalationSummary,
  MONITOR_BLOCKING_ITEMS_SCHEMA,
  MONITOR_GATE_ESCALATION_SCHEMA,
  parseBlockingItems,
  parseGateEscalation,
} from './gateConsults';
import type { HistoryReader } from './historyReader';
import {
  buildLaneTriagePrompt,
  laneDecisionSummary,
  laneFailureAnnouncement,
  laneGiveUp,
  laneUnjudged,
  MONITOR_LANE_TRIAGE_SCHEMA,
  parseLaneTriage,
} from './laneConsults';
import type { MonitorStructuredQuery, MonitorTextQuery } from './monitorQueries';
import {
  buildReviewLoopPrompt,
  MONITOR_REVIEW_LOOP_SCHEMA,
  parseReviewLoopDecision,
  reviewLoopSummary,
} from './reviewLoopConsults';
import { buildTriagePrompt, MONITOR_TRIAGE_SCHEMA, parseTriageAdvice } from './triageConsults';

export interface MonitorSessionDeps {
  ctx: MonitorContext;
  history: HistoryReader;
  structuredQuery: MonitorStructuredQuery;
  textQuery: MonitorTextQuery;
  /** Absent leaves it to the agent tool. */
  model?: string;
  /** Writes into the run's transcript. */
  injectEvent?: (event: object) => void;
  /** Without them the supervisor answers and never acts. */
  actions?: Partial<MonitorActions>;
  logger?: LoggerLike;
}

/** The supervisor of a run, as the page and the run itself talk to it. */
export interface MonitorSession extends RunMonitor {
  answer(question: string, signal?: AbortSignal): Promise<string>;
  converse(text: string, signal?: AbortSignal): Promise<string>;
  /** For the buttons of a proposal. It needs no agent to understand a "yes". */
  decide(proposalId: string, answer: ConverseControl): Promise<void>;
}

const NO_ANSWER = 'I could not produce an answer for that.';
const ANSWER_FAILED = 'Sorry, I could not look into that just now. Please try again.';
const LOGIN_REQUIRED_REPLY =
  'I need Claude to answer, and Claude is not signed in. Sign in under Settings, then ask again.';
const NOTHING_TO_CONFIRM = 'There is no pending action to confirm.';

/**
 * Tested against the text of an error, in either case of letters. A provider that is switched off
 * counts like a missing sign-in, so "Provider is disabled" gets the sign-in reply and "socket hang
 * up" the general apology.
 */
const NEEDS_SIGN_IN =
  /\/login\b|log in again|invalid api key|failed to authenticate|provider is (?:disabled|off)|turned off|switched off/i;

export function answerFailedReply(message: string): string {
  return NEEDS_SIGN_IN.test(message) ? LOGIN_REQUIRED_REPLY : ANSWER_FAILED;
}

/**
 * The id ties a button to one proposal, so that a button left over from an earlier proposal cannot
 * confirm a later one.
 */
interface Proposal {
  id: string;
  action: ConverseAction;
}

/**
 * No agent stands by for it: each question is one short query over what the run has behind it. People and lanes that
 * ask at the same time are served one after the other, so that the turns in the transcript never mix.
 */
export class DefaultMonitorSession implements MonitorSession {
  /** Settles when everybody who came before was served, well or not. */
  private sendChain: Promise<unknown> = Promise.resolve();
  /** What waits for the person's agreement, until the next exchange. */
  private pending: Proposal | undefined;

  constructor(private readonly deps: MonitorSessionDeps) {}

  /**
   * Takes no turn in the queue. `converse` reaches it from inside its own turn, and waiting there
   * for a second turn would never end.
   */
  async answer(question: string, signal?: AbortSignal): Promise<string> {
    const { ctx, history, textQuery } = this.deps;
    try {
      const prompt = buildAnswerPrompt(ctx, question, history.read(ctx.runId));
      return await textQuery({ prompt, ...this.place(signal) });
    } catch (error) {
      return this.apologize('answer failed', error);
    }
  }

  /**
   * The signal goes to the query and not to the queue: an aborted message still waits its turn,
   * and its text still enters the transcript.
   */
  converse(text: string, signal?: AbortSignal): Promise<string> {
    return this.inOrder(() => this.converseOnce(text, signal));
  }

  async decide(proposalId: string, answer: ConverseControl): Promise<void> {
    // The id is compared inside the turn, because an exchange that is still ahead in the queue may
    // replace or drop the proposal.
    await this.inOrder(async () => {
      // A stale id leaves the proposal that is waiting now untouched. With nothing pending the
      // left side is undefined and equals no id.
      if (this.pending?.id === proposalId) await this.handleControlAndAction(answer, undefined);
      else this.say(NOTHING_TO_CONFIRM);
    });
  }

  // The run asks

  async triage(step: WorkflowStep, error: string | undefined, signal?: AbortSignal): Promise<TriageAdvice> {
    const { ctx, history, logger } = this.deps;
    const about = { runId: ctx.runId, stepId: step.id };
    try {
      // Built inside the `try`, so that a history that cannot be read also ends as "escalate" and
      // the caller gets a decision instead of a rejection.
      const prompt = buildTriagePrompt(ctx, step, error, history.read(ctx.runId));
      const advice = parseTriageAdvice(await this.consult(prompt, MONITOR_TRIAGE_SCHEMA, signal));
      const { decision, rationale } = advice;
      logger?.info('[Monitor] triage verdict', { ...about, decision, rationale });
      return advice;
    } catch (failure) {
      const context = { ...about, error: errorMessage(failure) };
      logger?.warn('[Monitor] triage failed; escalating to human', context);
      return { decision: 'escalate', rationale: 'monitor failed; escalating' };
    }
  }

  /** In turn with people's questions, so that what is said of the lane stands together. */
  async triageLane(request: LaneTriageRequest, signal?: AbortSignal): Promise<LaneTriageDecision> {
    // Two kinds of failure end differently: a wait that was aborted is caught here and becomes
    // `laneGiveUp`, while a failed query was already turned into `laneUnjudged` by `judgeLane`.
    try {
      return await this.inOrder(async () => {
        this.say(laneFailureAnnouncement(request));
        const decision = await this.judgeLane(request, signal);
        // After an abort the decision is still returned, but the transcript is told nothing of it.
        if (!signal?.aborted) this.say(laneDecisionSummary(request, decision));
        return decision;
      }, signal);
    } catch (error) {
      return laneGiveUp(errorMessage(error));
    }
  }

  private async judgeLane(request: LaneTriageRequest, signal?: AbortSignal): Promise<LaneTriageDecision> {
    const { ctx, history } = this.deps;
    try {
      const prompt = buildLaneTriagePrompt(ctx, history.read(ctx.runId), request);
      return parseLaneTriage(await this.consult(prompt, MONITOR_LANE_TRIAGE_SCHEMA, signal), request);
    } catch (error) {
      this.warn('lane triage failed', error, { itemId: request.itemId });
      return laneUnjudged(errorMessage(error));
    }
  }

  // Where these fail, their caller goes on without advice.

  async adviseReviewLoop(
    request: ReviewLoopRequest,
    signal?: AbortSignal,
  ): Promise<ReviewLoopDecision | undefined> {
    const { ctx, history } = this.deps;
    const prompt = buildReviewLoopPrompt(ctx, history.read(ctx.runId, { runDigest: true }), request);
    const answer = await this.consult(prompt, MONITOR_REVIEW_LOOP_SCHEMA, signal);
    const decision = parseReviewLoopDecision(answer, request);
    // An answer that decides nothing leaves no line in the transcript, and the caller gets
    // undefined, just as the parser returned it.
    if (decision) this.say(reviewLoopSummary(request, decision));
    return decision;
  }

  /**
   * Runs outside the queue, so its summary may land between a person's question and the reply to
   * it. The summary is said only once the answer was parsed; a rejected consult says nothing.
   */
  async reviewGateEscalation(
    request: GateEscalationRequest,
    signal?: AbortSignal,
  ): Promise<GateEscalationDecision> {
    const { ctx, history } = this.deps;
    const prompt = buildGateEscalationPrompt(ctx, history.read(ctx.runId, { runDigest: true }), request);
    const answer = await this.consult(prompt, MONITOR_GATE_ESCALATION_SCHEMA, signal);
    const decision = parseGateEscalation(answer, request.stepId);
    this.say(gateEscalationSummary(request, decision));
    return decision;
  }

  /**
   * Asks about all items of the request in one query and says one summary for the whole list.
   */
  async reviewBlockingItems(
    request: BlockingItemsRequest,
    signal?: AbortSignal,
  ): Promise<BlockingItemDecision[]> {
    const { ctx, history } = this.deps;
    const prompt = buildBlockingItemsPrompt(ctx, history.read(ctx.runId), request);
    const decisions = parseBlockingItems(await this.consult(prompt, MONITOR_BLOCKING_ITEMS_SCHEMA, signal));
    this.say(blockingItemsSummary(request, decisions));
    return decisions;
  }

  /**
   * The result stays `unknown`: the schema tells the model what to send, and each caller runs its
   * own parser before it relies on a field.
   */
  private consult(prompt: string, schema: Record<string, unknown>, signal?: AbortSignal): Promise<unknown> {
    return this.deps.structuredQuery({ prompt, schema, ...this.place(signal) });
  }

  /**
   * Waits its turn. Whoever is told to stop meanwhile no longer waits: what they wait for may itself be waiting for
   * them.
   */
  private async inOrder<Result>(task: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    // From here to the new `sendChain` nothing is awaited. Otherwise two callers could pick up the
    // same predecessor and run side by side.
    const before = this.sendChain;
    let finish = () => {};
    const finished = new Promise<void>((resolve) => (finish = resolve));
    // The new link waits for the predecessor as well as for this task. Say A runs, B waits and C
    // waits behind B: if B is aborted, B finishes at once, yet C still waits for A, because B's
    // link begins with `before`.
    this.sendChain = before.then(() => finished);
    try {
      await untilAborted(before, signal);
      return await task();
    } finally {
      // Runs after a failure or an aborted wait too; without it everybody behind would wait
      // forever. `finished` only ever resolves, so one failed task does not make the chain reject.
      finish();
    }
  }

  /**
   * Leaves out `model` and `signal` when they are not set, instead of passing the keys with
   * undefined. An empty model name counts as not set.
   */
  private place(signal?: AbortSignal) {
    const { ctx, model } = this.deps;
    return { cwd: ctx.worktreePath, ...(model && { model }), ...(signal && { signal }) };
  }

  /**
   * The fields of `more` are laid over the finished event, so they win over fields of the same
   * name.
   */
  private say(text: string, more: object = {}): void {
    this.tryInject({ ...buildAssistantTextEvent(text), ...more });
  }

  private async converseOnce(text: string, signal?: AbortSignal): Promise<string> {
    this.tryInject(buildUserTextEvent(text)); // first, so that it stands in the conversation that is read next
    const { reply, action, control } = await this.answerOrAct(text, signal);
    const rendered = reply.trim() ? reply : NO_ANSWER;
    // The sign-in case travels as plain text from `answerFailedReply`, so it is recognised by
    // comparing with that very constant. A reply that is reworded on the way would become an
    // ordinary text event.
    this.tryInject(
      rendered === LOGIN_REQUIRED_REPLY
        ? buildLoginRequiredEvent(rendered)
        : buildAssistantTextEvent(rendered),
    );
    // Comes after the reply, so that a proposal or the result of an action stands below it. The
    // turn stays open until the action has run.
    await this.handleControlAndAction(control, action);
    return rendered;
  }

  private async answerOrAct(text: string, signal?: AbortSignal): Promise<ConverseOutput> {
    const { ctx, history, actions } = this.deps;
    // Without actions a plain text query is enough, and the result carries neither control nor
    // action.
    if (!actions) return { reply: await this.answer(text, signal) };
    try {
      const prompt = buildActionAnswerPrompt(ctx, text, history.read(ctx.runId));
      return parseConverseOutput(await this.consult(prompt, MONITOR_CONVERSE_SCHEMA, signal));
    } catch (error) {
      // A failed answer also carries no control and no action, so nothing is started on the
      // strength of it.
      return { reply: this.apologize('action-capable answer failed', error) };
    }
  }

  /** The program decides what runs, not the model: what waits here runs when the person agrees to it, and only then. */
  private async handleControlAndAction(control?: ConverseControl, action?: ConverseAction): Promise<void> {
    // Taken and cleared before anything else: each exchange uses up the proposal. A "yes" runs it
    // once, a second "yes" finds nothing, and a mere question in between drops it.
    const proposal = this.pending;
    this.pending = undefined;
    // A control goes before an action. If an answer holds both, the action that came with it is
    // ignored.
    if (control === 'confirm') {
      if (proposal) await this.actuate(proposal.action);
      else this.say(NOTHING_TO_CONFIRM);
    } else if (control === 'cancel') {
      if (proposal) this.say('✖ Discarded the proposed action.');
    } else if (action) {
      const stageLine = stageDescription(action);
      // A null description marks an action that needs no agreement; it runs at once and leaves
      // nothing pending.
      if (stageLine === null) return this.actuate(action);
      this.pending = { id: randomUUID(), action };
      const { id } = this.pending;
      // The event carries the id that `decide` compares later, together with the action.
      this.say(`⏸ ${stageLine} Reply to confirm, or say cancel.`, { halvoran_proposal: { id, ...action } });
    }
  }

  private async actuate(action: ConverseAction): Promise<void> {
    try {
      // An action that reports `ok: false` speaks through its own message. Only one that throws
      // gets the fallback text below.
      const { ok, message } = await runAction(this.deps.actions ?? {}, action);
      this.say(`${ok ? '▶' : '⚠'} ${message}`);
    } catch (error) {
      this.warn('converse action failed', error, { kind: action.kind });
      this.say(actuationFailureFallback(action.kind));
    }
  }

  /**
   * A transcript that cannot be written to is logged and otherwise passed over, so that the
   * exchange or consult goes on.
   */
  private tryInject(event: object): void {
    try {
      this.deps.injectEvent?.(event);
    } catch (error) {
      this.warn('converse inject failed', error);
    }
  }

  /**
   * The error itself goes to the log; the person reads one of two fixed replies.
   */
  private apologize(what: string, error: unknown): string {
    this.warn(what, error);
    return answerFailedReply(errorMessage(error));
  }

  private warn(what: string, error: unknown, more: object = {}): void {
    const context = { runId: this.deps.ctx.runId, ...more, error: errorMessage(error) };
    this.deps.logger?.warn(`[Monitor] ${what} (fail-soft)`, context);
  }
}

/**
 * Gives up only the waiting. The work itself runs on and is not cancelled.
 */
async function untilAborted(work: Promise<unknown>, signal?: AbortSignal): Promise<void> {
  if (!signal) return void (await work);
  let stop = () => {};
  const aborted = new Promise<never>((_, reject) => {
    stop = () => reject(new Error('The wait for the supervisor was given up.'));
    // A signal that was aborted earlier fires no further event, so its state has to be checked as
    // well.
    if (signal.aborted) stop();
    signal.addEventListener('abort', stop);
  });
  try {
    await Promise.race([aborted, work]); // in this order: who is told to stop does not begin
  } finally {
    // One signal may outlive many waits; without this each of them would leave a listener behind.
    signal.removeEventListener('abort', stop);
  }
}
