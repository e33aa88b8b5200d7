/*
 * Lets a caller start work in OMP's fleet and keeps an audit record of the attempt. Input is
 * checked against a schema, then the audit sink, the adapter and the right to supervise are looked
 * at in that order, and only then does the adapter get the request. One operation id ties the
 * audit records, the adapter's call and the unavailable answer together.
 */
import { randomUUID } from 'node:crypto';
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { REPO_ACCESS_LEVELS } from '../../../../../shared/types/omp';
import { hasSupervise, type OmpCommandResult } from '../../../../../shared/types/ompCommand';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

const texts = z.array(z.string()).optional();
const allowed = z.boolean();

const spawnInput = z.object({
  model: z.string().min(1),
  task: z.string().min(1),
  label: z.string().optional(),
  target: z.string().optional(),
  workspace: z.string().optional(),
  cwd: z.string().optional(),
  executionMode: z.string().optional(),
  intent: z.string().optional(),
  timeoutMs: z.int().positive().optional(),
  scope: z
    .object({
      repo: z
        .object({ path: z.string(), access: z.enum(REPO_ACCESS_LEVELS), include: texts, exclude: texts })
        .optional(),
      shell: z.object({ allowed, commands: texts }).optional(),
      network: z.object({ allowed, domains: texts }).optional(),
      secrets: z.object({ allowed, names: texts }).optional(),
    })
    .optional(),
  /** Names the command in its result and in the records of it. */
  idempotencyKey: z.string().min(1).optional(),
});

/** Commands to OMP's fleet. Each leaves a record, whether it was allowed or not. */
export const ompCommandRouter = router({
  spawn: protectedProcedure.input(spawnInput).mutation(async ({ ctx, input }): Promise<OmpCommandResult> => {
    const { idempotencyKey, ...request } = input;
    // The caller's key becomes the operation id, so a key of `k1` shows up as `k1` in both
    // records. Without a key a random one is made. The key itself is taken out of the request,
    // which carries `operationId` instead.
    const operationId = idempotencyKey ?? randomUUID();
    const { ompAuditSink: audit, userId, capabilities = new Set() } = ctx;
    // This is answered and not thrown, and comes before the adapter is asked for, so without a
    // sink nothing is ever spawned.
    if (!audit) {
      const detail = 'Commands to the fleet cannot be recorded, so none is given.';
      return { ok: false, operationId, error: 'unavailable', detail };
    }
    const adapter = requireField(ctx, 'ompCommandAdapter');
    const record = { verb: 'spawn', principal: userId, operationId } as const;
    // Written before the permission check, so a forbidden command leaves two records: `attempted`,
    // then `completed` with `forbidden`. The detail holds the names of the fields, such as `model,
    // task`, and not their values, which keeps the text of the task out of the record.
    audit({ ...record, outcome: 'attempted', detail: Object.keys(request).join(', ') });
    if (!hasSupervise({ capabilities })) {
      audit({ ...record, outcome: 'completed', detail: 'forbidden' });
      const message = 'Only Vesk mode may command the fleet. Settings switch it on.';
      throw new TRPCError({ code: 'FORBIDDEN', message });
    }
    const result = await adapter.spawn({ ...request, operationId });
    audit({ ...record, outcome: 'completed', detail: result.ok ? 'done' : result.error });
    return result;
  }),
});
