import type { AgentProvider, AgentRuntime } from '../../../../shared/agents';
import type { FanOutInnerStep } from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import {
  commitIntegrityExcerpt,
  committedBuildSlotsExcerpt,
  unverifiedBuildSlotsExcerpt,
} from './commitIntegrity';
import type {
  BuildSlotTreeReading,
  LaneEndReading,
  LaneFailureKind,
  LaneStartReading,
  LaneWrite,
  StepContext,
  StepRunResult,
} from './controllerTypes';
import type { FanOut } from './fanOut';
import { LANE_BUILD_SLOTS_DIR } from './laneBuildSlots';
import type { LaneReport } from './laneTriage';
import { judgeCodeReview } from './stepVerdicts';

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
  isWritten?: boolean;
  acceptUnavailable?: true;
}

/** Takes one item through its chain of steps, and back where one of them says so. */
export class LaneWalk {
  private index = 0;
  private attempt = 1;
  /** For the next agent of one step. */
  private feedback: { stepId: string; text: string } | undefined;
  /** The supervisor said that files which nobody committed may stay. */
  private mayLeaveChanges = false;

  constructor(
    private readonly fanOut: FanOut,
    private readonly itemId: string,
    private readonly slot: number,
  ) {}

  async run(): Promise<LaneOutcome> {
    const { fanOut, itemId } = this;
    const first = fanOut.inner.find(({ id }) => !this.isSkipped(id));
    fanOut.drive(itemId, withoutAbsent({ status: 'running', currentStepId: first?.id }));
    await fanOut.retireRequests(itemId);
    const { driver, walk } = fanOut;
    const lane = { runId: walk.runId, itemId };
    const start = await walk.unlessCanceled(driver.readLaneStart?.(lane));
    for (;;) {
      walk.assertGoingOn();
      const step = fanOut.inner[this.index];
      const end = step ? await this.takeStep(step) : await this.finish(start);
      if (end) return end;
    }
  }

  private isSkipped(stepId: string): boolean {
    return this.fanOut.walk.directives.userSkippedStepIds.has(stepId);
  }

  private async takeStep(step: FanOutInnerStep): Promise<End> {
    if (this.isSkipped(step.id)) {
      this.index += 1;
      return undefined;
    }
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
    } else if (isCodeReview(step)) {
      const fault = judgeCodeReview(result.resultText);
      if (fault) {
        const excerpt = fault.defects ?? 'The review blocks this task without saying why.';
        return this.recover({ index, kind: 'code-review', excerpt, feedback: fault.defects });
      }
    }
    this.index += 1;
    return undefined;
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
    this.index = target;
    this.feedback = fault.feedback ? { stepId: inner[target]!.id, text: fault.feedback } : undefined;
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
      stepId: this.fanOut.innerStepIds[index]!,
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
    this.index = index;
    this.feedback = undefined;
    this.mayLeaveChanges = false;
    await this.fanOut.retireRequests(this.itemId);
  }

  // The end

  private async finish(start: LaneStartReading | undefined): Promise<End> {
    const { walk, driver } = this.fanOut;
    const lane = { runId: walk.runId, itemId: this.itemId };
    const reading = start && (await walk.unlessCanceled(driver.readLaneEnd?.({ ...lane, start })));
    if (reading) {
      const end = await this.refuseToFinish(reading);
      if (end !== 'fine') return end;
    }
    if (await this.takeRewind()) return undefined;
    this.write({ status: 'integrated' });
    return { kind: 'integrated' };
  }

  /** 'fine' when nothing speaks against the lane's end. */
  private async refuseToFinish({ commit, buildSlots }: LaneEndReading): Promise<End | 'fine'> {
    const { inner, walk } = this.fanOut;
    const isShared = this.fanOut.hasSharedWorktree(this.itemId);
    const last = { index: inner.length - 1, kind: 'commit-integrity' } as const;
    const hasLeftChanges = commit.dirty && !commit.headAdvanced;
    if (hasLeftChanges && !this.mayLeaveChanges && walk.host.triageLaneFailure) {
      return this.exhaust({ ...last, excerpt: commitIntegrityExcerpt(commit, isShared) });
    }
    if (buildSlots.kind === 'clean') return 'fine';
    const excerpt =
      buildSlots.kind === 'leak'
        ? committedBuildSlotsExcerpt(buildSlots.paths, isShared)
        : unverifiedBuildSlotsExcerpt();
    const end = await this.exhaust({ ...last, excerpt, acceptUnavailable: true });
    if (end?.kind !== 'failed') return end;
    this.log('error', `${refusalOf(buildSlots)} — refusing to mark integrated`);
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

const CODE_REVIEW = 'code-review';

function isCodeReview({ id, agent }: FanOutInnerStep): boolean {
  return id === CODE_REVIEW || agent === CODE_REVIEW;
}

function refusalOf(buildSlots: Exclude<BuildSlotTreeReading, { kind: 'clean' }>): string {
  const where = `under ${LANE_BUILD_SLOTS_DIR}/`;
  if (buildSlots.kind === 'unknown') {
    return `git could not verify whether lane build output ${where} is committed (the directory exists on disk)`;
  }
  const { paths } = buildSlots;
  return `the lane-end committed tree carries lane build output ${where} (${paths.length} path(s), e.g. ${paths[0]})`;
}
