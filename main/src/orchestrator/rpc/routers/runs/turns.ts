/*
 * Serves the turns of a run as a query: the run is checked first, then the turns are selected from
 * the context's database, with the optional task id handed on.
 */
import { z } from 'zod';
import { selectRunTurns } from '../../../runs/runTurns';
import { requireField } from '../../context';
import { protectedProcedure } from '../../procedures';
import { requireRun } from './queries';

export const turnProcedures = {
  /** What the agents of a run's steps said last. */
  listTurns: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), taskId: z.string().optional() }))
    .query(({ ctx, input: { runId, taskId } }) => {
      requireRun(ctx, runId);
      return selectRunTurns(requireField(ctx, 'db'), runId, taskId);
    }),
};
