/*
 * Lets the page list, read and edit the agents of a project, and follow their changes. Reads merge
 * the built-in agents with the project's override rows and add which workflows use each agent.
 * Edits go through `applyChange`, which turns refusals of the override router into RPC errors, and
 * all but deletion then read the agent back through `findEntry`, so the answer has the same shape
 * as a read. Nothing is cached here: the database-backed parts come from the context on each call.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import { resolveEffectiveDefinition } from '../../../../../shared/tuning';
import type { AgentEntry, AgentUsage } from '../../../../../shared/types/agentCatalogue';
import {
  AGENT_OVERRIDE_ALL_CHANNEL,
  type AgentChange,
  type AgentChangedEvent,
  AgentOverrideError,
  type AgentOverrideRow,
  agentOverrideChangeEvents,
  agentOverrideProjectChannel,
} from '../../agentOverrideRouter';
import {
  buildEffectiveEntry,
  computeAgentUsage,
  computeEffectiveAgents,
  type EffectiveAgent,
  loadBuiltInAgents,
  unusedAgent,
} from '../../agents';
import { buildBuiltInWorkflows } from '../../builtInWorkflows';
import { type RpcContext, requireField } from '../context';
import '../contracts/agentOverrideRouter';
import '../contracts/workflowRegistry';
import { codeTable, rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * Strict, so unknown keys in the input are refused; the schemas extended from it keep this.
 */
const ofProject = z.strictObject({ projectId: z.int() });
const ofAgent = ofProject.extend({ agentKey: z.string().min(1) });
const draft = {
  description: z.string(),
  systemPrompt: z.string(),
  tools: z.array(z.string()),
  enabledMcps: z.array(z.string()).optional(),
  role: z.string().nullish(),
  model: z.string().nullish(),
  runtime: z.string().nullish(),
  providerModel: z.string().nullish(),
  codexModel: z.string().nullish(),
};

/**
 * `codeTable` asks for an RPC code for each code of the error class, so a new refusal does not
 * compile until it is placed here. Clashes with existing keys or versions are `CONFLICT`; faults
 * in the given values are `BAD_REQUEST`.
 */
const agentOverrideCodes = codeTable(AgentOverrideError, {
  empty_description: 'BAD_REQUEST',
  empty_tools: 'BAD_REQUEST',
  forbidden_tool: 'BAD_REQUEST',
  invalid_mcp: 'BAD_REQUEST',
  forbidden_writer_call: 'BAD_REQUEST',
  frontmatter_in_body: 'BAD_REQUEST',
  invalid_model: 'BAD_REQUEST',
  invalid_runtime: 'BAD_REQUEST',
  invalid_key: 'BAD_REQUEST',
  reserved_key: 'CONFLICT',
  duplicate_key: 'CONFLICT',
  version_conflict: 'CONFLICT',
});

/** Each edit answers with the agent as it is afterwards. */
export const agentsRouter = router({
  list: protectedProcedure.input(ofProject).query(({ ctx, input }) => listEntries(ctx, input.projectId)),
  get: protectedProcedure.input(ofAgent).query(({ ctx, input: { projectId, agentKey } }) => {
    return findEntry(ctx, projectId, agentKey, `Agent "${agentKey}" not found in project ${projectId}`);
  }),
  upsertOverride: protectedProcedure
    .input(ofAgent.extend({ ...draft, name: z.string().optional() }))
    .mutation(async ({ ctx, input: { projectId, agentKey, ...given } }) => {
      // The strict schema lets no `op` through, so spreading `given` last cannot turn this into
      // another kind of change.
      await applyChange(ctx, projectId, { op: 'upsert', agentKey, ...given });
      return findEntry(ctx, projectId, agentKey, `Agent "${agentKey}" not found after upsert`);
    }),
  resetOverride: protectedProcedure
    .input(ofAgent)
    .mutation(async ({ ctx, input: { projectId, agentKey } }) => {
      // The row is read first because a missing override and a custom agent need different
      // refusals, and a custom agent has no built-in to fall back to.
      const row = requireDeps(ctx).overrides.getByKey(projectId, agentKey);
      if (!row) throw notFound(`No override exists for agent "${agentKey}" in project ${projectId}`);
      if (row.is_custom) {
        throw badRequest(`Agent "${agentKey}" is a custom agent — use deleteCustom, not resetOverride`);
      }
      await applyChange(ctx, projectId, { op: 'reset', agentKey });
      return findEntry(ctx, projectId, agentKey, `Agent "${agentKey}" not found after reset`);
    }),
  createCustom: protectedProcedure
    .input(ofProject.extend({ ...draft, name: z.string() }))
    .mutation(async ({ ctx, input: { projectId, name, ...given } }) => {
      // `as const` keeps `op` a literal type, by which the compiler picks the right member of
      // `AgentChange`.
      const change = { op: 'createCustom', name, ...given } as const;
      // The key comes from the answer, as the caller gave only a name: "My Builder" is stored as
      // `my-builder`.
      const { agentKey } = await applyChange(ctx, projectId, change);
      return findEntry(ctx, projectId, agentKey, `Custom agent "${agentKey}" not found after create`);
    }),
  duplicate: protectedProcedure
    .input(ofAgent.extend({ newName: z.string() }))
    .mutation(async ({ ctx, input: { projectId, agentKey: sourceKey, newName } }) => {
      // Looks among the effective agents, so a copy of an overridden built-in takes the overridden
      // values, not the shipped ones.
      const source = listAgents(ctx, projectId).find(({ agent }) => agent.agentKey === sourceKey)?.agent;
      if (!source) throw notFound(`Agent "${sourceKey}" not found to duplicate in project ${projectId}`);
      // The source is spread first so that `op` and the new name win over its own fields.
      const change = { ...source, op: 'createCustom', name: newName } as const;
      const { agentKey } = await applyChange(ctx, projectId, change);
      return findEntry(ctx, projectId, agentKey, `Custom agent "${agentKey}" not found after duplicate`);
    }),
  updateCustom: protectedProcedure
    .input(ofAgent.extend({ ...draft, enabledMcps: z.array(z.string()) }))
    .mutation(async ({ ctx, input: { projectId, agentKey, ...given } }) => {
      // Refuses both an override of a built-in agent and a key without any row, with the same
      // message.
      if (!requireDeps(ctx).overrides.getByKey(projectId, agentKey)?.is_custom) {
        throw badRequest(`Agent "${agentKey}" is not a custom agent — use upsertOverride, not updateCustom`);
      }
      await applyChange(ctx, projectId, { op: 'updateCustom', agentKey, ...given });
      return findEntry(ctx, projectId, agentKey, `Custom agent "${agentKey}" not found after update`);
    }),
  deleteCustom: protectedProcedure
    .input(ofAgent)
    .mutation(({ ctx, input: { projectId, agentKey } }) =>
      applyChange(ctx, projectId, { op: 'deleteCustom', agentKey }),
    ),
  onChanged: protectedProcedure
    .input(z.strictObject({ projectId: z.int().nullable() }))
    .subscription(({ input: { projectId }, signal = NEVER_ABORTED }) => {
      // Null stands for the changes of all projects, a number for those of one.
      const channel =
        projectId === null ? AGENT_OVERRIDE_ALL_CHANNEL : agentOverrideProjectChannel(projectId);
      return eventToAsyncIterable<AgentChangedEvent>(agentOverrideChangeEvents, channel, signal);
    }),
});

/**
 * Demands all three fields even when a caller uses one, so an incomplete context fails in the same
 * way for each procedure that gets here. The database is checked but not handed back.
 */
function requireDeps(context: RpcContext) {
  requireField(context, 'db');
  return {
    overrides: requireField(context, 'agentOverrideRouter'),
    workflows: requireField(context, 'workflowRegistry'),
  };
}

/**
 * Being async, it also turns a missing dependency into a rejected promise. `rethrowAsRpcError`
 * never returns, so callers get either the result of the change or an error.
 */
async function applyChange(context: RpcContext, projectId: number, change: AgentChange) {
  const { overrides } = requireDeps(context);
  return overrides
    .applyChange(projectId, change)
    .catch((error: unknown) => rethrowAsRpcError(error, agentOverrideCodes));
}

function listAgents(
  context: RpcContext,
  projectId: number,
): { agent: EffectiveAgent; override: AgentOverrideRow | null }[] {
  // One read of the rows feeds both the merge and the lookup, so an agent and its override come
  // from the same state.
  const rows = requireDeps(context).overrides.listByProject(projectId);
  const rowOf = new Map(rows.map((row) => [row.agent_key, row]));
  // An agent without a row gets a null override.
  return computeEffectiveAgents(loadBuiltInAgents(), rows).map((agent) => ({
    agent,
    override: rowOf.get(agent.agentKey) ?? null,
  }));
}

function listEntries(context: RpcContext, projectId: number): AgentEntry[] {
  // Computed once for the whole list, not once per agent.
  const usage = computeProjectUsage(context, projectId);
  // Agents that no workflow uses are absent from the map and get an empty usage.
  return listAgents(context, projectId).map(({ agent, override }) =>
    buildEffectiveEntry(agent, override, usage.get(agent.agentKey) ?? unusedAgent()),
  );
}

/** By what the workflows run at their present level, which may leave steps out. */
function computeProjectUsage(context: RpcContext, projectId: number): Map<string, AgentUsage> {
  const { workflows } = requireDeps(context);
  // Has to come before `listByProject`, so that the built-in workflows are registered when usage
  // is counted.
  workflows.ensureGlobalBuiltIns(buildBuiltInWorkflows());
  return computeAgentUsage(
    workflows.listByProject(projectId).flatMap(({ name, spec_json, tuning_level }) => {
      // A workflow that yields no definition is dropped by the empty array, and so counts as no
      // agent's user.
      const definition = resolveEffectiveDefinition(name, spec_json, tuning_level);
      return definition ? [{ name, definition }] : [];
    }),
  );
}

/**
 * Builds the whole list to pick one entry, so a single agent carries the same override and usage
 * data as in the list. Callers pass the message, which tells a plain miss from an agent gone after
 * an edit.
 */
function findEntry(context: RpcContext, projectId: number, agentKey: string, ifMissing: string): AgentEntry {
  const entry = listEntries(context, projectId).find((candidate) => candidate.agentKey === agentKey);
  if (!entry) throw notFound(ifMissing);
  return entry;
}

function notFound(message: string): TRPCError {
  return new TRPCError({ code: 'NOT_FOUND', message });
}

function badRequest(message: string): TRPCError {
  return new TRPCError({ code: 'BAD_REQUEST', message });
}
