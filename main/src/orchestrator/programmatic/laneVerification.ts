import { AWAITING_VERIFY_STEP, SPRINT_VISUAL_VERIFY_STEP } from '../../../../shared/types/sprintBatch';
import type { VerificationTaskV1 } from '../../../../shared/types/verificationTask';
import { parseVisualTaskSection, VISUAL_TASK_HEADING } from '../verify/visualTaskSection';
import type { VisualGateVerdict } from './controllerTypes';
import type { FanOut } from './fanOut';

/** Nobody wanted the verification, so nobody misses it. */
export const VERIFY_DISABLED_ENQUEUE_REASON = 'verification-disabled';

export function isVisualVerify({ id }: { id: string }): boolean {
  return id === SPRINT_VISUAL_VERIFY_STEP;
}

/**
 * Has somebody look at what a lane built. The verifier of the task says how, we ask for it, and the lane waits for
 * the verdict; no agent of the lane takes part in that.
 */
export class LaneVerification {
  private task: VerificationTaskV1 | undefined;
  /** The verifier asked for it by itself. */
  private isRequested = false;
  private hasRepeated = false;
  private error: string | undefined;

  constructor(
    private readonly fanOut: FanOut,
    private readonly itemId: string,
  ) {}

  /** What was wrong with the verifier's last answer, for its next one. */
  takeContractError(): string | undefined {
    const { error } = this;
    this.error = undefined;
    return error;
  }

  /** The lane goes back. A task that was described before stays, unless the description is to be written anew. */
  reset(keepsTask: boolean): void {
    this.isRequested = false;
    this.hasRepeated = false;
    this.error = undefined;
    if (!keepsTask) this.task = undefined;
  }

  /**
   * Reads how to look at the task from an answer that lets it pass. Otherwise says what is wrong with the answer, and
   * whether the verifier may try again.
   */
  readTask(text: string | null): { error: string; mayRepeat: boolean } | null {
    this.task = undefined;
    if (!this.isActive()) return null;
    const { walk } = this.fanOut;
    if (!text?.trim()) {
      const reason = 'The verifier of the task ended with no result text, so nobody knows how to look at it.';
      walk.verification.reportSkipped(this.itemId, reason);
      return null;
    }
    const section = parseVisualTaskSection(text);
    if (section.kind === 'task') this.task = section.task;
    if (section.kind === 'task' || section.kind === 'not-applicable') return null;
    if (section.kind === 'missing' && this.hasLiveRequest()) {
      this.isRequested = true;
      return null;
    }
    const mayRepeat = !this.hasRepeated;
    this.hasRepeated = true;
    this.error = `${CONTRACT_ERRORS[section.kind]}${section.kind === 'invalid' ? ` ${section.error}.` : ''}`;
    return { error: this.error, mayRepeat };
  }

  /** Where the lane goes from here; "aborted" when it was woken to be sent back. */
  async verify(attempt: number): Promise<VisualGateVerdict> {
    if (!this.isActive() || !(this.isRequested || (await this.request(attempt)))) return { kind: 'advance' };
    return this.awaitVerdict();
  }

  private isActive(): boolean {
    const { walk } = this.fanOut;
    const isWanted = walk.tell('asking for verification', () => walk.host.visualGate?.isActive(walk.runId));
    return isWanted === true && !walk.verification.isUnavailable();
  }

  private hasLiveRequest(): boolean {
    const { walk } = this.fanOut;
    const { visualGate } = walk.host;
    const probe = () => visualGate?.hasLiveRequestForLane?.(walk.runId, this.itemId);
    return walk.tell('looking for a request', probe) === true;
  }

  /** Whether there is a verdict to wait for. */
  private async request(attempt: number): Promise<boolean> {
    const { task, itemId: laneTaskRef } = this;
    if (!task) return false;
    const { walk } = this.fanOut;
    const { host, runId } = walk;
    const answer = await walk.ask('requesting a verification', () =>
      host.enqueueVisualVerification?.({ runId, task, laneTaskRef, attempt }),
    );
    if (answer?.outcome === 'enqueued') return true;
    const decline = answer ?? { outcome: 'skipped', reason: 'The verification could not be requested.' };
    if (decline.reason !== VERIFY_DISABLED_ENQUEUE_REASON)
      walk.verification.noteDecline(laneTaskRef, decline);
    return false;
  }

  private async awaitVerdict(): Promise<VisualGateVerdict> {
    const { walk } = this.fanOut;
    const { laneInterrupts } = walk.directives;
    const woken = new AbortController();
    const signal = AbortSignal.any([woken.signal, ...(walk.signal ? [walk.signal] : [])]);
    // The verdict itself moves the lane, so only the place is ours to write.
    this.fanOut.drive(this.itemId, { currentStepId: AWAITING_VERIFY_STEP });
    laneInterrupts.set(this.itemId, () => woken.abort());
    try {
      const wait = { runId: walk.runId, itemId: this.itemId, signal };
      return (await walk.unlessCanceled(walk.host.visualGate?.awaitVerdict(wait))) ?? { kind: 'advance' };
    } finally {
      laneInterrupts.delete(this.itemId);
    }
  }
}

const CONTRACT_ERRORS = {
  missing: `A task that passes needs the section "${VISUAL_TASK_HEADING}": one \`\`\`json block that says how to look at it, or a line that begins with "Not applicable".`,
  duplicate: `The section "${VISUAL_TASK_HEADING}" must stand there once.`,
  invalid: `The section "${VISUAL_TASK_HEADING}" cannot be read:`,
};
