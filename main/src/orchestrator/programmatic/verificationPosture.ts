import type { EnqueueResult, VerificationPosture } from './controllerTypes';
import type { Walk } from './walk';

type Decline = Extract<EnqueueResult, { outcome: 'skipped' }>;

/**
 * Whether the results of a run can be looked at at all. When they cannot, that is said once, and not by each lane.
 */
export class RunVerification {
  private posture: VerificationPosture | undefined;
  private readonly reportedLanes = new Set<string>();

  constructor(private readonly walk: Walk) {}

  /** Before the first lane begins. What cannot be found out counts as possible. */
  async ensurePosture(): Promise<void> {
    const { host, runId } = this.walk;
    if (this.posture || !host.resolveVerificationPosture) return;
    const posture = await this.walk.ask('resolving whether results can be verified', () =>
      host.resolveVerificationPosture?.(runId),
    );
    if (posture?.kind === 'unavailable') this.declareUnavailable(posture.reason);
    else this.posture = posture;
  }

  isUnavailable(): boolean {
    return this.posture?.kind === 'unavailable';
  }

  /** A lane's request was turned down; the reason may be one that turns down all others too. */
  noteDecline(laneTaskRef: string, decline: Decline): void {
    if (this.isUnavailable()) return;
    if (isNoModalityDeclineReason(decline)) this.declareUnavailable(decline.reason);
    else this.reportSkipped(laneTaskRef, decline.reason);
  }

  /** Once for each lane: one that comes back tells nothing new. */
  reportSkipped(laneTaskRef: string, reason: string): void {
    if (this.isUnavailable() || this.reportedLanes.has(laneTaskRef)) return;
    this.reportedLanes.add(laneTaskRef);
    const { host, runId } = this.walk;
    this.walk.tell('reporting a verification that was left out', () =>
      host.reportVerificationSkipped?.({ runId, laneTaskRef, reason }),
    );
  }

  private declareUnavailable(reason: string): void {
    const { host, runId } = this.walk;
    this.posture = { kind: 'unavailable', reason };
    this.walk.log('warn', `run '${runId}': no verifiable modality — ${reason}`);
    this.walk.tell('declaring that nothing can be verified', () =>
      host.reportNoVerifiableModality?.({ runId, reason }),
    );
  }
}

const RUN_LEVEL_REASONS = ['unsupported modality', 'verification runbook', 'modality is deferred'];

/** Whether a reason holds for the whole run. Those who know give it a code; older texts have to be recognised. */
export function isNoModalityDeclineReason(
  decline: string | { reason: string; declineCode?: string },
): boolean {
  if (typeof decline !== 'string' && decline.declineCode) return true;
  const text = (typeof decline === 'string' ? decline : decline.reason).toLowerCase();
  return RUN_LEVEL_REASONS.some((reason) => text.includes(reason));
}
