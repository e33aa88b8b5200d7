import { isHumanGate, type WorkflowStep } from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { type AdversarialReviewDoc, parseAdversarialReviewDoc } from '../adversarialReviewDoc';
import type {
  GateContext,
  GateEscalation,
  GateRevision,
  ReviewRoundSummary,
  StepContext,
} from './controllerTypes';
import { extractBlockingSection, readReviewVerdict } from './stepVerdicts';
import type { Walk } from './walk';

const ADVERSARIAL_REVIEW = 'adversarial-review';

export function isAdversarialReview(step: WorkflowStep): boolean {
  return step.id === ADVERSARIAL_REVIEW || step.agent === ADVERSARIAL_REVIEW;
}

/** What a blocking review leads back to, and how often it has done so. */
export interface ReviewLaps {
  loopbackStepId: string;
  used: number;
  max: number;
}

interface ReviewDocument {
  markdown: string;
  parsed: AdversarialReviewDoc;
  /** The run's stored review; otherwise the reviewer's last words, which nobody else can read again. */
  isStored: boolean;
}

/**
 * The rounds of review and revision that a design goes through before people see it, and after.
 *
 * Reviews of all rounds lie in one place, so a review counts only from the moment at which the latest one began.
 * Without that bound an answer that came to nothing would leave the one before it standing as the present one.
 */
export class ReviewRounds {
  private reportedSinceMs: number | undefined;
  private readonly rounds = new Map<string, ReviewRoundSummary[]>();
  private revision: GateRevision | undefined;
  private escalation: GateEscalation | undefined;

  constructor(private readonly walk: Walk) {
    this.reportedSinceMs = walk.now();
  }

  /** The review was made before this walk began, and still counts. */
  keepEarlierReview(): void {
    this.reportedSinceMs = undefined;
  }

  /** For each agent that does its work again. */
  revisionContext(): Pick<StepContext, 'gateRevision'> {
    return this.revision ? { gateRevision: this.revision } : {};
  }

  bound(): Pick<GateContext, 'reviewReportedSinceMs'> {
    return withoutAbsent({ reviewReportedSinceMs: this.reportedSinceMs });
  }

  /** For the next gate alone. */
  takeEscalation(): Pick<GateContext, 'escalation'> {
    const { escalation } = this;
    this.escalation = undefined;
    return escalation ? { escalation } : {};
  }

  /** The gate agreed, or never opened: what comes next is no revision any more. */
  passGate(): void {
    this.revision = undefined;
    this.escalation = undefined;
  }

  endPhase(): void {
    this.revision = undefined;
  }

  arm(revision: GateRevision): void {
    this.revision = revision;
  }

  /** What a person asked for at the gate, with the review as they saw it there. */
  revisionOf(gate: WorkflowStep, phaseSteps: readonly WorkflowStep[]): GateRevision {
    const review = phaseSteps.find(isAdversarialReview);
    const { host } = this.walk;
    return withoutAbsent({
      gateStepId: gate.id,
      note: this.walk.tell('reading the note', () => host.readGateResolutionNote?.(gate.id)) || undefined,
      round: (review && this.rounds.get(review.id)?.length) || undefined,
      ...this.bound(),
    });
  }

  /** An earlier walk of the run ended before what a person asked for in this phase was done. */
  resumeRevision(step: WorkflowStep, phaseSteps: readonly WorkflowStep[]): void {
    const gates = phaseSteps.filter((other) => other === step || isHumanGate(other));
    const { host } = this.walk;
    const asked = this.walk.tell('looking for a revision', () =>
      host.findRevisionRequest?.(gates.map(({ id }) => id)),
    );
    const gate = gates.find(({ id }) => id === asked);
    if (!gate) return;
    const { gateStepId, note } = this.revisionOf(gate, phaseSteps);
    this.revision = withoutAbsent({ gateStepId, note }); // with the latest review, which that person saw
  }

  /** Before the reviewer starts: it reports its review while it works. */
  beginReview(): void {
    this.reportedSinceMs = this.walk.now();
  }

  /** The revision that a review asks for, or null when the walk should go on. */
  async judge(
    step: WorkflowStep,
    ctx: StepContext,
    text: string | null,
    laps: ReviewLaps | null,
  ): Promise<GateRevision | null> {
    const priorRounds = this.rounds.get(step.id) ?? [];
    const round = priorRounds.length + 1;
    const verdict = this.readVerdict(text);
    if (!verdict) this.walk.log('info', `review step '${step.id}' gave no verdict; the gate decides`);
    const review = verdict === 'blocking' ? this.selectDocument(text) : null;
    const blocking = review?.parsed.blocking ?? [];
    this.rounds.set(step.id, [
      ...priorRounds,
      {
        round,
        blockingIds: blocking.map(({ id }) => id),
        blockingTitles: blocking.map(({ title }) => title),
      },
    ]);
    if (!review || !laps) return null;

    const { host } = this.walk;
    const { markdown, parsed, isStored } = review;
    const request = {
      stepId: step.id,
      loopbackStepId: laps.loopbackStepId,
      round,
      lapsUsed: laps.used,
      maxLaps: laps.max,
      reviewMarkdown: markdown,
      parsed,
      priorRounds,
    };
    const advice = await this.walk.ask('advice on the review', () => host.adviseReviewLoop?.(request, ctx));
    if (advice?.verdict === 'stop') {
      this.escalation = {
        loopStopRationale: advice.rationale,
        setAsideIds: advice.setAside.map(({ id }) => id),
      };
      return null;
    }
    return withoutAbsent({
      gateStepId: step.id,
      source: ADVERSARIAL_REVIEW,
      round,
      note: extractBlockingSection(markdown) ?? undefined,
      reviewMarkdown: isStored ? undefined : markdown,
      steering: advice?.steering,
    });
  }

  /** The last line says it; an answer that lost it is judged by its entries, and an empty one by the stored review. */
  private readVerdict(text: string | null): 'blocking' | 'clean' | null {
    const told = readReviewVerdict(text);
    if (told) return told;
    const judged = extractBlockingSection(text) === null ? this.readStored() : text;
    if (!judged) return null;
    return parseAdversarialReviewDoc(judged).blocking.length > 0 ? 'blocking' : 'clean';
  }

  private selectDocument(text: string | null): ReviewDocument {
    const told = { markdown: text ?? '', parsed: parseAdversarialReviewDoc(text), isStored: false };
    const markdown = this.readStored();
    if (!markdown) return told;
    const stored = { markdown, parsed: parseAdversarialReviewDoc(markdown), isStored: true };
    // Entries keep their numbers through all rounds, so a review that lacks one is older.
    const known = new Set(stored.parsed.blocking.map(({ id }) => id));
    return told.parsed.blocking.every(({ id }) => known.has(id)) ? stored : told;
  }

  private readStored(): string | undefined {
    const bound = withoutAbsent({ reportedSinceMs: this.reportedSinceMs });
    return this.walk.tell('reading the review', () => this.walk.host.readAdversarialReview?.(bound));
  }
}
