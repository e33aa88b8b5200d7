/*
 * Asks a run's supervisor for advice at three places: an open gate, items that block the run, and
 * rounds of design review. At a gate the advice is only written onto the review item; a blocking
 * finding may also be resolved outright, within two budgets and after an audit record is filed.
 * For a review round the answer becomes a decision for the caller, corrected for findings that
 * could not be filed. Calls to the supervisor and the writes go through wrappers that log a
 * failure and carry on. One instance holds the walk's count of resolves and the items already
 * advised on, so it must live as long as the walk.
 */
import { SUPERVISOR_RECOMMENDATION_HEADING } from '../../../../shared/types/reviews';
import type { WorkflowStep } from '../../../../shared/types/workflows';
import { readMarkdownSection } from '../../../../shared/utils/annotatedSections';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { errorMessage } from '../../utils/errorMessage';
import { ReviewItemError } from '../reviewItemRouter';
import type {
  GateContext,
  ReviewLoopDecision,
  ReviewLoopRequest,
  SetAsideEntry,
  StepContext,
} from './controllerTypes';
import type { GateOpenedSnapshot, PendingBlockingItem } from './gateTypes';
import type { HostSeams } from './hostSeams';
import { choicesOfItem, DESIGN_GATE } from './monitor/gateConsults';
import type { BlockingItemDecision } from './monitorTypes';

/** How many blocking findings the supervisor may settle by itself, in one walk and in all walks of a run. */
export const MONITOR_WALK_RESOLVE_CAP = 3;
/**
 * Three walks that each use up their 3 spend 9 of these 10, which leaves one for a fourth.
 */
export const MONITOR_RUN_RESOLVE_CAP = 10;

/** Counted to tell how much of the run's budget is spent, so the two must never part. */
export const ESCALATION_RESOLVE_CATEGORY = 'escalation-resolve';

/** What the buttons of the design gate are called for the answers that the supervisor knows. */
const DESIGN_GATE_BUTTONS: Record<string, string> = {
  continue: 'Approve',
  rerun: 'Ask for changes',
  dismiss: 'Approve, leave the findings out',
};

/** The supervisor's advice where a run waits for a person. The person decides, and is never kept waiting for it. */
export class HostAdvice {
  /**
   * Goes up once the audit record is filed and never comes down, even if the resolve itself then
   * fails.
   */
  private resolves = 0;
  /**
   * Ids of blocking items that the supervisor has answered for, so that repeated calls do not ask
   * about them again.
   */
  private readonly seenItems = new Set<string>();

  constructor(private readonly seams: HostSeams) {}

  // A gate

  async reviewGateEscalation(step: WorkflowStep, ctx: GateContext, gate: GateOpenedSnapshot): Promise<void> {
    const { monitor, listRunReviewItems } = this.seams.args;
    if (!monitor?.reviewGateEscalation) return;
    // A gate that outlived a restart may already carry a recommendation; asking again would add a
    // second one.
    if (gate.resumed && readMarkdownSection(gate.body, SUPERVISOR_RECOMMENDATION_HEADING) !== null) return;
    const { reviewItemId, title, body } = gate;
    // If this list cannot be read, the supervisor is still asked, with an empty one.
    const reviewItems = await this.seams.attemptLater('run review-item read failed', () =>
      listRunReviewItems?.(this.seams.runId),
    );
    const request = withoutAbsent({
      kind: 'gate' as const,
      stepId: step.id,
      stepName: step.name,
      ...{ reviewItemId, title, body },
      reviewItems: reviewItems ?? [],
      escalation: ctx.escalation,
    });
    const advice = await this.seams.attemptLater(
      'gate advice failed',
      () => monitor.reviewGateEscalation?.(request, ctx.signal),
      { stepId: step.id },
    );
    if (advice?.action !== 'recommend') return;
    // Only the design gate names a button: "rerun" there becomes "Ask for changes". For other
    // steps or an unknown choice the line about the button is left out.
    const button = step.id === DESIGN_GATE ? DESIGN_GATE_BUTTONS[advice.choice] : undefined;
    await this.recommend(reviewItemId, advice.choice, advice.rationale, button);
  }

  private async recommend(
    reviewItemId: string,
    choice: string,
    rationale: string,
    button?: string,
  ): Promise<void> {
    // Takes the shortest start that ends in a dot before white space or the end, so "Use v1.2
    // first. Then test." gives "Use v1.2 first." The s flag lets a sentence run over line breaks.
    // Without such a dot the whole rationale is used.
    const [firstSentence] = /^.*?\.(?=\s|$)/s.exec(rationale) ?? [rationale];
    const lines = [
      `Recommended: ${choice} — ${firstSentence}`,
      ...(button ? [`The button "${button}" does that.`] : []),
    ];
    const markdown = [...lines, '', rationale].join('\n');
    await this.write('review-item annotate failed', reviewItemId, () =>
      this.seams.args.annotateReviewItem?.({ reviewItemId, markdown }),
    );
  }

  /** A person who answers first is right, and nothing has failed. */
  private async write(what: string, reviewItemId: string, change: () => unknown): Promise<void> {
    try {
      // Awaited inside the try, so that a rejected promise is caught as well as a direct throw.
      await change();
    } catch (error) {
      const isAnswered = error instanceof ReviewItemError && error.code === 'invalid_status';
      const level = isAnswered ? 'debug' : 'warn';
      this.seams.log(level, `${what} (fail-soft)`, { reviewItemId, error: errorMessage(error) });
    }
  }

  // Items that hold up the run

  async reviewBlockingItems(signal: AbortSignal | undefined): Promise<void> {
    const { monitor, blockingGate } = this.seams.args;
    if (!monitor?.reviewBlockingItems || !blockingGate) return;
    const pending = this.seams.attempt('blocking-item read failed', () =>
      blockingGate.listPendingBlockingItems(this.seams.runId),
    );
    // Only new items go to the supervisor; when there are none, no call is made.
    const items = (pending ?? []).filter(({ id }) => !this.seenItems.has(id));
    if (items.length === 0) return;
    const decisions = await this.seams.attemptLater('blocking-item advice failed', () =>
      monitor.reviewBlockingItems?.({ kind: 'blocking-items', items }, signal),
    );
    // Items are marked as seen only after a usable answer. A failed or aborted call leaves them
    // unmarked, so the next call asks again; an empty list of decisions does mark them.
    if (!decisions || signal?.aborted) return;
    for (const { id } of items) this.seenItems.add(id);
    // One after the other on purpose: each resolve checks the budget and raises the count later,
    // so parallel ones could all pass on the same count.
    for (const decision of decisions) {
      const item = items.find(({ id }) => id === decision.reviewItemId);
      // A decision about an item that was not in this batch is ignored.
      if (item) await this.apply(decision, item);
    }
  }

  private async apply(
    { action, choice, rationale }: BlockingItemDecision,
    item: PendingBlockingItem,
  ): Promise<void> {
    if (action === 'pass') return;
    // Only findings can be resolved here. For another kind, "resolve" falls through to the menu
    // check below and can at most become a recommendation.
    if (action === 'resolve' && item.kind === 'finding') {
      // When the budget is spent or the audit record cannot be filed, the same rationale is
      // written as advice to a person.
      if (!(await this.resolve(item, rationale))) await this.recommend(item.id, 'resolve', rationale);
      return;
    }
    if (choice !== undefined && choicesOfItem(item).includes(choice))
      return this.recommend(item.id, choice, rationale);
    this.seams.log('info', 'off-menu recommendation choice; nothing written', {
      reviewItemId: item.id,
      choice,
    });
  }

  /** False when it is for a person to do. What was not written down beforehand does not happen. */
  private async resolve({ id, title }: PendingBlockingItem, rationale: string): Promise<boolean> {
    const { resolveReviewItemAsMonitor } = this.seams.args;
    // The budget is checked before the audit record is filed, so a refused resolve leaves no
    // record behind.
    if (!resolveReviewItemAsMonitor || !(await this.canSpendResolve())) return false;
    const body = [
      'The run supervisor is resolving this blocking finding on its own authority.',
      '',
      `- Item: \`${id}\``,
      `- Reason: ${rationale}`,
      '',
      'This record stands whether or not the resolve lands: a person may have answered first.',
    ].join('\n');
    const isFiled = await this.seams.fileMonitorAuditFinding(
      `Supervisor resolve — ${title}`,
      body,
      ESCALATION_RESOLVE_CATEGORY,
    );
    if (!isFiled) return false;
    // Counted before the write, because the record just filed stands whether or not the write
    // succeeds.
    this.resolves += 1;
    const resolution = `resolved by supervisor: ${rationale}`;
    await this.write('supervisor resolve failed', id, () =>
      resolveReviewItemAsMonitor({ reviewItemId: id, resolution }),
    );
    // Also true when the write failed, since write swallows the error; the caller then adds no
    // recommendation.
    return true;
  }

  /** A budget that nobody can read counts as spent. */
  async canSpendResolve(): Promise<boolean> {
    const { countMonitorResolves, runId } = this.seams.args;
    const instead = 'downgrading to a recommendation';
    // The walk's own count comes first because it needs no read. Counts of 0, 1 and 2 pass, and 3
    // is refused.
    if (this.resolves >= MONITOR_WALK_RESOLVE_CAP) {
      this.seams.log('info', `walk resolve cap reached; ${instead}`, { cap: MONITOR_WALK_RESOLVE_CAP });
      return false;
    }
    // Without a counter for the run, only the cap of the walk applies.
    if (!countMonitorResolves) return true;
    try {
      const spent = await countMonitorResolves(runId);
      // With 9 spent, one more is allowed; with 10, none.
      if (spent < MONITOR_RUN_RESOLVE_CAP) return true;
      this.seams.log('info', `run resolve cap reached; ${instead}`, { spent, cap: MONITOR_RUN_RESOLVE_CAP });
    } catch (error) {
      this.seams.warn(`resolve budget unreadable; ${instead}`, { error: errorMessage(error) });
    }
    return false;
  }

  // Rounds of review

  async adviseReviewLoop(
    request: ReviewLoopRequest,
    ctx: StepContext,
  ): Promise<ReviewLoopDecision | undefined> {
    const { monitor } = this.seams.args;
    const advice = await this.seams.attemptLater('review-loop advice failed', () =>
      monitor?.adviseReviewLoop?.(request, ctx.signal),
    );
    // An abort drops the advice before anything is filed.
    if (!advice || ctx.signal?.aborted) return undefined;
    const setAside = advice.verdict === 'loop' ? advice.steering.setAside : advice.setAside;
    // Filing comes before the decision is built, because its outcome settles which entries may
    // stay set aside. If blocking b1 and non-blocking f1 are set aside and neither can be filed,
    // both leave the list, and in a loop b1 joins the addressed ids while f1 is dropped.
    const lost = await this.fileSetAsides(request, setAside);
    // Compares by identity: lost holds the very objects of setAside, so copying them in
    // fileSetAsides would keep every lost entry.
    const kept = setAside.filter((entry) => !lost.includes(entry));
    const blocking = new Set(request.parsed.blocking.map(({ id }) => id));
    const backInLap = lost.filter(({ id }) => blocking.has(id)).map(({ id }) => id);
    const decision: ReviewLoopDecision =
      advice.verdict === 'stop'
        ? { ...advice, setAside: kept }
        : {
            ...advice,
            steering: {
              ...advice.steering,
              address: [...advice.steering.address, ...backInLap],
              setAside: kept,
            },
          };
    await this.auditReviewLoop(request, decision, lost, backInLap);
    return decision;
  }

  /** Those that could not be filed: nothing else would remember them. */
  private async fileSetAsides(
    { parsed, round }: ReviewLoopRequest,
    setAside: readonly SetAsideEntry[],
  ): Promise<SetAsideEntry[]> {
    const { fileSetAsideFinding } = this.seams.args;
    const lost: SetAsideEntry[] = [];
    for (const aside of setAside) {
      const entry = [...parsed.blocking, ...parsed.findings].find(({ id }) => id === aside.id);
      const file = async () => {
        // An id that the review does not contain, or a host that cannot file, counts as lost
        // without a warning; an error thrown while filing is logged and counts as lost too.
        if (!entry || !fileSetAsideFinding) return false;
        await fileSetAsideFinding({ entry, reason: aside.reason, round });
        return true;
      };
      if (!(await this.seams.attemptLater('set-aside finding failed', file, { id: aside.id })))
        lost.push(aside);
    }
    return lost;
  }

  private async auditReviewLoop(
    { stepId, loopbackStepId, round }: ReviewLoopRequest,
    decision: ReviewLoopDecision,
    lost: readonly SetAsideEntry[],
    backInLap: readonly string[],
  ): Promise<void> {
    const { verdict, rationale } = decision;
    const steering = decision.verdict === 'loop' ? decision.steering : undefined;
    const setAside = decision.verdict === 'loop' ? decision.steering.setAside : decision.setAside;
    const lines = [
      verdict === 'loop'
        ? `The run supervisor sent the design back to \`${loopbackStepId}\`.`
        : `The run supervisor ended the rounds of review; nothing goes back to \`${loopbackStepId}\`.`,
      '',
      rationale,
    ];
    if (steering?.address.length) lines.push('', `addressing: ${steering.address.join(', ')}`);
    if (steering?.guidance) lines.push('', steering.guidance);
    if (setAside.length > 0) {
      lines.push('', 'Set aside for this round:', ...setAside.map(({ id, reason }) => `- ${id}: ${reason}`));
    }
    if (lost.length > 0) {
      const fates = lost.map(({ id }) => {
        // The verdict matters here: after a stop there is no further lap, so even a blocking entry
        // is reported as dropped.
        const isKept = verdict === 'loop' && backInLap.includes(id);
        return `${id} (${isKept ? 'kept in the lap' : 'dropped from the set-aside list'})`;
      });
      lines.push('', `Set-aside findings that could not be filed: ${fates.join(', ')}`);
    }
    const title = `Review loop — ${stepId} round ${round}: ${verdict}`;
    // The result is not looked at: a record that cannot be filed does not change the decision.
    await this.seams.fileMonitorAuditFinding(title, lines.join('\n'), 'review-loop');
  }
}
