import { z } from 'zod';
import type { DynamicWorkflowChangedEvent } from '../../../../../shared/types/dynamicWorkflows';
import { DynamicWorkflowTracker, dynamicWorkflowEvents } from '../../dynamicWorkflows';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/** There is nothing to show while nobody watches. */
export const dynamicWorkflowsRouter = router({
  list: protectedProcedure
    .input(z.strictObject({ sessionId: z.string().optional() }))
    .query(({ input: { sessionId } }) => DynamicWorkflowTracker.tryGetInstance()?.list(sessionId) ?? []),
  dismiss: protectedProcedure
    .input(z.strictObject({ wfRunId: z.string().min(1) }))
    .mutation(({ input: { wfRunId } }) => ({
      dismissed: DynamicWorkflowTracker.tryGetInstance()?.dismiss(wfRunId) ?? false,
    })),
  onChanged: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<DynamicWorkflowChangedEvent>(dynamicWorkflowEvents, 'event', signal),
  ),
});
