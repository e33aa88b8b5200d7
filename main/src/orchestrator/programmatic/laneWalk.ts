import type { AgentProvider, AgentRuntime } from '../../../../shared/agents';
import { AWAITING_VERIFY_STEP } from '../../../../shared/types/sprintBatch';
import type { FanOutInnerStep } from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type {
  LaneFailureKind,
  LaneStartReading,
  LaneWrite,
  StepContext,
  StepRunResult,
} from './controllerTypes';
import type { FanOut } from './fanOut';
import { type LaneObjection, objectToEnd } from './laneEnd';
import type { LaneReport } from './laneTriage';
import { isVisualVerify, LaneVerification } from './laneVerification';
import {
  CODE_REVIEW,
  extractFixGuidance,
  judgeCodeReview,
  readVerdict,
  TASK_VERIFY_STEP,
} from './stepVerdicts';

/** The first pass, and two more. */
export const FAN_OUT_LANE_ATTEMPT_CAP = 3;

export type LaneOutcome =
  | { kind: 'integrated' }
  /** `persisted`: the lane is written "failed" already. */
  | { kind: 'failed'; error?: string; persisted: boolean }
  | {
      kind: 'systemic';
      error: string;
      origin: 'step' | 'triage';
      stepId: string;
      provider?: AgentProvider;
      runtime?: AgentRuntime;
    }
  | { kind: 'canceled' };

/** Undefined while the lane goes on, from wherever it stands now. */
type End = LaneOutcome | undefined;

/** Why a lane cannot simply take its next step. */
interface Fault {
  index: number;
  kind: LaneFailureKind;
  excerpt: string;
  /** For whoever mends it. */
  feedback?: string;
  /** Going back would not mend it. */
  isFinal?: true;
  isWritten?: true;
  acceptUnavailable?: true;
}

/** Takes one item through its chain of steps, and back where one of them says so. */
export class LaneWalk {
  private index = 0;
  private attempt = 1;
  /** For the next agent of one step. */
  private feedback: { stepId: string; text: string } | undefined;
  private readonly verification: LaneVerification;
  /** The supervisor said that files which nobody committed may stay. */
  private mayLeaveChanges = false;

  constructor(
    private readonly fanOut: FanOut,
    private readonly itemId: string,
    private readonly slot: number,
  ) {
    this.verification = new LaneVerification(fanOut, itemId);
  }

  async run(): Promise<LaneOutcome> {
    const { fanOut, itemId } = this;
    const cutOff = fanOut.takeCutOff(itemId);
    if (cutOff) {
      this.index = this.whereToGoOn(cutOff.stepId);
      this.attempt = cutOff.attempt;
      if (cutOff.feedback) this.feedback = { stepId: cutOff.stepId, text: cutOff.feedback };
    }
    const first = fanOut.inner.slice(this.index).find(({ id }) => !this.isSkipped(id));
    this.write(withoutAbsent({ status: 'running', currentStepId: first?.id }));
    await fanOut.retireRequests(itemId);
    const { driver, walk } = fanOut;
    const lane = { runId: walk.runId, itemId };
    const start = await walk.unlessCanceled(driver.readLaneStart?.(lane));
    for (;;) {
      walk.assertGoingOn();
      const step = fanOut.inner[this.index];
      const end = step ? await this.takeStep(step) : await this.finish(start);
      // Somebody may have sent the lane back while its supervisor was thinking.
      const isFailing = end?.kind === 'failed' && !end.persisted;
      if (end && !(isFailing && (await this.takeRewind()))) return end;
    }
  }

  /** Nobody knows any more how to look at the task, so its verifier says so once more. */
  private whereToGoOn(stepId: string): number {
    const look = this.fanOut.inner.findIndex(isVisualVerify);
    const index = stepId === AWAITING_VERIFY_STEP ? look : this.indexOf(stepId);
    const verifier = this.indexOf(TASK_VERIFY_STEP);
    return Math.max(verifier >= 0 && index > verifier && index <= look ? verifier : index, 0);
  }

  private isSkipped(stepId: string): boolean {
    return this.fanOut.walk.directives.userSkippedStepIds.has(stepId);
  }

  private async takeStep(step: FanOutInnerStep): Promise<End> {
    if (this.isSkipped(step.id)) {
      this.index += 1;
      return undefined;
    }
    if (isVisualVerify(step)) return this.awaitVerdict(step);
    this.write({ currentStepId: step.id });
    const result = await this.fanOut.walk.runner.runStep(step, this.contextOf(step));
    this.feedback = undefined;
    this.fanOut.walk.assertGoingOn();
    if (result.status === 'aborted') return { kind: 'canceled' };
    // Its agent may have been stopped for this, so whatever it came to means nothing.
    if (await this.takeRewind()) return undefined;
    return this.judge(step, result);
  }

  private contextOf(step: FanOutInnerStep): StepContext {
    const { walk, ctx, triage } = this.fanOut;
    return withoutAbsent({
      ...ctx,
      stepIndex: this.index,
      attempt: this.attempt,
      item: { id: this.itemId },
      spawnKey: `${walk.runId}:${this.itemId}`,
      laneSlot: this.slot,
      laneGuidance: triage.guidanceFor(this.itemId),
      loopbackFeedback: this.feedback?.stepId === step.id ? this.feedback.text : undefined,
      contractError: this.verification.takeContractError(),
    });
  }

  private async judge(
    step: FanOutInnerStep,
    result: Exclude<StepRunResult, { status: 'aborted' }>,
  ): Promise<End> {
    const { index } = this;
    if (result.status === 'failed') {
      const { error, systemic, provider, runtime } = result;
      if (systemic) return { kind: 'systemic', error, origin: 'step', stepId: step.id, provider, runtime };
      if (!step.optional) return this.recover({ index, kind: 'inner-step', excerpt: error });
    } else {
      const fault = this.faultIn(step, result.resultText);
      if (fault === 'repeat') return undefined;
      if (fault) return fault.isFinal ? this.exhaust(fault) : this.recover(fault);
    }
    this.index += 1;
    return undefined;
  }

  /** What reviewers and verifiers hold against the task, although their own work went well. */
  private faultIn(step: FanOutInnerStep, text: string | null): Fault | 'repeat' | null {
    const { index } = this;
    if (isCodeReview(step)) {
      const review = judgeCodeReview(text);
      const excerpt = review?.defects ?? 'The review blocks this task without saying why.';
      return review && { index, kind: 'code-review', excerpt, feedback: review.defects };
    }
    if (step.id !== TASK_VERIFY_STEP) return null;
    if (readVerdict(text) === 'fail') {
      const feedback = extractFixGuidance(text) ?? undefined;
      return { index, kind: 'task-verify', excerpt: feedback ?? text?.trim() ?? '', feedback };
    }
    const contract = this.verification.readTask(text);
    if (!contract) return null;
    return contract.mayRepeat
      ? 'repeat'
      : { index, kind: 'task-verify', excerpt: contract.error, isFinal: true };
  }

  private async awaitVerdict(step: FanOutInnerStep): Promise<End> {
    const { index } = this;
    const verdict = await this.verification.verify(this.attempt);
    if (await this.takeRewind()) return undefined;
    switch (verdict.kind) {
      case 'advance':
        this.index += 1;
        return undefined;
      case 'loopback':
        this.attempt = verdict.attempt;
        this.goTo(Math.max(this.indexOf(step.loopback ?? ''), 0), verdict.feedback);
        return undefined;
      case 'failed': {
        const excerpt = 'What was built does not look or behave as it should, and its attempts are used up.';
        return this.exhaust({ index, kind: 'merge-gate', excerpt, isWritten: true });
      }
      case 'aborted':
        return undefined; // woken for a way back that does not exist: it waits on
    }
  }

  // Back to an earlier step

  /** Where the failed step says, as long as the lane has attempts left. */
  private async recover(fault: Fault): Promise<End> {
    const { inner, triage } = this.fanOut;
    const { loopback } = inner[fault.index]!;
    const target = inner.findIndex(({ id }) => id === loopback);
    const mayLoop = target >= 0 && target <= fault.index && this.attempt < FAN_OUT_LANE_ATTEMPT_CAP;
    if (!mayLoop) return this.exhaust(fault);
    if (this.attempt === FAN_OUT_LANE_ATTEMPT_CAP - 1) {
      const outcome = await triage.consultEarly(this.reportOf(fault));
      const where = `${fault.kind} at '${inner[fault.index]!.id}'`;
      if (outcome?.kind === 'accept') {
        this.log('warn', `${where} — monitor ACCEPTED the lane before its final attempt (${outcome.reason})`);
        this.index = fault.index + 1;
        return undefined;
      }
      const steered = outcome?.kind === 'rescue' ? this.indexOf(outcome.targetStepId) : -1;
      if (outcome?.kind === 'rescue' && steered >= 0) {
        this.log('info', `monitor STEERED the final attempt → '${outcome.targetStepId}'`);
        triage.guide(this.itemId, outcome.guidance);
        this.attempt += 1;
        await this.restartAt(steered);
        return undefined;
      }
    }
    this.attempt += 1;
    this.goTo(target, fault.feedback);
    return undefined;
  }

  /** The lane cannot go on by itself; its supervisor may know better. */
  private async exhaust(fault: Fault): Promise<End> {
    const { fanOut, itemId } = this;
    const outcome = await fanOut.triage.consult(this.reportOf(fault));
    const failed: LaneOutcome = { kind: 'failed', error: fault.excerpt, persisted: fault.isWritten ?? false };
    switch (outcome?.kind) {
      case 'rescue': {
        const target = this.indexOf(outcome.targetStepId);
        if (target < 0) return failed;
        if (fault.isWritten) this.revive();
        await this.restartAt(target);
        return undefined;
      }
      case 'accept':
        if (fault.acceptUnavailable) {
          const reason =
            'but accept cannot integrate a lane whose committed tree carries (or may carry) lane build output';
          this.log('warn', `the monitor ACCEPTED the lane (${outcome.reason}), ${reason}; failing it`);
          return failed;
        }
        if (fault.isWritten) this.revive();
        this.mayLeaveChanges ||= fault.kind === 'commit-integrity';
        this.index = fault.index + 1;
        return undefined;
      case 'systemic': {
        // A lane whose merge gate failed it would come back under the number of the request that did.
        if (fault.isWritten) return failed;
        const stepId = fanOut.inner[fault.index]!.id;
        return { kind: 'systemic', error: outcome.error, origin: 'triage', stepId };
      }
      case 'give_up':
        if (outcome.releaseDependents) fanOut.releaseDependents(itemId);
        return failed;
      case undefined:
        return failed;
    }
  }

  private reportOf({ index, kind, excerpt, acceptUnavailable }: Fault): LaneReport {
    return {
      itemId: this.itemId,
      // Outside the chain, so that every step of it can be the one to go back to.
      stepId: kind === 'merge-gate' ? AWAITING_VERIFY_STEP : this.fanOut.innerStepIds[index]!,
      attempt: this.attempt,
      failureKind: kind,
      errorExcerpt: excerpt,
      ...(acceptUnavailable && { acceptUnavailable }),
    };
  }

  private revive(): void {
    const { driver, walk } = this.fanOut;
    const lane = { runId: walk.runId, itemId: this.itemId };
    walk.tell('reviving a lane', () => driver.reviveLane?.(lane));
  }

  /** Whether a person has sent the lane back. What it cannot do is forgotten, or it would be refused forever. */
  private async takeRewind(): Promise<boolean> {
    const { laneRewinds } = this.fanOut.walk.directives;
    const stepId = laneRewinds.get(this.itemId);
    if (stepId === undefined) return false;
    laneRewinds.delete(this.itemId);
    const target = this.indexOf(stepId);
    const asked = `operator asked to rewind to '${stepId}', which is`;
    if (target < 0) {
      this.log('warn', `${asked} not one of this fan-out's inner steps; ignoring`);
      return false;
    }
    if (target > this.index) {
      this.log('warn', `${asked} AHEAD of the lane's current step; ignoring (rewind only goes backward)`);
      return false;
    }
    this.log('info', `operator rewind → '${stepId}' (from inner index ${this.index})`);
    await this.restartAt(target);
    return true;
  }

  /** The lane keeps its attempt: nobody may lose one by being helped. */
  private async restartAt(index: number): Promise<void> {
    this.goTo(index);
    await this.fanOut.retireRequests(this.itemId);
  }

  private goTo(index: number, feedback?: string): void {
    this.index = index;
    this.feedback = feedback ? { stepId: this.fanOut.innerStepIds[index]!, text: feedback } : undefined;
    this.mayLeaveChanges = false;
    this.verification.reset(index > this.indexOf(TASK_VERIFY_STEP));
  }

  // The end

  private async finish(start: LaneStartReading | undefined): Promise<End> {
    const { walk, driver, inner } = this.fanOut;
    const lane = { runId: walk.runId, itemId: this.itemId };
    const reading = start && (await walk.unlessCanceled(driver.readLaneEnd?.({ ...lane, start })));
    const isShared = this.fanOut.hasSharedWorktree(this.itemId);
    // Whose changes lie about is a question, and without a supervisor there is nobody to ask.
    const mayLeaveChanges = this.mayLeaveChanges || !walk.host.triageLaneFailure;
    const objection = reading && objectToEnd(reading, { isShared, mayLeaveChanges });
    if (objection) return this.defend(objection, inner.length - 1);
    if (await this.takeRewind()) return undefined;
    this.write({ status: 'integrated' });
    return { kind: 'integrated' };
  }

  private async defend({ excerpt, refusal }: LaneObjection, index: number): Promise<End> {
    const fault: Fault = { index, kind: 'commit-integrity', excerpt };
    if (!refusal) return this.exhaust(fault);
    const end = await this.exhaust({ ...fault, acceptUnavailable: true });
    if (end?.kind !== 'failed') return end;
    this.log('error', refusal);
    this.write({ status: 'failed' });
    return { ...end, persisted: true };
  }

  // Books

  private indexOf(stepId: string): number {
    return this.fanOut.innerStepIds.indexOf(stepId);
  }

  private write(fields: Pick<LaneWrite, 'status' | 'currentStepId'>): void {
    this.fanOut.drive(this.itemId, { ...fields, ...(this.attempt > 1 && { attempt: this.attempt }) });
  }

  private log(level: 'info' | 'warn' | 'error', message: string): void {
    this.fanOut.walk.log(level, `fan-out item '${this.itemId}': ${message}`);
  }
}

function isCodeReview({ id, agent }: FanOutInnerStep): boolean {
  return id === CODE_REVIEW || agent === CODE_REVIEW;
}
