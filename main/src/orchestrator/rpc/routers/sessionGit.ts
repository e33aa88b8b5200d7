/*
 * Lets the page work with git in the worktree of a session. A shared base procedure takes the git
 * operations out of the request's context and passes them on as `ctx.git`, so nearly every handler
 * is a single call whose result goes back unchanged. Watching a worktree is the exception: it
 * bridges a callback into a stream and has to release the watcher when the stream ends.
 */
import { EventEmitter } from 'node:events';
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { DIFF_SCOPES } from '../../../../../shared/types/gitDiff';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';
import { sessionInput } from './sessions';

/**
 * Runs before the input is parsed, so a context without these operations is answered with
 * PRECONDITION_FAILED whatever the input was.
 */
const procedure = protectedProcedure.use(({ ctx, next }) =>
  next({ ctx: { git: requireField(ctx, 'sessionGitOps') } }),
);
const ofSession = procedure.input(sessionInput);
const withMessage = procedure.input(sessionInput.extend({ commitMessage: z.string() }));
/**
 * Used in a second `.input()`, whose result tRPC merges with the first. Each schema sees the whole
 * raw input, so both must tolerate the other's keys; a strict object on either side would refuse
 * the call.
 */
const target = z.string().min(1).optional();

/** Failures come as data: their details are what the page's dialogs are about. */
export const sessionGitRouter = router({
  getCombinedDiff: procedure
    .input(
      sessionInput.extend({
        executionIds: z.array(z.int().min(1)).optional(),
        scope: z.enum(DIFF_SCOPES).optional(),
        paths: z.array(z.string().min(1)).min(1).optional(),
        withoutText: z.boolean().optional(),
        comparisonRef: z.string().optional(),
      }),
    )
    .query(({ ctx, input }) => ctx.git.getCombinedDiff(input)),
  getComparisonBases: ofSession.query(({ ctx, input }) => ctx.git.getComparisonBases(input)),
  getCurrentBranch: ofSession.query(({ ctx, input }) => ctx.git.getCurrentBranch(input)),
  getRemoteUrl: ofSession.query(({ ctx, input }) => ctx.git.getRemoteUrl(input)),
  getBranchCommitSubjects: ofSession.query(({ ctx, input }) => ctx.git.getBranchCommitSubjects(input)),
  getGitCommands: ofSession.query(({ ctx, input }) => ctx.git.getGitCommands(input)),
  getDeliveryState: ofSession.query(({ ctx, input }) => ctx.git.getDeliveryState(input)),
  commit: withMessage.mutation(({ ctx, input }) => ctx.git.commit(input)),
  push: procedure
    .input(sessionInput.extend({ opensPullRequest: z.boolean().optional() }))
    .mutation(({ ctx, input }) => ctx.git.push(input)),
  squashAndRebaseToMain: withMessage
    .input(z.object({ target }))
    .mutation(({ ctx, input }) => ctx.git.squashAndRebaseToMain(input)),
  rebaseToMain: ofSession
    .input(z.object({ target }))
    .mutation(({ ctx, input }) => ctx.git.rebaseToMain(input)),
  markComplete: ofSession.mutation(({ ctx, input }) => ctx.git.markComplete(input)),
  cancelStatusForProject: procedure
    .input(z.object({ projectId: z.number() }))
    .mutation(({ ctx, input }) => ctx.git.cancelStatusForProject(input)),
  /** One event for each burst of changes in the worktree. */
  onWorktreeChanged: ofSession.subscription(async function* ({ ctx, input, signal = NEVER_ABORTED }) {
    const { sessionId } = input;
    // Each subscription has its own emitter, so the fixed event name cannot mix the changes of two
    // sessions.
    const changes = new EventEmitter();
    const subscription = await ctx.git.subscribeWorktreeChanges({ sessionId }, () =>
      changes.emit('changed', { sessionId }),
    );
    // Thrown before the `try`, because a failed subscription has nothing to unsubscribe.
    if (!subscription.success) throw new TRPCError({ code: 'NOT_FOUND', message: subscription.error });
    try {
      yield* eventToAsyncIterable<{ sessionId: string }>(changes, 'changed', signal);
    } finally {
      // Reached when the signal ends the stream, when it fails and when the consumer returns
      // early.
      subscription.unsubscribe();
    }
  }),
});
