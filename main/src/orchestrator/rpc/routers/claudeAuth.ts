/*
 * Passes the steps of a sign-in on to the claudeAuthOps of the context, which does the work and
 * keeps what state there is.
 */
import { z } from 'zod';
import { shellPathKnown } from '../../../utils/shellPath';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

export const claudeAuthRouter = router({
  getState: protectedProcedure.query(({ ctx }) => requireField(ctx, 'claudeAuthOps').getState()),
  status: protectedProcedure.query(({ ctx }) => requireField(ctx, 'claudeAuthOps').status()),
  start: protectedProcedure.mutation(async ({ ctx }) => {
    // Start waits for this promise; if it rejects, no sign-in is begun.
    await shellPathKnown();
    return requireField(ctx, 'claudeAuthOps').start();
  }),
  submitCode: protectedProcedure
    .input(z.strictObject({ code: z.string() }))
    .mutation(({ ctx, input }) => requireField(ctx, 'claudeAuthOps').submitCode(input.code)),
  cancel: protectedProcedure.mutation(({ ctx }) => requireField(ctx, 'claudeAuthOps').cancel()),
});
