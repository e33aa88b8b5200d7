/*
 * Checks the shape of a request and hands the parsed input to the `workspaceFileOps` of its
 * context. A search may name a session, a project, both or neither, since the schema leaves both
 * ids optional.
 */
import { z } from 'zod';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';
import { sessionInput } from './sessions';

export const workspaceFilesRouter = router({
  search: protectedProcedure
    .input(
      z.object({
        sessionId: z.string().optional(),
        projectId: z.int().optional(),
        query: z.string(),
        directory: z.string().optional(),
      }),
    )
    .query(({ ctx, input }) => requireField(ctx, 'workspaceFileOps').search(input)),
  gitRestore: protectedProcedure
    .input(sessionInput)
    .mutation(({ ctx, input }) => requireField(ctx, 'workspaceFileOps').gitRestore(input)),
});
