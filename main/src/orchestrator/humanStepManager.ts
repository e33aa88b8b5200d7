import {
  type DecisionPayload,
  HUMAN_GATE_SOURCE_PREFIX,
  SYSTEMIC_PAUSE_SOURCE_PREFIX,
} from '../../../shared/types/reviews';
import type { DatabaseLike } from '../../../shared/types/seams';
import { SerialQueues } from '../utils/serialQueues';
import { APPROVE_DESIGN_STEP_ID } from './gates/adversarialReviewGateBody';
import { composeGateBody, type GateOptions } from './gates/gateBody';
import {
  awaitGateAnswer,
  closeGateAnswers,
  findPendingDecision,
  findPendingPause,
  findUnheardAnswer,
  type GateItem,
  type PendingSystemicPause,
  readGateItem,
  selectPendingWithSource,
} from './gates/gateItems';
import { stepWithFailedTasks } from './gates/partialSprintGateSummary';
import { maybeResumeRun, resumeUnlessBlocked } from './inbox/gateRunStatus';
import {
  countPendingBlockingReviewItems,
  coWriteDecisionReviewItem,
  dismissReviewItemById,
  type PendingBlockingRow,
  resolveReviewItemById,
  selectPendingBlockingItemRows,
} from './reviewItemListing';
import { emitReviewItemChangedById } from './reviewItemRouter';
import { listApproveIdeasBatchRows } from './runEntityOwnership';
import { announceRun, moveRun, type RunMove, readRunStatus } from './runs/transitions';

export interface HumanStepHooks {
  /** Writes the documents anew in which people read a run's ideas. They are read at its gates. */
  refreshIdeaDocuments?: (runId: string) => unknown;
}

/**
 * Lets runs stand still for a person, and go on again. What counts is always how much is still open, never which
 * item was just answered.
 */
export class HumanStepManager {
  private static instance: HumanStepManager | undefined;
  /** Not the queues on which runs execute: a run that waits at a gate holds its own all the while. */
  private readonly queues = new SerialQueues<string>();

  private constructor(
    private readonly db: DatabaseLike,
    private readonly hooks: HumanStepHooks,
  ) {}

  static initialize(db: DatabaseLike, hooks: HumanStepHooks = {}): HumanStepManager {
    HumanStepManager.instance = new HumanStepManager(db, hooks);
    return HumanStepManager.instance;
  }

  static getInstance(): HumanStepManager {
    if (HumanStepManager.instance) return HumanStepManager.instance;
    throw new Error('HumanStepManager has not been initialized.');
  }

  /** Null when the gate is open already, and when the run is in no state to wait. */
  async openHumanGate(
    runId: string,
    stepId: string,
    stepName: string,
    options: GateOptions = {},
  ): Promise<string | null> {
    try {
      await this.hooks.refreshIdeaDocuments?.(runId);
    } catch {
      // The gate matters more than the documents beside it.
    }
    return this.inOrder(runId, () => {
      const source = HUMAN_GATE_SOURCE_PREFIX + stepId;
      if (findPendingDecision(this.db, runId, source)) return null;
      const { id, moves } = this.db.transaction(() => {
        const moves = this.park(runId);
        if (readRunStatus(this.db, runId) !== 'awaiting_review') return { id: null, moves };
        const id = coWriteDecisionReviewItem(this.db, {
          runId,
          title: `Human gate: ${stepName}`,
          body: composeGateBody(this.db, { runId, stepId, stepName }, options),
          source,
          payload: this.composeGatePayload(runId, stepId, options),
          now: new Date().toISOString(),
        });
        // The next try of a step that has failed asks about what is wrong then.
        if (id && !options.failure) awaitGateAnswer(this.db, id);
        return { id, moves };
      })();
      if (id) emitReviewItemChangedById(this.db, id, 'created');
      for (const move of moves) announceRun(this.db, move);
      return id;
    });
  }

  async findPendingGate(runId: string, stepId: string): Promise<string | null> {
    return this.findPendingNow(runId, stepId);
  }

  findUnheardAnswer(runId: string, stepId: string): string | null {
    return this.findPendingNow(runId, stepId) ? null : findUnheardAnswer(this.db, runId, stepId);
  }

  closeGateAnswers(runId: string, stepId: string): void {
    closeGateAnswers(this.db, runId, stepId);
  }

  async findPendingItemBySource(runId: string, source: string): Promise<string | null> {
    return findPendingDecision(this.db, runId, source);
  }

  async findPendingSystemicPauseItem(runId: string): Promise<PendingSystemicPause | null> {
    return findPendingPause(this.db, runId);
  }

  /** Never waits, so that it also answers while a gate of the run is being opened. */
  readGateItem(reviewItemId: string): GateItem | null {
    return readGateItem(this.db, reviewItemId);
  }

  resolveHumanGate(
    runId: string,
    reviewItemId: string,
    resolvedBy: string,
    resolution: string | null,
  ): Promise<{ resolved: boolean; resumed: boolean }> {
    return this.inOrder(runId, () => {
      const now = new Date().toISOString();
      const { item, move } = this.db.transaction(() => ({
        item: resolveReviewItemById(this.db, reviewItemId, resolvedBy, resolution, now, runId),
        move: resumeUnlessBlocked(this.db, runId),
      }))();
      if (item) emitReviewItemChangedById(this.db, item, 'resolved');
      announceRun(this.db, move);
      return { resolved: item !== null, resumed: move !== null };
    });
  }

  /** For callers that have settled an item elsewhere. True when the run goes on because of this call. */
  async maybeResumeRun(runId: string): Promise<boolean> {
    return this.inOrder(runId, () => maybeResumeRun(this.db, runId));
  }

  /** True when the run stands still for what is open. */
  parkForBlockingReview(runId: string): Promise<boolean> {
    return this.inOrder(runId, () => {
      if (!this.hasPendingBlockingItems(runId)) return false;
      for (const move of this.park(runId)) announceRun(this.db, move);
      return readRunStatus(this.db, runId) === 'awaiting_review';
    });
  }

  hasPendingBlockingItems(runId: string): boolean {
    return countPendingBlockingReviewItems(this.db, runId) > 0;
  }

  listPendingBlockingItems(runId: string): PendingBlockingRow[] {
    return selectPendingBlockingItemRows(this.db, runId);
  }

  /** For a run that has been canceled, which no failure here may prevent. */
  async clearPendingHumanGatesForRun(runId: string): Promise<void> {
    try {
      await this.dismissGates(runId, [HUMAN_GATE_SOURCE_PREFIX]);
    } catch {
      // The gates stay in the inbox, where a person can dismiss them.
    }
  }

  /** For a run whose steps begin anew: whatever it stood still for is asked again. Answers how many there were. */
  clearPendingGateItems(runId: string): Promise<number> {
    closeGateAnswers(this.db, runId);
    return this.dismissGates(runId, [HUMAN_GATE_SOURCE_PREFIX, SYSTEMIC_PAUSE_SOURCE_PREFIX]);
  }

  composeGatePayload(
    runId: string,
    stepId: string,
    { reviewReportedSinceMs, failure }: GateOptions = {},
  ): DecisionPayload | null {
    if (failure) return { kind: 'decision', isAboutFailure: true };
    if (stepId === APPROVE_DESIGN_STEP_ID) {
      if (reviewReportedSinceMs === undefined) return null;
      const reviewReportedSince = new Date(reviewReportedSinceMs).toISOString();
      return { kind: 'decision', gate: stepId, reviewReportedSince };
    }
    const failedTasksAt = stepWithFailedTasks(this.db, runId);
    if (failedTasksAt) return { kind: 'decision', failedTasksAt };
    if (stepId !== APPROVE_IDEAS_STEP_ID) return null;
    const ideaRefs = listApproveIdeasBatchRows(this.db, runId).map(({ ref }) => ref);
    return ideaRefs.length > 0 ? { kind: 'decision', gate: stepId, ideaRefs } : null;
  }

  private findPendingNow(runId: string, stepId: string): string | null {
    return findPendingDecision(this.db, runId, HUMAN_GATE_SOURCE_PREFIX + stepId);
  }

  private dismissGates(runId: string, prefixes: readonly string[]): Promise<number> {
    return this.inOrder(runId, () => {
      const now = new Date().toISOString();
      const dismissed = this.db.transaction(() =>
        prefixes
          .flatMap((prefix) => selectPendingWithSource(this.db, runId, prefix))
          .filter(({ source }) => source !== IDEA_SIZE_GUARD_SOURCE)
          .filter(({ id }) => dismissReviewItemById(this.db, id, 'system', 'canceled', now, runId)),
      )();
      for (const { id } of dismissed) emitReviewItemChangedById(this.db, id, 'dismissed');
      return dismissed.length;
    });
  }

  /** A run may come to its first gate before any agent has said a word. */
  private park(runId: string): RunMove[] {
    const started = moveRun(this.db, runId, { from: 'starting', to: 'running' });
    const parked = moveRun(this.db, runId, { from: 'running', to: 'awaiting_review' });
    return [started, parked].filter((move) => move !== null);
  }

  private inOrder<Result>(runId: string, task: () => Result): Promise<Result> {
    return this.queues.of(runId).add(task);
  }
}

const APPROVE_IDEAS_STEP_ID = 'approve-ideas';

/** It belongs to no step, and its idea waits for an answer whatever becomes of the run. */
const IDEA_SIZE_GUARD_SOURCE = `${HUMAN_GATE_SOURCE_PREFIX}idea-size-guard`;
