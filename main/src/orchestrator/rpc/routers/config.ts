/*
 * Reads and changes the settings through the configOps of the context. A general update only has
 * to be an object, whereas a change to the default of a run type is checked member by member and
 * says whether it replaces or merges.
 */
import { z } from 'zod';
import { AGENT_RUNTIMES } from '../../../../../shared/agents/runtimes';
import type { AppConfig } from '../../../../../shared/types/config';
import { CLI_SUBSTRATES } from '../../../../../shared/types/executionModel';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

const launchDefault = z.strictObject({
  model: z.string().optional(),
  substrate: z.enum(CLI_SUBSTRATES).optional(),
  reasoningEffort: z.string().optional(),
  agentRuntime: z.enum(AGENT_RUNTIMES).optional(),
});
/**
 * Taken from the schema above so that merge checks the same values as replace.
 */
const { model, substrate, reasoningEffort, agentRuntime } = launchDefault.shape;

/**
 * In a merge each member may be absent, null or a value, since nullable is laid over the optional
 * checks. A replace takes null only for the whole value. So { model: null } passes as a merge and
 * fails as a replace.
 */
const runTypeDefaultChange = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('replace'), value: launchDefault.nullable() }),
  z.strictObject({
    kind: z.literal('merge'),
    value: z.strictObject({
      model: model.nullable(),
      substrate: substrate.nullable(),
      reasoningEffort: reasoningEffort.nullable(),
      agentRuntime: agentRuntime.nullable(),
    }),
  }),
]);

export const configRouter = router({
  get: protectedProcedure.query(({ ctx }) => requireField(ctx, 'configOps').getConfig()),
  // Newer pages may know more settings, so the members are checked one by one further in.
  update: protectedProcedure
    .input(z.custom<Partial<AppConfig>>(isRecord, 'expected an object of settings'))
    .mutation(({ ctx, input }) => requireField(ctx, 'configOps').updateConfig(input)),
  applyRunTypeDefault: protectedProcedure
    .input(z.strictObject({ key: z.string(), op: runTypeDefaultChange }))
    .mutation(({ ctx, input }) => requireField(ctx, 'configOps').applyRunTypeDefault(input)),
});
