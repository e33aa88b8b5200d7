import { z } from 'zod';
import { listSessionFiles, readSessionFile } from '../../sessions/sessionFiles';
import { requireField } from '../context';
import { withRunFileErrorMapping } from '../errors';
import { protectedProcedure, router } from '../procedures';
import { sessionInput } from './sessions';

/** The files of a session, folder by folder. Paths are relative to its worktree. */
export const filesRouter = router({
  list: protectedProcedure
    .input(sessionInput.extend({ path: z.string().optional() }))
    .query(({ ctx, input: { sessionId, path = '' } }) =>
      withRunFileErrorMapping(() => listSessionFiles(requireField(ctx, 'db'), sessionId, path)),
    ),
  read: protectedProcedure
    .input(sessionInput.extend({ path: z.string().min(1) }))
    .query(({ ctx, input: { sessionId, path } }) =>
      withRunFileErrorMapping(() => readSessionFile(requireField(ctx, 'db'), sessionId, path)),
    ),
});
