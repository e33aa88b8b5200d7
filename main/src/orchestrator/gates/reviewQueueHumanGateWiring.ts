/*
 * Connects the gates of the review queue to the manager of human steps, the change events of inbox
 * items and the side effects of an answer. Both builders pass on the same event source and channel
 * function, and differ in how they reach the manager.
 */
import type { LoggerLike } from '../../../../shared/types/seams';
import { gateDecisionFromResolution } from '../gateDecision';
import { GateSideEffects } from '../gateSideEffects';
import { HumanStepManager } from '../humanStepManager';
import { ReviewQueueBlockingItemsGate, ReviewQueueHumanGate } from '../programmatic/reviewQueueGates';
import { reviewItemChangeEvents, reviewItemProjectChannel } from '../reviewItemRouter';

/** The gate at which a run that we lead step by step waits for a person. */
export function buildReviewQueueHumanGate(logger?: LoggerLike): ReviewQueueHumanGate {
  // Looked up anew at each call, so building the gate does not yet need the manager.
  const manager = () => HumanStepManager.getInstance();
  return new ReviewQueueHumanGate(
    {
      openHumanGate: (...gate) => manager().openHumanGate(...gate),
      findPendingGate: (runId, stepId) => manager().findPendingGate(runId, stepId),
      findUnheardAnswer: (runId, stepId) => manager().findUnheardAnswer(runId, stepId),
      closeGateAnswers: (runId, stepId) => manager().closeGateAnswers(runId, stepId),
      readGateItem: (reviewItemId) => manager().readGateItem(reviewItemId),
      maybeResumeRun: (runId) => manager().maybeResumeRun(runId),
      async onGateResolved({ dismissed, ...gate }) {
        // A dismissed item counts as a rejection, and its resolution text is not read at all.
        const decision = dismissed ? 'reject' : gateDecisionFromResolution(gate.resolution);
        // Does nothing when there is no instance. Awaited, so an error in applying the decision
        // reaches the caller.
        await GateSideEffects.tryGetInstance()?.apply({ ...gate, decision });
      },
    },
    reviewItemChangeEvents,
    reviewItemProjectChannel,
    logger,
  );
}

export function buildBlockingItemsGate(logger?: LoggerLike): ReviewQueueBlockingItemsGate {
  // Here the manager is fetched once, at build time, so it has to exist by then.
  return new ReviewQueueBlockingItemsGate(
    HumanStepManager.getInstance(),
    reviewItemChangeEvents,
    reviewItemProjectChannel,
    logger,
  );
}
