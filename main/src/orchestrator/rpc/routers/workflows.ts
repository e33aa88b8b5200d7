/*
 * Checks requests about workflows and hands them to the workflow registry. Reads take the registry
 * straight from the context, and get and getDefinition turn a missing workflow into NOT_FOUND.
 * createCustom goes through callWorkflows to return the new row, the other changes through
 * changeWorkflows, which answers { ok: true }. The definition travels in two forms: createCustom
 * serializes it first, whereas updateSpec passes the object on.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { RUNTIME_MIXES, serializeDefinition, TUNING_LEVELS } from '../../../../../shared/tuning';
import { workflowDefinitionSchema } from '../../../../../shared/types/workflowDefinitionSchema';
import { workflowNameIssue } from '../../../../../shared/types/workflows';
import { buildBuiltInWorkflows } from '../../builtInWorkflows';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';
import { callWorkflows, changeWorkflows } from '../workflowCalls';

const ofWorkflow = z.strictObject({ workflowId: z.string() });

/**
 * The rule for names lives in workflowNameIssue, and its text becomes the message. ' sprint ' is
 * refused here with BAD_REQUEST, before the registry is asked. The name is not trimmed, so an
 * accepted one goes on as typed.
 */
const nameOfOwn = z.string().superRefine((name, context) => {
  const issue = workflowNameIssue(name);
  if (issue) context.addIssue({ code: 'custom', message: issue });
});

/** The workflows that a project can run, and what changes them. */
export const workflowsRouter = router({
  list: protectedProcedure
    .input(z.strictObject({ projectId: z.int(), includeArchived: z.boolean().optional() }))
    .query(({ ctx, input: { projectId, includeArchived } }) => {
      const registry = requireField(ctx, 'workflowRegistry');
      // This query also writes. The shipped workflows must be in place before the list is read, or
      // the first list of a new database would lack them. Repeating the step adds no duplicates.
      registry.ensureGlobalBuiltIns(buildBuiltInWorkflows());
      // An absent includeArchived is passed on as undefined, and archived workflows are then
      // listed; only false hides them.
      return registry.listByProject(projectId, includeArchived);
    }),
  get: protectedProcedure
    .input(ofWorkflow)
    .query(
      ({ ctx, input: { workflowId } }) =>
        requireField(ctx, 'workflowRegistry').getById(workflowId) ?? refuseMissing(workflowId),
    ),
  /** What the workflow runs at its level. */
  getDefinition: protectedProcedure
    .input(ofWorkflow)
    .query(
      ({ ctx, input: { workflowId } }) =>
        requireField(ctx, 'workflowRegistry').getEffectiveDefinition(workflowId) ?? refuseMissing(workflowId),
    ),

  createCustom: protectedProcedure
    .input(z.strictObject({ projectId: z.int(), name: nameOfOwn, definition: workflowDefinitionSchema }))
    .mutation(({ ctx, input: { definition, ...given } }) =>
      callWorkflows(ctx, (registry) =>
        registry.createCustom({ ...given, specJson: serializeDefinition(definition) }),
      ),
    ),
  updateSpec: protectedProcedure
    .input(ofWorkflow.extend({ definition: workflowDefinitionSchema }))
    .mutation(({ ctx, input: { workflowId, definition } }) =>
      changeWorkflows(ctx, (registry) => registry.updateSpec(workflowId, definition)),
    ),
  resetSpec: protectedProcedure
    .input(ofWorkflow)
    .mutation(({ ctx, input: { workflowId } }) =>
      changeWorkflows(ctx, (registry) => registry.resetSpec(workflowId)),
    ),
  setTuningLevel: protectedProcedure
    .input(ofWorkflow.extend({ tuningLevel: z.enum(TUNING_LEVELS) }))
    .mutation(({ ctx, input: { workflowId, tuningLevel } }) =>
      changeWorkflows(ctx, (registry) => registry.setTuningLevel(workflowId, tuningLevel)),
    ),
  setRuntimeMix: protectedProcedure
    .input(ofWorkflow.extend({ runtimeMix: z.enum(RUNTIME_MIXES) }))
    .mutation(({ ctx, input: { workflowId, runtimeMix } }) =>
      changeWorkflows(ctx, (registry) => registry.setRuntimeMix(workflowId, runtimeMix)),
    ),
  setArchived: protectedProcedure
    .input(ofWorkflow.extend({ archived: z.boolean() }))
    .mutation(({ ctx, input: { workflowId, archived } }) =>
      changeWorkflows(ctx, (registry) =>
        archived ? registry.archiveWorkflow(workflowId) : registry.unarchiveWorkflow(workflowId),
      ),
    ),
  delete: protectedProcedure
    .input(ofWorkflow)
    .mutation(({ ctx, input: { workflowId } }) =>
      changeWorkflows(ctx, (registry) => registry.deleteWorkflow(workflowId)),
    ),
});

/**
 * The return type never lets this stand after ??: what remains for the caller is the found value,
 * without null or undefined.
 */
function refuseMissing(workflowId: string): never {
  throw new TRPCError({ code: 'NOT_FOUND', message: `workflow ${workflowId} not found` });
}
