/*
 * Builds a router that reads, refreshes and watches one service picked from the context. The
 * service is looked up on each call, so a later query finds one that has come up since, but a
 * subscription opened before then stays on an emitter that nobody uses.
 */
import { EventEmitter } from 'node:events';
import type { RpcContext } from '../context';
import type { LiveState } from '../contracts/providerOps';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/** Until the service stands, its state is `unknown` and does not change. */
export function liveStateRouter<State>(
  serviceOf: (context: RpcContext) => LiveState<State> | undefined,
  unknown: () => State,
) {
  const current = (context: RpcContext) => serviceOf(context)?.get() ?? unknown();
  return router({
    get: protectedProcedure.query(({ ctx }) => current(ctx)),
    refresh: protectedProcedure.mutation(async ({ ctx }) => {
      await serviceOf(ctx)?.refresh();
      return current(ctx);
    }),
    onChanged: protectedProcedure.subscription(({ ctx, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<State>(serviceOf(ctx)?.events ?? new EventEmitter(), 'changed', signal),
    ),
  });
}
