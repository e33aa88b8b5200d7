import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

const ofProject = z.object({ projectId: z.number() });

/** Every worktree of a project, whose it is, and how much room it takes. */
export const worktreeMonitorRouter = router({
  list: protectedProcedure.input(ofProject).query(async ({ ctx, input }) => {
    const monitor = requireField(ctx, 'worktreeMonitor');
    const entries = await monitor.loadRegistry(input.projectId);
    return entries.map((entry) => ({ ...entry, diskUsage: monitor.getDiskUsage(entry.path) }));
  }),
  /** Measures anew. The size comes with one of the next lists. */
  requestFresh: protectedProcedure
    .input(ofProject.extend({ path: z.string() }))
    .mutation(async ({ ctx, input: { projectId, path } }) => {
      const monitor = requireField(ctx, 'worktreeMonitor');
      const entries = await monitor.loadRegistry(projectId);
      if (!entries.some((entry) => entry.path === path)) {
        throw new TRPCError({ code: 'NOT_FOUND', message: `${path} is no worktree of this project` });
      }
      monitor.requestFresh(path);
    }),
});
