/*
 * Hands both steps to a provider held in module state and turns its refusals into tRPC errors. The
 * provider reports a refusal as `ok: false` with a code; `refuse` wraps that code in a
 * `ReapRefusedError`, so that `rethrowAsRpcError` can map it by `reapCodes`. `execute` takes only
 * a manifest id, so a selection has to go through `resolve` first.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { MonitorReapProvider, ReapRefusalCode } from '../contracts/monitorReap';
import { codeTable, rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';

let provider: MonitorReapProvider | null = null;

/** Called once the services behind it stand. */
export function setMonitorReapProvider(next: MonitorReapProvider | null): void {
  provider = next;
}

/**
 * `kind` decides which other fields count. A `row` may name processes, worktrees, both or neither,
 * since each list is optional.
 */
const selectionSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('row'),
    pids: z.array(z.int()).optional(),
    worktreePaths: z.array(z.string()).optional(),
  }),
  z.object({ kind: z.literal('card'), worktreePath: z.string() }),
  z.object({
    kind: z.literal('kill-all-of-type'),
    processType: z.enum([
      'claude-cli',
      'codex-cli',
      'pi-cli',
      'omp-cli',
      'shell-pty',
      'codex-broker',
      'unknown',
    ]),
  }),
  z.object({ kind: z.literal('reap-all-stale') }),
]);

/** Ends processes and deletes worktrees, in two steps: what exactly, then the word to do it. */
export const monitorReapRouter = router({
  resolve: protectedProcedure
    .input(
      z.object({ projectId: z.int(), selection: selectionSchema, alsoDeleteBranch: z.boolean().optional() }),
    )
    .mutation(async ({ input: { projectId, selection, alsoDeleteBranch } }) => {
      const answer = await requireProvider().resolve(projectId, selection, alsoDeleteBranch);
      return answer.ok ? { manifest: answer.manifest } : refuse(answer.code);
    }),
  execute: protectedProcedure
    .input(z.object({ manifestId: z.string() }))
    .mutation(async ({ input: { manifestId } }) => {
      const answer = await requireProvider().execute(manifestId);
      return answer.ok ? { results: answer.results, errors: answer.errors } : refuse(answer.code);
    }),
});

/**
 * Asked on each call, so a provider set later, or taken away with null, counts from the next call
 * on.
 */
function requireProvider(): MonitorReapProvider {
  if (provider) return provider;
  throw new TRPCError({ code: 'METHOD_NOT_SUPPORTED', message: 'Processes cannot be ended yet.' });
}

class ReapRefusedError extends Error {
  constructor(readonly code: ReapRefusalCode) {
    super('Nothing was ended.');
  }
}

/**
 * `expired` and `not_found` share one tRPC code, while `stale` stays apart as a conflict.
 */
const reapCodes = codeTable(ReapRefusedError, {
  not_found: 'NOT_FOUND',
  not_reapable: 'BAD_REQUEST',
  expired: 'NOT_FOUND',
  stale: 'CONFLICT',
});

/**
 * Returning `never` leaves the callers' conditional expressions with the type of the success
 * branch alone.
 */
function refuse(code: ReapRefusalCode): never {
  return rethrowAsRpcError(new ReapRefusedError(code), reapCodes);
}
