import { z } from 'zod';
import { selectRunUsageRollups } from '../../insightsQueries';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

/** What runs have used. */
export const insightsRouter = router({
  runUsage: protectedProcedure
    .input(z.strictObject({ runIds: z.array(z.string().min(1)).max(500) }))
    .query(({ ctx, input }) => selectRunUsageRollups(requireField(ctx, 'db'), input.runIds)),
});
