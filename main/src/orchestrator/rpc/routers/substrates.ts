import { z } from 'zod';
import { CLI_SUBSTRATES, type CliSubstrate } from '../../../../../shared/types/executionModel';
import { resolveSubstrate } from '../../launchResolution';
import { protectedProcedure, router } from '../procedures';

export const substratesRouter = router({
  /** What a launch would run on, so that the page shows the right limits before it asks for one. */
  resolveEffective: protectedProcedure
    .input(z.object({ requestedSubstrate: z.enum(CLI_SUBSTRATES).optional() }))
    .query(({ ctx, input }): { substrate: CliSubstrate } => ({
      substrate: resolveSubstrate({
        forcedSubstrate: ctx.getForcedSubstrate?.(),
        requestedSubstrate: input.requestedSubstrate,
        env: process.env,
      }),
    })),
});
