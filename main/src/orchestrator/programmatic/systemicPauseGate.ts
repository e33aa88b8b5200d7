/** Holds a run while a usage limit, an outage or a missing sign-in would only use its attempts up. */
import type { EventEmitter } from 'node:events';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents';
import { type DecisionPayload, SYSTEMIC_PAUSE_SOURCE_PREFIX } from '../../../../shared/types/reviews';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { WorkflowStep } from '../../../../shared/types/workflows';
import { fencedMarkdown } from '../../../../shared/utils/foreignText';
import { errorMessage } from '../../utils/errorMessage';
import type { SystemicPauseInfo, SystemicPauseVerdict } from './controllerTypes';
import type { SystemicPauseGate, SystemicPauseRequest } from './gateTypes';
import { type BlockingItemsOpener, listen, resume } from './reviewQueueGates';
import { classifyErrorPattern, parseLimitResetDelayMs } from './systemicErrors';

/** The provider's window has then really begun anew. */
export const AUTO_RESUME_BUFFER_MS = 30_000;

/**
 * The card that asks a person about a pause. The run and the source together are what a later
 * search for a pending card goes by, so the source has to come out the same after a restart.
 */
export interface PauseItem {
  runId: string;
  projectId: number;
  title: string;
  body: string;
  source: string;
  payload?: DecisionPayload;
}

export interface SettledPause {
  projectId: number;
  reviewItemId: string;
  resolution: string;
}

/**
 * What the gate needs from outside. The timer, the wake listener and the clock can be replaced;
 * without them it uses setTimeout and Date.now, and does not react to waking.
 */
export interface SystemicPauseGateDeps {
  items: {
    findPending(runId: string, source: string): Promise<string | null>;
    create(item: PauseItem): Promise<string>;
    resolve(pause: SettledPause): Promise<unknown>;
    dismiss(pause: SettledPause): Promise<unknown>;
  };
  parker: Pick<BlockingItemsOpener, 'parkForBlockingReview' | 'maybeResumeRun'>;
  events: EventEmitter;
  /**
   * Has to name the channel on which changes to the project's cards are announced, since a
   * person's answer reaches the wait only through it.
   */
  channelFor: (projectId: number) => string;
  /** Answers the function that stops the timer. */
  setTimer?: (callback: () => void, ms: number) => () => void;
  /** Timers stand still while the computer sleeps. Answers the function that stops listening. */
  onWake?: (listener: () => void) => () => void;
  now?: () => number;
  logger?: LoggerLike;
}

/**
 * Puts up a card for the pause, parks the run and waits for whichever comes first: a person's
 * answer, the abort signal or, where the error text tells when the limit resets, the gate's own
 * timer. Resolving the card means "retry", dismissing it means "giveup".
 */
export class ReviewQueueSystemicPauseGate implements SystemicPauseGate {
  constructor(private readonly deps: SystemicPauseGateDeps) {}

  async awaitClear(request: SystemicPauseRequest): Promise<SystemicPauseVerdict> {
    const { runId, projectId, signal } = request;
    const { events, channelFor, parker, logger } = this.deps;
    if (signal?.aborted) return 'giveup';
    const delayMs = parseLimitResetDelayMs(request.error, this.now());
    // Stays undefined until the card is known; changes to other cards on the same channel are
    // ignored by comparing with it.
    let target: string | undefined;
    let isSettled = false;
    let settle: (verdict: SystemicPauseVerdict | 'abort') => void = () => {};
    // A promise settles once, so the first verdict wins and later calls of settle change nothing.
    // The flag beside it exists because a promise cannot be asked whether it has settled.
    const settled = new Promise<SystemicPauseVerdict | 'abort'>((resolve) => (settle = resolve));
    void settled.then(() => (isSettled = true));
    // Collects what must be stopped at the end. Listening starts before the card is looked up, so
    // an answer given while the run is still being parked is noticed.
    const undo = [
      listen(events, channelFor(projectId), signal, {
        onChange({ reviewItemId, action }) {
          if (reviewItemId !== target) return;
          if (action === 'resolved') settle('retry');
          if (action === 'dismissed') settle('giveup');
        },
        onAbort: () => settle('abort'),
      }),
    ];
    try {
      const reviewItemId = await this.findOrCreate(request, delayMs);
      target = reviewItemId;
      await this.park(runId);
      // Without a known reset time no timer is set, and only a person or the abort signal ends the
      // wait. A delay of 0 still sets one, for the buffer alone.
      if (delayMs !== null) {
        const resumeByItself = async () => {
          const resolution = 'auto-retry: usage limit reset';
          try {
            // Its own change settles the wait.
            await this.deps.items.resolve({ projectId, reviewItemId, resolution });
            // Covers the case that the change is not announced; if it was, this call has no
            // effect.
            settle('retry');
          } catch (error) {
            if (isSettled) return; // a person was faster
            const context = { runId, error: errorMessage(error) };
            logger?.warn('[SystemicPauseGate] the pause could not be ended and is tried again', context);
            resumeAfter(AUTO_RESUME_BUFFER_MS); // going on would leave its card, which holds the run up
          }
        };
        // Each new attempt adds its own stop function to the list, so a retry that is still due
        // ends with the wait.
        const resumeAfter = (ms: number) => undo.push(this.atMoment(this.now() + ms, resumeByItself));
        // With a reset one hour away this is 3600000 + 30000 = 3630000 ms.
        resumeAfter(delayMs + AUTO_RESUME_BUFFER_MS);
      }
      const verdict = await settled;
      // Emptying the list here stops timers and listeners before the run resumes, and leaves
      // nothing for the finally block, which serves the paths that throw.
      for (const stop of undo.splice(0)) stop();
      if (verdict === 'abort') return 'giveup'; // the walk looks at its signal first
      logger?.info('[SystemicPauseGate] pause cleared; resuming run', { runId, verdict });
      // Happens for "giveup" as well, because the step can only fail in a run that goes on.
      await resume(() => parker.maybeResumeRun(runId));
      return verdict;
    } finally {
      for (const stop of undo.splice(0)) stop();
    }
  }

  /** After a restart the walk comes back to the pause that it left. */
  private async findOrCreate(request: SystemicPauseRequest, delayMs: number | null): Promise<string> {
    const { runId, projectId, step, error, info } = request;
    const source = SYSTEMIC_PAUSE_SOURCE_PREFIX + step.id;
    // A card found here keeps its old title and body, while the timer follows the delay worked out
    // from the present request.
    const pending = await this.deps.items.findPending(runId, source);
    if (pending) return pending;
    // Names without an entry, such as "timed-out" or "other", get the general wording.
    const reason = REASONS[classifyErrorPattern(error)] ?? 'condition that no retry can mend';
    return this.deps.items.create({
      runId,
      projectId,
      title: `${step.name} is paused: ${reason}`,
      body: buildPauseBody(step, error, reason, this.now(), delayMs, info),
      source,
      payload: buildPausePayload(step, error, info),
    });
  }

  /**
   * A failure is logged and not passed on, so the wait for the card goes ahead even if the run
   * keeps its former state.
   */
  private async park(runId: string): Promise<void> {
    try {
      await this.deps.parker.parkForBlockingReview(runId);
    } catch (error) {
      const context = { runId, error: errorMessage(error) };
      this.deps.logger?.warn(
        '[SystemicPauseGate] the run could not be parked; waiting all the same',
        context,
      );
    }
  }

  /**
   * Works with a clock time instead of a duration, so that waking can be judged. If the computer
   * sleeps for two hours during a wait of one, the timer still has time left, but the clock is
   * past the moment and the action runs at once. The function returned ends both ways.
   */
  private atMoment(momentMs: number, act: () => Promise<void>): () => void {
    const { setTimer = startTimer, onWake } = this.deps;
    const stopTimer = setTimer(() => void act(), momentMs - this.now());
    const stopListening = onWake?.(() => {
      if (this.now() >= momentMs) void act();
    });
    return () => {
      stopTimer();
      stopListening?.();
    };
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now();
  }
}

/** What the card says, by the name of the failure. */
const REASONS: Record<string, string> = {
  'usage-limit-reached': 'usage limit',
  'limit-verb-first': 'usage limit',
  'usage-exhausted': 'usage limit',
  'rate-limited': 'rate limit',
  overloaded: 'provider that is overloaded',
  'server-error': 'fault at the provider',
  'auth-failed-to-authenticate': 'failed sign-in',
  'auth-failure': 'failed sign-in',
  'net-connection-closed': 'lost connection',
  'net-unreachable': 'lost connection',
  'binary-missing': 'missing agent program',
};

/**
 * The part of the card that programs read. Fields that are unknown are left out instead of being
 * set to undefined, and the error appears only by its class, while its text goes into the body.
 */
export function buildPausePayload(
  step: WorkflowStep,
  error: string | undefined,
  info: SystemicPauseInfo | undefined,
): DecisionPayload {
  return {
    kind: 'decision',
    gate: 'systemic-pause',
    stepId: step.id,
    ...(info && info.blockedAgentKeys.length > 0 && { agentKeys: [...info.blockedAgentKeys] }),
    ...(info?.blockedProvider && { blockedProvider: info.blockedProvider }),
    ...(info?.blockedRuntime && { blockedRuntime: info.blockedRuntime }),
    ...(info && { origin: info.origin, fanOut: info.fanOut }),
    errorClass: classifyErrorPattern(error),
  };
}

/** Null where nobody knows what was held up. */
export function describeBlocked(info: SystemicPauseInfo | undefined): string | null {
  // Has to come before the check for agent keys: a fan-out lists its agents even when only the
  // supervisor was stopped, and they would then be named as blocked.
  if (info?.origin === 'triage') {
    return "The run's supervisor (lane triage, always Claude) hit the limit — switching the step agents does not move the supervisor; retrying after the reset or stopping the wait are the options.";
  }
  if (!info || info.blockedAgentKeys.length === 0) return null;
  const { blockedAgentKeys, blockedProvider, blockedRuntime } = info;
  const runtime = blockedRuntime ? ` (\`${blockedRuntime}\`)` : '';
  // The provider is missing when lanes at different providers were stopped. The runtime is then
  // not shown either, and the keys "a" and "b" give "Blocked: `a`, `b` on the run's provider."
  const place = blockedProvider
    ? `${AGENT_PROVIDER_LABELS[blockedProvider]}${runtime}`
    : "the run's provider";
  return `Blocked: ${blockedAgentKeys.map((key) => `\`${key}\``).join(', ')} on ${place}.`;
}

/**
 * Takes the time as an argument, so the reset shown rests on the caller's clock. It is the reset
 * itself, without the buffer, so the run resumes a little later than the card says.
 */
export function buildPauseBody(
  step: WorkflowStep,
  error: string | undefined,
  reason: string,
  nowMs: number,
  delayMs: number | null,
  info: SystemicPauseInfo | undefined,
): string {
  const blocked = describeBlocked(info);
  // Optional paragraphs are spread in together with their blank line, so leaving one out makes no
  // gap.
  return [
    `Step **${step.name}** (\`${step.id}\`) paused after a ${reason}.`,
    '',
    'The failing step reported:',
    '',
    fencedMarkdown(error || 'No error text was reported.'),
    '',
    ...(delayMs === null ? [] : [`Auto-resumes at ~${new Date(nowMs + delayMs).toLocaleString()}.`, '']),
    ...(blocked === null ? [] : [blocked, '']),
    "**Retry now** re-runs the step as configured. **Switch runtime & retry** (in the run's pending-input strip) re-targets the blocked agents and retries at once. **Stop waiting** lets the step fail normally.",
  ].join('\n');
}

/**
 * Gives setTimeout the shape that the gate expects of a timer; stopping it after it has fired does
 * nothing.
 */
const startTimer = (callback: () => void, ms: number) => {
  const timer = setTimeout(callback, ms);
  return () => clearTimeout(timer);
};
