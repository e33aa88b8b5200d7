import { initTRPC, TRPCError } from '@trpc/server';
import superjson from 'superjson';
import type { RpcContext } from './context';

const rpc = initTRPC.context<RpcContext>().create({ transformer: superjson });

export const router = rpc.router;
export const publicProcedure = rpc.procedure;
export const protectedProcedure = rpc.procedure.use(({ ctx, next }) => {
  if (!ctx.userId) throw new TRPCError({ code: 'UNAUTHORIZED' });
  return next({ ctx });
});
