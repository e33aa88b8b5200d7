import { errorMessage } from '../../utils/errorMessage';
import type { LaneFailure, LaneTriageOutcome, PriorRescue } from './controllerTypes';
import type { FanOut } from './fanOut';
import { WalkCanceled } from './walk';

/** How many lanes of one step the supervisor may send back to work. */
export function monitorRunRescueCap(laneCount: number): number {
  return Math.max(2, Math.ceil((4 * laneCount) / 5));
}

/** What a lane knows about its own failure. */
export type LaneReport = Pick<
  LaneFailure,
  'itemId' | 'stepId' | 'attempt' | 'failureKind' | 'errorExcerpt' | 'acceptUnavailable'
>;

/**
 * Asks the supervisor about lanes that failed, one at a time: once its own agent runs into a limit, nobody else needs
 * to ask.
 */
export class LaneTriage {
  private lastTurn: Promise<unknown> = Promise.resolve();
  private readonly rescueCap: number;
  private rescues = 0;
  /** Why the supervisor cannot be asked at present. */
  private outage: string | undefined;
  private readonly askedEarly = new Set<string>();
  private readonly guidance = new Map<string, string>();
  private readonly priorRescues = new Map<string, PriorRescue[]>();

  constructor(
    private readonly fanOut: FanOut,
    laneCount: number,
  ) {
    this.rescueCap = monitorRunRescueCap(laneCount);
  }

  /** What the lane's agents are told since it was last rescued. */
  guidanceFor(itemId: string): string | undefined {
    return this.guidance.get(itemId);
  }

  guide(itemId: string, guidance: string): void {
    this.guidance.set(itemId, guidance);
  }

  trustAgain(): void {
    this.outage = undefined;
  }

  /** For a lane that cannot go on by itself. Undefined when nobody was asked. */
  consult(report: LaneReport): Promise<LaneTriageOutcome | undefined> {
    return this.inTurn(report.itemId, async () => {
      if (!this.fanOut.walk.host.triageLaneFailure || this.rescues >= this.rescueCap) return undefined;
      this.rescues += 1;
      const outcome = await this.ask(report, 'exhausted');
      if (outcome?.kind !== 'rescue' || outcome.free) this.rescues -= 1;
      if (outcome?.kind === 'rescue') this.remember(report, outcome.guidance);
      return outcome;
    });
  }

  /** Once for each lane, before its last attempt. Undefined when the attempt should be made as usual. */
  consultEarly(report: LaneReport): Promise<LaneTriageOutcome | undefined> {
    return this.inTurn(report.itemId, async () => {
      if (!this.fanOut.walk.host.triageLaneFailure || this.askedEarly.has(report.itemId)) return undefined;
      this.askedEarly.add(report.itemId);
      return this.ask(report, 'early');
    });
  }

  private inTurn(
    itemId: string,
    consult: () => Promise<LaneTriageOutcome | undefined>,
  ): Promise<LaneTriageOutcome | undefined> {
    const turn = this.lastTurn.then(async () => {
      if (this.outage === undefined) return consult();
      const reason =
        "a sibling lane's triage already died on a systemic condition; parking without consulting";
      this.fanOut.walk.log('warn', `fan-out item '${itemId}': ${reason}`);
      return { kind: 'systemic', error: this.outage } as const;
    });
    this.lastTurn = turn.catch(() => undefined); // its lane hears of it, and the next one has its turn all the same
    return turn;
  }

  private async ask(report: LaneReport, stage: LaneFailure['stage']): Promise<LaneTriageOutcome | undefined> {
    const { walk, innerStepIds } = this.fanOut;
    const { itemId } = report;
    const priorRescues = this.priorRescues.get(itemId);
    const dependents = this.fanOut.dependentsOf(itemId);
    const failure: LaneFailure = {
      ...report,
      innerStepIds,
      stage,
      ...(walk.signal && { signal: walk.signal }),
      ...(stage === 'exhausted' && priorRescues && { priorRescues }),
      ...(stage === 'exhausted' && dependents.length > 0 && { dependents }),
    };
    try {
      const outcome = await walk.unlessCanceled(walk.host.triageLaneFailure?.(failure));
      if (outcome?.kind === 'systemic') this.outage ??= outcome.error;
      return outcome;
    } catch (error) {
      if (error instanceof WalkCanceled) throw error;
      const consequence = stage === 'early' ? 'looping back as usual' : 'the lane fails';
      const name = stage === 'early' ? 'early lane triage' : 'lane triage';
      walk.log('warn', `fan-out item '${itemId}': ${name} threw (${errorMessage(error)}); ${consequence}`);
      return undefined;
    }
  }

  private remember({ itemId, stepId, failureKind, errorExcerpt }: LaneReport, guidance: string): void {
    const earlier = this.priorRescues.get(itemId) ?? [];
    this.priorRescues.set(itemId, [...earlier, { stepId, failureKind, errorExcerpt, guidance }]);
    this.guide(itemId, guidance);
  }
}
