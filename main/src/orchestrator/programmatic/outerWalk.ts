/*
 * Takes the steps of a workflow phase by phase and turns what happens at each into the next index,
 * a way back within the phase, or the end of the run. A step comes up as a Visit that is passed
 * over, skipped, or executed by lanes, an agent or a person. The resulting Ending carries what to
 * record and where to return to. A cancellation travels as a thrown WalkCanceled and becomes a
 * settlement in the main loop. Counts of loopbacks and granted retries outlive a visit, whereas
 * turns and the revision of a failed step end with it.
 */
import { HUMAN_GATE_AGENT } from '../../../../shared/agents';
import { resolveStepAgentKey } from '../../../../shared/agents/agentKeys';
import {
  flattenStepIds,
  isHumanGate,
  type WorkflowDefinition,
  type WorkflowPhase,
  type WorkflowStep,
} from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type {
  FailedTurn,
  GateContext,
  GateRevision,
  StepContext,
  StepReport,
  StepStatus,
  WalkResult,
} from './controllerTypes';
import { hasFailedLane, runFanOut } from './dispatchPool';
import type { FanOutStep } from './fanOut';
import { isAdversarialReview, ReviewRounds } from './reviewLoops';
import { readSprintFailure } from './stepVerdicts';
import { type Walk, WalkCanceled } from './walk';

/** How often one step may send the walk back, and how often the supervisor may grant one another try. */
export const MAX_STEP_LOOPBACKS = 3;

const SPRINT_VERIFY = 'sprint-verify';

export interface WalkStart {
  definition: WorkflowDefinition;
  resumeFromStepId: string | undefined;
  /**
   * Passed over wherever they stand, also behind the resume point. Going back over such a step
   * takes its id out again, and it is then run afresh.
   */
  completedStepIds: readonly string[];
}

/** One time that the walk comes to a step. */
interface Visit {
  phase: WorkflowPhase;
  index: number;
  step: WorkflowStep;
  /** The agent's turns, without those that a condition of the environment ended. */
  turns: number;
  /**
   * Set just before the step is reported as running; a cancellation earlier than that leaves no
   * step result behind.
   */
  isBegun?: true;
  /** What a person wants done differently after the step failed. Only its own agent is told. */
  revision?: GateRevision;
}

/**
 * A deliberate failure does not end the walk, whereas a plain one does. When attempts is given, it
 * replaces the number derived from the visit's turns, which is at least 1.
 */
type Settlement = Pick<StepReport, 'outcome' | 'error' | 'deliberate'> & { attempts?: number };

/** How a visit ends: with an outcome, by going back to an earlier step, or both. */
interface Ending {
  settlement?: Settlement;
  backTo?: number;
}

const STATUS_OF_OUTCOME: Record<StepReport['outcome'], StepStatus | null> = {
  done: 'done',
  skipped: 'skipped',
  failed: 'failed',
  rejected: 'done', // a person's decision is no mark against the step
  canceled: null,
};

/** Goes through the steps of a workflow in order, one agent at a time. */
export class OuterWalk {
  private readonly steps: StepReport[] = [];
  private readonly completed: Set<string>;
  /**
   * By step id and for the whole walk: coming to the step again does not reset the count.
   */
  private readonly loopbacks = new Map<string, number>();
  private readonly supervisedRetries = new Map<string, number>();
  private readonly reviews: ReviewRounds;
  /** Where an earlier walk was; undefined once this one has come there. */
  private resumeAt: string | undefined;
  /**
   * Causes later steps that have an agent of their own to be skipped, until the walk goes back
   * over a fan-out.
   */
  private isSprintIncomplete = false;

  constructor(
    private readonly walk: Walk,
    private readonly start: WalkStart,
  ) {
    this.reviews = new ReviewRounds(walk);
    this.completed = new Set(start.completedStepIds);
    this.resumeAt = start.resumeFromStepId;
    // An id that is nowhere in the definition would not be met, so each step would be passed over
    // and the walk would report completion without having done anything.
    if (this.resumeAt !== undefined && !flattenStepIds(start.definition).includes(this.resumeAt)) {
      walk.log('warn', `this workflow has no step '${this.resumeAt}' to resume at; starting from its first`);
      this.resumeAt = undefined;
    }
  }

  async run(): Promise<WalkResult> {
    const { steps } = this;
    for (const phase of this.start.definition.phases) {
      // No increment here, as the body sets the index: from 3, an ending without backTo leads to
      // 4, one with backTo 1 leads to 1.
      for (let index = 0; index < phase.steps.length; ) {
        const visit: Visit = { phase, index, step: phase.steps[index]!, turns: 0 };
        const ending = await this.visit(visit).catch((error: unknown) => this.cancel(visit, error));
        const outcome = endOfWalk(ending.settlement);
        if (outcome) return { outcome, steps, failedStepId: visit.step.id };
        index = ending.backTo === undefined ? index + 1 : this.goBack(phase, index, ending.backTo);
      }
      this.reviews.endPhase();
    }
    return { outcome: 'completed', steps };
  }

  private async visit(visit: Visit): Promise<Ending> {
    const { step } = visit;
    this.walk.assertGoingOn();
    // Read before passOver, which clears resumeAt when the walk arrives at that step.
    const isResumedHere = step.id === this.resumeAt;
    if (this.passOver(step)) return {};
    if (isResumedHere) this.reviews.resumeRevision(step, visit.phase.steps);
    const skip = this.skipUnwanted(step);
    if (skip) return this.settle(visit, skip);
    // A gate that was open when the application ended would wait here for its own answer.
    if (!step.consumesBlockingReviewItems && !(isResumedHere && isHumanGate(step))) {
      const { runId, host, signal } = this.walk;
      await this.walk.ask('the check for blocking items', () =>
        host.awaitBlockingReviewItems?.(runId, signal),
      );
    }
    visit.isBegun = true;
    this.report(step, 'running');
    const ending = await this.execute(visit);
    // Recorded before the main loop goes back, because goBack has the host forget the results of
    // the whole stretch, this one included.
    if (ending.settlement) this.settle(visit, ending.settlement);
    return ending;
  }

  /** Steps that an earlier walk of the run has finished. */
  private passOver(step: WorkflowStep): boolean {
    // Cleared first, so the step to resume at is itself run unless it is listed as completed.
    // Resuming at c in a, b, c passes over a and b and starts with c.
    if (step.id === this.resumeAt) this.resumeAt = undefined;
    const isOver = this.resumeAt !== undefined || this.completed.has(step.id);
    if (isOver && isAdversarialReview(step)) this.reviews.keepEarlierReview();
    // The lanes ran in an earlier walk, so their failure has to be looked up again; otherwise the
    // closing steps would run after an incomplete sprint.
    if (isOver && hasFanOut(step)) this.isSprintIncomplete ||= hasFailedLane(this.walk, step);
    return isOver;
  }

  private skipUnwanted(step: WorkflowStep): Settlement | null {
    if (this.walk.directives.userSkippedStepIds.has(step.id)) {
      if (isHumanGate(step)) this.reviews.passGate();
      return { outcome: 'skipped', attempts: 0, error: 'skipped by operator', deliberate: true };
    }
    if (!this.isSprintIncomplete || step.agent === HUMAN_GATE_AGENT) return null;
    const error = 'sprint has incomplete or blocked tasks — closing stage skipped';
    return { outcome: 'skipped', error, deliberate: true };
  }

  private async execute(visit: Visit): Promise<Ending> {
    const { step } = visit;
    const lanes = hasFanOut(step) ? await runFanOut(this.walk, step, this.contextOf(visit)) : null;
    // Incomplete lanes do not fail the step itself; the flag takes effect at the steps behind it.
    if (lanes) this.isSprintIncomplete = lanes.isIncomplete;
    else if (step.agent !== HUMAN_GATE_AGENT) {
      if (isAdversarialReview(step)) this.reviews.beginReview();
      const turn = await this.runAgent(visit);
      if ('outcome' in turn) return { settlement: turn };
      const ending = await this.judgeAnswer(visit, turn.text);
      if (ending) return ending;
    }
    // Reached after lanes, after an agent whose answer changes nothing, or directly for a pure
    // gate, so a step may have its agent work first and a person judge afterwards.
    return isHumanGate(step) ? this.askPerson(visit) : { settlement: { outcome: 'done' } };
  }

  /** Null when the answer decides nothing about where the walk goes. */
  private async judgeAnswer(visit: Visit, text: string | null): Promise<Ending | null> {
    const { step, phase } = visit;
    if (step.id === SPRINT_VERIFY || step.agent === SPRINT_VERIFY) {
      const failure = readSprintFailure(text);
      // The steps after it are there to mend what it found.
      return failure ? { settlement: { outcome: 'failed', error: failure, deliberate: true } } : null;
    }
    if (!isAdversarialReview(step)) return null;
    const used = this.loopbacks.get(step.id) ?? 0;
    const mayLoop = used < MAX_STEP_LOOPBACKS && phase.steps.some(({ id }) => id === step.loopback);
    const laps = mayLoop ? { loopbackStepId: step.loopback!, used, max: MAX_STEP_LOOPBACKS } : null;
    const revision = await this.reviews.judge(step, this.contextOf(visit), text, laps);
    const target = revision && tryLoopback(step, phase.steps, this.loopbacks);
    if (!revision || target === null) return null;
    // Armed only once a target is certain; a revision with nowhere to go is dropped, and the step
    // carries on as if none had been asked for.
    this.reviews.arm(revision);
    return { settlement: { outcome: 'done' }, backTo: target };
  }

  // The agent

  private async runAgent(visit: Visit): Promise<{ text: string | null } | Settlement> {
    for (;;) {
      const result = await this.runTurn(visit);
      if (result.status === 'ok') return { text: result.resultText };
      // With retries 2, turns 1 and 2 are followed by another at once and turn 3 goes to judgment.
      // Since turns keeps growing, a retry granted there buys one further turn before the next
      // judgment.
      if (visit.turns <= (visit.step.retries ?? 0)) continue;
      const settlement = await this.judgeFailure(visit, result.error);
      if (settlement) return settlement;
    }
  }

  private async runTurn(visit: Visit): Promise<FailedTurn | { status: 'ok'; resultText: string | null }> {
    const { step } = visit;
    for (;;) {
      // turns is not yet raised, so a turn repeated after a pause keeps its attempt number and
      // costs no retry.
      const ctx = this.contextOf(visit, visit.turns + 1);
      const result = await this.walk.runner.runStep(step, ctx);
      this.walk.assertGoingOn();
      if (result.status === 'aborted') throw new WalkCanceled();
      if (result.status === 'failed' && result.systemic && (await this.waitOut(step, ctx, result))) continue;
      visit.turns += 1;
      return result;
    }
  }

  private waitOut(step: WorkflowStep, ctx: StepContext, failure: FailedTurn): Promise<boolean> {
    const agentKey = resolveStepAgentKey(step.id, step.agent);
    return this.walk.pauses.waitOut(step, ctx, failure.error, {
      blockedAgentKeys: agentKey ? [agentKey] : [],
      ...withoutAbsent({ blockedProvider: failure.provider, blockedRuntime: failure.runtime }),
      origin: 'step',
      fanOut: false,
    });
  }

  /** Null when the step gets another try. */
  private async judgeFailure(visit: Visit, error: string): Promise<Settlement | null> {
    const { step } = visit;
    const { host } = this.walk;
    const withoutIt: Settlement = { outcome: step.optional ? 'skipped' : 'failed', error };
    const granted = this.supervisedRetries.get(step.id) ?? 0;
    // An optional step gets at most one retry from triage; after that it is skipped without asking
    // again.
    if (step.optional && granted > 0) return withoutIt;
    const retryAvailable = granted < MAX_STEP_LOOPBACKS;
    const ctx = this.contextOf(visit);
    // A host without triageFailure gives no decision, which ends the step like an explicit fail.
    const decision = await this.walk.ask('triage', () =>
      host.triageFailure?.(step, ctx, error, { retryAvailable }),
    );
    if (!decision || decision === 'fail') return withoutIt;
    if (decision === 'escalate' || !retryAvailable) return this.askAboutFailure(visit, error);
    this.supervisedRetries.set(step.id, granted + 1);
    this.report(step, 'done'); // closes the failed try on the timeline
    this.report(step, 'running');
    return null;
  }

  // People

  /** Whether to go on without a step that failed. Null when it gets another try. */
  private async askAboutFailure(visit: Visit, error: string): Promise<Settlement | null> {
    const { step, turns: attempts } = visit;
    switch (await this.openGate(visit, { failure: { error, attempts } })) {
      case 'approve':
        return { outcome: 'skipped', error };
      case 'reject':
        return { outcome: 'failed', error };
      case 'revise':
        // Kept on the visit, where contextOf prefers it to the revision held by the reviews. No
        // supervised retry is charged.
        visit.revision = this.reviews.revisionOf(step, visit.phase.steps);
        return null;
    }
  }

  private async askPerson(visit: Visit): Promise<Ending> {
    const { step, phase } = visit;
    const { host, runId } = this.walk;
    const reason = step.optional
      ? this.walk.tell('asking whether to skip', () =>
          host.shouldSkipHumanGate?.(step, runId, this.reviews.bound()),
        )
      : null;
    if (reason != null) {
      this.reviews.passGate();
      return { settlement: { outcome: 'skipped', error: reason, deliberate: true } };
    }
    switch (await this.openGate(visit, this.reviews.takeEscalation())) {
      case 'approve':
        this.reviews.passGate();
        return { settlement: { outcome: 'done' } };
      case 'reject':
        return { settlement: { outcome: 'rejected' } };
      case 'revise':
        this.reviews.arm(this.reviews.revisionOf(step, phase.steps));
        // Without a usable loopback the gate's own step is visited anew. With MAX_STEP_LOOPBACKS
        // at 3, a fourth revision therefore returns to the gate instead of the earlier step. No
        // settlement is given, so nothing is recorded for this visit.
        return { backTo: tryLoopback(step, phase.steps, this.loopbacks) ?? visit.index };
    }
  }

  private async openGate(visit: Visit, more: Pick<GateContext, 'failure' | 'escalation'>) {
    const ctx: GateContext = { ...this.contextOf(visit), ...this.reviews.bound(), ...more };
    const verdict = await this.walk.unlessCanceled(this.walk.host.requestHumanGate(visit.step, ctx));
    if (verdict === 'abort') throw new WalkCanceled();
    return verdict;
  }

  // Books

  private contextOf(visit: Visit, attempt = Math.max(visit.turns, 1)): StepContext {
    const { phase, index, revision } = visit;
    const { runId, signal } = this.walk;
    return {
      runId,
      phaseId: phase.id,
      stepIndex: index,
      attempt,
      ...(signal && { signal }),
      ...(revision ? { gateRevision: revision } : this.reviews.revisionContext()),
    };
  }

  private report(step: WorkflowStep, status: StepStatus): void {
    this.walk.tell('reporting a step', () => this.walk.host.reportStep(step.id, status));
  }

  private settle({ step, phase, turns }: Visit, settlement: Settlement): Ending {
    const status = STATUS_OF_OUTCOME[settlement.outcome];
    if (status) this.report(step, status);
    const report: StepReport = {
      stepId: step.id,
      phaseId: phase.id,
      attempts: Math.max(turns, 1),
      ...settlement,
    };
    this.walk.tell('storing a result', () => this.walk.host.recordStepResult?.(report));
    this.steps.push(report);
    return { settlement };
  }

  private cancel(visit: Visit, error: unknown): Ending {
    // An error of another kind is no way to end a visit and is thrown on out of run.
    if (!(error instanceof WalkCanceled)) throw error;
    const settlement: Settlement = { outcome: 'canceled' };
    return visit.isBegun ? this.settle(visit, settlement) : { settlement };
  }

  /** Whatever lies between is to be done again, also by a walk after a restart. */
  private goBack({ steps }: WorkflowPhase, from: number, to: number): number {
    // Both ends are included: going from 3 to 1 covers the steps 1, 2 and 3, since the step that
    // sends back has to be run again too.
    const returned = steps.slice(to, from + 1);
    const again = returned.map(({ id }) => id);
    for (const stepId of again) this.completed.delete(stepId);
    // The lanes will run again, so their old verdict must not skip the steps behind them.
    if (returned.some(hasFanOut)) this.isSprintIncomplete = false;
    this.walk.tell('forgetting results', () => this.walk.host.forgetStepResults?.(again));
    return to;
  }
}

function hasFanOut(step: WorkflowStep): step is FanOutStep {
  return step.fanOut !== undefined;
}

/** What a step's outcome means for the whole walk; null when it goes on. */
function endOfWalk(settlement: Settlement | undefined): WalkResult['outcome'] | null {
  const { outcome, deliberate } = settlement ?? {};
  // A deliberate failure leaves the walk running, so that the steps behind it can react.
  if (outcome === 'failed') return deliberate ? null : 'failed';
  return outcome === 'rejected' || outcome === 'canceled' ? outcome : null;
}

/** Where the step sends the walk back to, at the cost of one of its loopbacks; null when it cannot. */
export function tryLoopback(
  step: WorkflowStep,
  phaseSteps: readonly WorkflowStep[],
  loopbacks: Map<string, number>,
): number | null {
  const target = step.loopback ? phaseSteps.findIndex(({ id }) => id === step.loopback) : -1;
  const used = loopbacks.get(step.id) ?? 0;
  // Checked before the count is raised, so a missing target costs nothing. The step gets through
  // with used at 0, 1 and 2 and is refused at 3.
  if (target < 0 || used >= MAX_STEP_LOOPBACKS) return null;
  loopbacks.set(step.id, used + 1);
  return target;
}
