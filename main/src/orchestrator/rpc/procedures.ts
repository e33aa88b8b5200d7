import { initTRPC, TRPCError } from '@trpc/server';
import { ZodError } from 'zod';
import { rpcTransformer } from '../../../../shared/rpcWire';
import type { RpcContext } from './context';

const rpc = initTRPC.context<RpcContext>().create({
  transformer: rpcTransformer,
  isDev: false, // no stack traces in the page
  errorFormatter: ({ shape, error }) => ({
    ...shape,
    message: error.cause instanceof ZodError ? firstIssue(error.cause) : shape.message,
    data: { ...shape.data, reason: codeOf(error.cause) },
  }),
});

export const router = rpc.router;

/** Only for what must answer before anything else is known. */
export const publicProcedure = rpc.procedure;

/** The one place that checks who asks; procedures do not repeat it. */
export const protectedProcedure = rpc.procedure.use(({ ctx, next }) => {
  if (!ctx.userId) throw new TRPCError({ code: 'UNAUTHORIZED' });
  return next({ ctx });
});

/** The body of a procedure that is still to be written. */
export function throwNotImplemented(epicName: string): never {
  throw new TRPCError({
    code: 'METHOD_NOT_SUPPORTED',
    message: `TODO: implemented in ${epicName} epic`,
  });
}

/** By which the page tells refusals apart. */
function codeOf(cause: unknown): string | undefined {
  return cause instanceof Error && 'code' in cause && typeof cause.code === 'string' ? cause.code : undefined;
}

function firstIssue(error: ZodError): string {
  const [issue] = error.issues;
  return issue ? `${issue.path.join('.') || 'input'}: ${issue.message}` : error.message;
}
