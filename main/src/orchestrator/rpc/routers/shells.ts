/*
 * Opens shell terminals for runs and lets the page work them. Opening yields a terminal id, which
 * writing, resizing, reading the backlog and closing all take; these first pass a shared check
 * that the terminal exists. What cannot be done is thrown as an RPC error with the id in its
 * message.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { shellPathKnown } from '../../../utils/shellPath';
import { type RpcContext, requireField } from '../context';
import type { ShellOps } from '../contracts/shellOps';
import { protectedProcedure, router } from '../procedures';

const terminal = z.strictObject({ terminalId: z.string().min(1) });
/**
 * Whole numbers from 1 to 10,000, for columns and rows alike; a size of 0 is refused before it
 * reaches a terminal.
 */
const size = z.int().min(1).max(10_000);

/** To join a terminal, subscribe to its output first and drop what arrives before the backlog. */
export const shellsRouter = router({
  open: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), additional: z.boolean().optional() }))
    .mutation(async ({ ctx, input: { runId, additional = false } }) => {
      // Nothing is opened until this has settled, and nothing at all if it rejects.
      await shellPathKnown();
      const opening = requireField(ctx, 'shellOps').open(runId, additional);
      // There is no default, so a kind added to the contract needs its own case; otherwise the
      // call would answer undefined.
      switch (opening.kind) {
        case 'opened':
          return { terminalId: opening.terminalId };
        case 'unknownRun':
          throw new TRPCError({ code: 'NOT_FOUND', message: `Run ${runId} not found` });
        case 'noWorktree':
          throw new TRPCError({ code: 'PRECONDITION_FAILED', message: `Run ${runId} has no worktree` });
      }
    }),
  write: protectedProcedure
    .input(terminal.extend({ data: z.string() }))
    .mutation(({ ctx, input }) => opsOf(ctx, input.terminalId).write(input.terminalId, input.data)),
  resize: protectedProcedure
    .input(terminal.extend({ cols: size, rows: size }))
    .mutation(({ ctx, input }) =>
      opsOf(ctx, input.terminalId).resize(input.terminalId, input.cols, input.rows),
    ),
  backlog: protectedProcedure
    .input(terminal)
    .query(({ ctx, input }) => opsOf(ctx, input.terminalId).backlog(input.terminalId)),
  close: protectedProcedure
    .input(terminal)
    .mutation(({ ctx, input }) => opsOf(ctx, input.terminalId).close(input.terminalId)),
});

/** The operations, once it is known that the terminal lives. */
function opsOf(context: RpcContext, terminalId: string): ShellOps {
  // Looked up anew for each call, since a terminal may end between two of them. Both failures
  // throw, so callers can chain the operation directly.
  const ops = requireField(context, 'shellOps');
  if (ops.has(terminalId)) return ops;
  throw new TRPCError({ code: 'NOT_FOUND', message: `Terminal ${terminalId} not found` });
}
