/*
 * Serves the messages of one agent thread in pages, read from the database that `requireField`
 * demands of the context.
 */
import { z } from 'zod';
import { selectAgentThreadMessagesPage } from '../../agentThreadMessages';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

/**
 * Used for both window bounds: 0 is allowed, negatives and fractions are refused.
 */
const index = z.int().min(0).optional();

export const agentThreadRouter = router({
  listMessages: protectedProcedure
    .input(z.strictObject({ threadId: z.string().min(1), limit: index, fromIndex: index }))
    .query(({ ctx, input: { threadId, ...window } }) =>
      selectAgentThreadMessagesPage(requireField(ctx, 'db'), threadId, window),
    ),
});
