/*
 * Checks each input and hands it to the context's `gitPrerequisiteOps`, which `requireField`
 * fetches per call, so both procedures do nothing more than that themselves.
 */
import { z } from 'zod';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

export const gitPrerequisiteRouter = router({
  detect: protectedProcedure
    .input(z.object({ refresh: z.boolean() }))
    .query(({ ctx, input }) => requireField(ctx, 'gitPrerequisiteOps').detect(input)),
  setIdentity: protectedProcedure
    .input(z.object({ name: z.string(), email: z.string() }))
    .mutation(({ ctx, input }) => requireField(ctx, 'gitPrerequisiteOps').setIdentity(input)),
});
