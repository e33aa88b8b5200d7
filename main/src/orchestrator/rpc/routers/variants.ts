/*
 * Checks requests about the variants of a workflow and hands them to the workflow registry. The
 * two reads, list and getBaselineRotation, take the registry straight from the context. create
 * goes through callWorkflows because its caller needs the new row, and the other changes go
 * through changeWorkflows. In update the definition and the agent overrides become JSON text on
 * the way, while the remaining fields pass as given.
 */
import { z } from 'zod';
import { AGENT_PROVIDERS } from '../../../../../shared/agents/providers';
import { WORKFLOW_LAUNCHABLE_RUNTIMES } from '../../../../../shared/agents/runtimes';
import { serializeDefinition, TUNING_LEVELS } from '../../../../../shared/tuning';
import { EXECUTION_MODELS } from '../../../../../shared/types/executionModel';
import { workflowDefinitionSchema } from '../../../../../shared/types/workflowDefinitionSchema';
import { VARIANT_STATUSES } from '../../../../../shared/types/workflowRows';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';
import { callWorkflows, changeWorkflows } from '../workflowCalls';

/**
 * The id may be any string, even an empty one; whether such a workflow exists is left to the
 * registry.
 */
const ofWorkflow = z.strictObject({ workflowId: z.string() });
/**
 * update relies on && when it turns fields into text: undefined stays undefined and null stays
 * null, so "leave it" and "clear it" remain different. { context: { model: 'haiku' } } becomes its
 * JSON text, and so does an empty object, which is truthy.
 */
const ofVariant = z.strictObject({ variantId: z.string() });
/**
 * Trimming comes before the length check: ' challenger ' is stored without its spaces, and a label
 * of spaces alone is refused with this message.
 */
const label = z.string().trim().min(1, 'a variant needs a label');
/**
 * Zero is allowed; negative numbers and fractions are not. The same rule holds for a variant and
 * for the workflow itself in setBaselineRotation.
 */
const weight = z.int().min(0);

/** By agent key: what the variant changes about the agent. */
const agentOverrides = z.record(
  z.string().min(1),
  z.strictObject({ systemPrompt: z.string().optional(), model: z.string().optional() }),
);

/** Other ways to run a workflow, and how often each is drawn. */
export const variantsRouter = router({
  list: protectedProcedure
    .input(ofWorkflow.extend({ includeArchived: z.boolean().optional() }))
    .query(({ ctx, input: { workflowId, includeArchived } }) =>
      requireField(ctx, 'workflowRegistry').listVariants(workflowId, { includeArchived }),
    ),
  create: protectedProcedure
    .input(ofWorkflow.extend({ label, tuningLevel: z.enum(TUNING_LEVELS).optional() }))
    .mutation(({ ctx, input }) =>
      callWorkflows(ctx, (registry) =>
        registry.createVariantFromCurrent(input.workflowId, input.label, input.tuningLevel),
      ),
    ),
  /** An absent field stays as it is; null leaves the choice to the launch again. */
  update: protectedProcedure
    .input(
      ofVariant.extend({
        definition: workflowDefinitionSchema.optional(),
        agentOverrides: agentOverrides.nullish(),
        model: z.string().nullish(),
        executionModel: z.enum(EXECUTION_MODELS).nullish(),
        agentProvider: z.enum(AGENT_PROVIDERS).nullish(),
        agentRuntime: z.enum(WORKFLOW_LAUNCHABLE_RUNTIMES).nullish(),
        weight: weight.optional(),
        label: label.optional(),
      }),
    )
    .mutation(({ ctx, input: { variantId, definition, agentOverrides: overrides, ...given } }) =>
      changeWorkflows(ctx, (registry) =>
        registry.updateVariant(variantId, {
          ...given,
          specJson: definition && serializeDefinition(definition),
          agentOverridesJson: overrides && JSON.stringify(overrides),
        }),
      ),
    ),
  setStatus: protectedProcedure
    .input(ofVariant.extend({ status: z.enum(VARIANT_STATUSES) }))
    .mutation(({ ctx, input: { variantId, status } }) =>
      changeWorkflows(ctx, (registry) => registry.setVariantStatus(variantId, status)),
    ),
  setArchived: protectedProcedure
    .input(ofVariant.extend({ archived: z.boolean() }))
    .mutation(({ ctx, input: { variantId, archived } }) =>
      changeWorkflows(ctx, (registry) => registry.setVariantArchived(variantId, archived)),
    ),
  delete: protectedProcedure
    .input(ofVariant)
    .mutation(({ ctx, input: { variantId } }) =>
      changeWorkflows(ctx, (registry) => registry.deleteVariant(variantId)),
    ),

  /** How often the workflow itself is drawn among its variants; null when there is no such workflow. */
  getBaselineRotation: protectedProcedure
    .input(ofWorkflow)
    .query(({ ctx, input }) => requireField(ctx, 'workflowRegistry').getBaselineRotation(input.workflowId)),
  setBaselineRotation: protectedProcedure
    .input(ofWorkflow.extend({ inRotation: z.boolean().optional(), weight: weight.optional() }))
    .mutation(({ ctx, input: { workflowId, ...patch } }) =>
      changeWorkflows(ctx, (registry) => registry.setBaselineRotation(workflowId, patch)),
    ),
});
