/*
 * Offers events from inside the program as subscriptions: approvals created and decided, which
 * share one emitter under two event names, and runs found to be stuck. A subscription without a
 * signal of its own falls back to one that never aborts.
 */
import type { PendingApproval } from '../../../../../shared/types/approvals';
import type { ApprovalDecidedEvent } from '../../approvalRouter';
import { approvalEvents, stuckRunEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

interface RunStuck {
  runId: string;
  /**
   * Optional, so subscribers must cope with a stuck run that names no approval.
   */
  approvalId?: string;
  reason: { kind: string };
  detectedAt: number;
}

/** Signals that belong to no single list. */
export const eventsRouter = router({
  onApprovalCreated: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<PendingApproval>(approvalEvents, 'created', signal),
  ),
  onApprovalDecided: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<ApprovalDecidedEvent>(approvalEvents, 'decided', signal),
  ),
  onRunStuck: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<RunStuck>(stuckRunEvents, 'detected', signal),
  ),
});
