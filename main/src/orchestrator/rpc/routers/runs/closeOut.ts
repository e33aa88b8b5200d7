import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import {
  CloseOutRefusal,
  type CloseOutRefusalCode,
  createRunPullRequest,
  dismissRun,
  mergeRun,
  type RunCloseoutDeps,
} from '../../../runControl/runCloseOut';
import { requireField } from '../../context';
import { protectedProcedure } from '../../procedures';

let deps: RunCloseoutDeps | undefined;

export function setRunCloseoutDeps(given: RunCloseoutDeps | undefined): void {
  deps = given;
}

function requireDeps(): RunCloseoutDeps {
  if (deps) return deps;
  const message = 'run close-out dependencies not wired yet. Call setRunCloseoutDeps() at boot.';
  throw new TRPCError({ code: 'METHOD_NOT_SUPPORTED', message });
}

const CODES: Record<CloseOutRefusalCode, TRPCError['code']> = {
  not_found: 'NOT_FOUND',
  no_worktree: 'PRECONDITION_FAILED',
  session_hosted: 'PRECONDITION_FAILED',
};

/** The messages arrive as they are. */
async function passRefusals<Answer>(closeOut: Promise<Answer>): Promise<Answer> {
  try {
    return await closeOut;
  } catch (error) {
    if (!(error instanceof CloseOutRefusal)) throw error;
    throw new TRPCError({ code: CODES[error.code], message: error.message, cause: error });
  }
}

const runId = z.string().min(1);

export const closeOutProcedures = {
  merge: protectedProcedure
    .input(
      z.strictObject({
        runId,
        strategy: z.enum(['squash', 'preserve']),
        commitMessage: z.string().optional(),
      }),
    )
    .mutation(async ({ ctx, input: { runId: id, ...how } }) => {
      const db = requireField(ctx, 'db');
      await passRefusals(mergeRun(db, id, how, requireDeps()));
      return { success: true as const };
    }),
  createPr: protectedProcedure.input(z.strictObject({ runId })).mutation(({ ctx, input }) => {
    const db = requireField(ctx, 'db');
    return passRefusals(createRunPullRequest(db, input.runId, requireDeps()));
  }),
  dismiss: protectedProcedure.input(z.strictObject({ runId })).mutation(async ({ ctx, input }) => {
    const db = requireField(ctx, 'db');
    await passRefusals(dismissRun(db, input.runId, requireDeps()));
    return { success: true as const };
  }),
};
