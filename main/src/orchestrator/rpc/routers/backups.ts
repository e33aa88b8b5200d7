/*
 * Lists backups and restores the one of a given day, after looking that day up in a newly read
 * list.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { requireField } from '../context';
import type {} from '../contracts/backupOps';
import { protectedProcedure, router } from '../procedures';

export const backupsRouter = router({
  list: protectedProcedure.query(({ ctx }) => requireField(ctx, 'backupOps').list()),
  restore: protectedProcedure.input(z.strictObject({ day: z.string() })).mutation(({ ctx, input }) => {
    const backups = requireField(ctx, 'backupOps');
    // The day must match exactly and its entry must have holds set; otherwise restore is not
    // reached.
    if (!backups.list().some(({ day, holds }) => day === input.day && holds)) {
      throw new TRPCError({ code: 'NOT_FOUND', message: `There is no readable backup of ${input.day}.` });
    }
    backups.restore(input.day);
  }),
});
