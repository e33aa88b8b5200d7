/*
 * Passes sign-in, account and device calls to the cloud facade of the context and streams changes
 * of its status. The facade may be absent: some procedures then give an ordinary answer that says
 * so, while the others let ask refuse the call. When the facade itself fails, ask turns the errors
 * it knows into RPC errors with a fixed code.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { CLOUD_ERROR_NAMES, type CloudStatus } from '../../../../../shared/types/cloudAccount';
import type { RpcContext } from '../context';
import type { CloudAccountFacade } from '../contracts/cloud';
import { CLOUD_CHANGED_CHANNEL, cloudAccountEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * Returned in place of an error by status, unlock and refreshAccount when the context has no
 * cloud, so those three can be called in any build.
 */
const UNAVAILABLE: CloudStatus = { available: false };

/** This computer's sign-in to the cloud. No token and no id of an account or device leaves through here. */
export const cloudRouter = router({
  status: protectedProcedure.query(({ ctx }) => ctx.cloud?.getStatus() ?? UNAVAILABLE),
  unlock: protectedProcedure
    .input(z.strictObject({ explicitRetry: z.boolean().optional() }).optional())
    .mutation(({ ctx, input }) => (ctx.cloud ? ask(ctx, (cloud) => cloud.unlockStatus(input)) : UNAVAILABLE)),
  refreshAccount: protectedProcedure
    .input(z.strictObject({ force: z.boolean().optional() }).optional())
    .mutation(({ ctx, input }) =>
      ctx.cloud ? ask(ctx, (cloud) => cloud.refreshAccount(input)) : UNAVAILABLE,
    ),
  signIn: protectedProcedure
    .input(z.strictObject({ deviceName: z.string().trim().min(1).max(100).optional() }).optional())
    .mutation(({ ctx, input }) => ask(ctx, (cloud) => cloud.startSignIn(input))),
  cancelSignIn: protectedProcedure.mutation(({ ctx }) => ask(ctx, (cloud) => cloud.cancelSignIn())),
  reopenSignInPage: protectedProcedure.mutation(({ ctx }) =>
    ctx.cloud ? ask(ctx, (cloud) => cloud.reopenSignInPage()) : { opened: false },
  ),
  signOut: protectedProcedure.mutation(({ ctx }) => ask(ctx, (cloud) => cloud.signOut())),
  listDevices: protectedProcedure.query(({ ctx }) => ask(ctx, (cloud) => cloud.listDevices())),
  openDevicesPage: protectedProcedure.mutation(({ ctx }) => ask(ctx, (cloud) => cloud.openDevicesPage())),
  onChanged: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<CloudStatus>(cloudAccountEvents, CLOUD_CHANGED_CHANNEL, signal),
  ),
});

/**
 * Looked up by the name of an error, not by its class. An entry with a message replaces the text
 * of the error; one without, like signInStart, lets that text through.
 */
const REFUSALS: Record<string, { code: TRPCError['code']; message?: string }> = {
  [CLOUD_ERROR_NAMES.notAvailable]: {
    code: 'PRECONDITION_FAILED',
    message: 'Turn on Agents & Environments to use halvoran cloud.',
  },
  [CLOUD_ERROR_NAMES.alreadySignedIn]: {
    code: 'CONFLICT',
    message: 'This computer is already signed in. Sign out first.',
  },
  [CLOUD_ERROR_NAMES.signInInProgress]: { code: 'CONFLICT', message: 'A sign-in is already in progress.' },
  [CLOUD_ERROR_NAMES.notSignedIn]: {
    code: 'PRECONDITION_FAILED',
    message: 'This computer is not signed in.',
  },
  [CLOUD_ERROR_NAMES.signInStart]: { code: 'INTERNAL_SERVER_ERROR' },
};

async function ask<Answer>(
  { cloud }: RpcContext,
  work: (cloud: CloudAccountFacade) => Promise<Answer> | Answer,
): Promise<Answer> {
  if (!cloud)
    throw new TRPCError({ code: 'PRECONDITION_FAILED', message: 'This build cannot sign in to the cloud.' });
  try {
    // Awaited inside the try so that the catch sees a rejected promise as well as a direct throw;
    // work may return either a promise or a plain value.
    return await work(cloud);
  } catch (error) {
    const refusal = error instanceof Error ? REFUSALS[error.name] : undefined;
    // Unknown names, and thrown values that are no Error, go on unchanged.
    if (!refusal) throw error;
    // The order of the members counts: the error's own message comes first and refusal overwrites
    // it only if it has one. The original error stays reachable as cause.
    throw new TRPCError({ message: (error as Error).message, ...refusal, cause: error });
  }
}
