/*
 * Exposes the syncing of project backlogs to the page, through a facade in the context that may be
 * absent. Without it the lists are empty and the other calls answer `available: false`, so the
 * page needs no error handling for a missing feature. Changes that return nothing go through
 * `act`, which answers `ok: true` once they are done. News of the status comes from a shared
 * emitter and not from the facade.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { RemoteSyncStatus } from '../../../../../shared/types/remoteSync';
import { errorMessage } from '../../../utils/errorMessage';
import type { RpcContext } from '../context';
import type { RemoteSyncFacade } from '../contracts/remoteSync';
import { REMOTE_SYNC_CHANGED_CHANNEL, remoteSyncEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * The literal `false` lets the type checker tell this answer from the others.
 */
const UNAVAILABLE = { available: false as const };

const ofProject = z.strictObject({ projectId: z.number() });
/**
 * Only `move` takes a `parentId`, and it must have one. As both forms are strict, `merge` with a
 * `parentId` fits neither and is refused.
 */
const action = z.union([
  z.strictObject({
    kind: z.enum(['keep', 'use_other', 'merge', 'recreate', 'delete_children', 'swap']),
  }),
  z.strictObject({ kind: z.literal('move'), parentId: z.string().min(1) }),
]);
/**
 * Joining needs the id of the remote project. Creating refuses one, so the two cannot be mixed up.
 */
const choice = z.discriminatedUnion('mode', [
  ofProject.extend({ mode: z.literal('create') }),
  ofProject.extend({ mode: z.literal('join'), remoteProjectId: z.string().min(1) }),
]);

/** The backlogs that are equal on all of the user's computers. Without the feature everything answers so. */
export const remoteSyncRouter = router({
  status: protectedProcedure.query(({ ctx }): RemoteSyncStatus => ctx.remoteSync?.getStatus() ?? UNAVAILABLE),
  getLog: protectedProcedure
    .input(ofProject)
    .query(({ ctx, input }) => ctx.remoteSync?.getLog(input.projectId) ?? []),
  getProjectChoices: protectedProcedure.input(ofProject).query(async ({ ctx, input }) => {
    try {
      // Awaited inside the `try`, so that a rejection is caught below. A missing facade makes the
      // chain undefined, which becomes the unavailable answer and no error.
      return (await ctx.remoteSync?.getProjectChoices(input.projectId)) ?? UNAVAILABLE;
    } catch (error) {
      const message = errorMessage(error);
      // The wording of the message decides: `Project 7 not found` becomes `NOT_FOUND`, and any
      // other text, even one with something added at the end, becomes `PRECONDITION_FAILED`.
      // Whoever changes that message has to change this pattern as well.
      const isUnknown = /^Project \d+ not found$/.test(message);
      throw new TRPCError({ code: isUnknown ? 'NOT_FOUND' : 'PRECONDITION_FAILED', message, cause: error });
    }
  }),
  enableProject: protectedProcedure
    .input(choice)
    .mutation(async ({ ctx, input }) => (await ctx.remoteSync?.enableProject(input)) ?? UNAVAILABLE),
  disableProject: protectedProcedure
    .input(ofProject)
    .mutation(({ ctx, input }) => act(ctx, (sync) => sync.disableProject(input.projectId))),
  syncNow: protectedProcedure
    .input(ofProject)
    .mutation(({ ctx, input }) => act(ctx, (sync) => sync.syncNow(input.projectId))),
  confirmHeldDeletes: protectedProcedure
    .input(ofProject)
    .mutation(({ ctx, input }) => act(ctx, (sync) => sync.confirmHeldDeletes(input.projectId))),
  resumeAfterRewind: protectedProcedure
    .input(ofProject)
    .mutation(({ ctx, input }) => act(ctx, (sync) => sync.resumeAfterRewind(input.projectId))),
  restoreHeldDeletes: protectedProcedure.input(ofProject).mutation(async ({ ctx, input }) => {
    // Does not use `act`, which drops the result of its work; here the caller is told what was
    // restored.
    if (!ctx.remoteSync) return UNAVAILABLE;
    return { ok: true as const, restored: await ctx.remoteSync.restoreHeldDeletes(input.projectId) };
  }),
  listConflicts: protectedProcedure
    .input(ofProject.extend({ view: z.enum(['open', 'resolved']) }))
    .query(({ ctx, input }) => ctx.remoteSync?.listConflicts(input.projectId, input.view) ?? []),
  resolveConflict: protectedProcedure
    .input(z.strictObject({ conflictId: z.string().min(1), action }))
    .mutation(
      async ({ ctx, input }) =>
        (await ctx.remoteSync?.resolveConflict(input.conflictId, input.action)) ?? UNAVAILABLE,
    ),
  onChanged: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<RemoteSyncStatus>(remoteSyncEvents, REMOTE_SYNC_CHANGED_CHANNEL, signal),
  ),
});

async function act({ remoteSync }: RpcContext, work: (sync: RemoteSyncFacade) => Promise<void>) {
  if (!remoteSync) return UNAVAILABLE;
  // Failures are not caught, so `ok: true` is answered only after the work has finished without
  // one.
  await work(remoteSync);
  return { ok: true as const };
}
