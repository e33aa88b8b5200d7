/*
 * Answers two requests of an agent: which tools it has, and a call of one of them. Both resolve
 * the caller from its run first and share the check in `isOffered`, so a tool that is left out of
 * the list cannot be called by name either. A call is then held against the state of the run and
 * the schema of the tool before the handler runs. Each step that turns it down throws a
 * `ToolRefusal`, whose message is written for the agent.
 */
import { z } from 'zod';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import type { AgentCaller, AgentCallerKind } from './agentCaller';
import { resolveCaller } from './callerResolver';
import { fromWire, type RequestFrame, toolNameOf } from './frames';
import { type AgentTool, type AgentToolAccess, agentTools, findAgentTool, ToolRefusal } from './toolRegistry';

/** A tool as agents are told of it. */
export interface ListedTool {
  name: string;
  description: string;
  inputSchema: object;
  annotations: { readOnlyHint: boolean };
  _meta?: Record<string, unknown>;
}

/**
 * The run states in which a kind of access is refused. A completed run, for example, still takes a
 * "report" but no "write".
 */
const CLOSED_TO: Record<AgentToolAccess, readonly RunStatus[]> = {
  read: [],
  report: ['failed', 'canceled'],
  write: ['failed', 'canceled', 'completed'],
};

/** The tools that this caller may use. */
export function listTools(db: DatabaseLike, { runId, client }: RequestFrame): ListedTool[] {
  const { caller } = requireCaller(db, runId, client);
  return agentTools()
    .filter((tool) => isOffered(tool, caller.kind))
    .map(describe);
}

export async function callTool(
  db: DatabaseLike,
  { type, runId, client, spawnKey, fields }: RequestFrame,
  signal: AbortSignal,
): Promise<unknown> {
  const { caller, runStatus } = requireCaller(db, runId, client);
  const name = toolNameOf(type);
  const tool = findAgentTool(name);
  if (!tool || !isOffered(tool, caller.kind)) {
    throw new ToolRefusal('not_available', `There is no tool ${name} for this agent. Go on without it.`);
  }
  // A caller without a run status skips this check, whatever the access.
  if (runStatus && CLOSED_TO[tool.access].includes(runStatus)) {
    const reason = `This run is ${runStatus}, so nothing more can be changed for it. End your work.`;
    throw new ToolRefusal('run_not_active', reason);
  }
  // The spawn key comes from the frame of this call and overrides one that the resolved caller may
  // carry.
  return tool.handler(parseArguments(tool, fields), { ...caller, spawnKey }, signal);
}

function requireCaller(db: DatabaseLike, runId: string, client: string) {
  const resolved = resolveCaller(db, runId, client);
  if (resolved) return resolved;
  throw new ToolRefusal('run_not_found', 'The run of this agent has been deleted. End your work.');
}

function isOffered({ callers }: AgentTool, kind: AgentCaller['kind']): boolean {
  // This works one way only: a design caller also gets the tools for "chat", but a chat caller
  // gets none that are for "design" alone.
  const kinds: AgentCallerKind[] = kind === 'design' ? ['design', 'chat'] : [kind];
  return kinds.some((one) => callers.includes(one));
}

function describe({ name, description, input, access, upfront }: AgentTool): ListedTool {
  // With `io: 'input'` the schema describes what the agent sends, not what parsing makes of it, so
  // a field with a default is not listed as required.
  return {
    name,
    description,
    inputSchema: z.toJSONSchema(input, { io: 'input' }),
    // Agents make several read-only calls at once, and the others one by one.
    annotations: { readOnlyHint: access === 'read' },
    // Otherwise Claude Code hides a server's tools until its agent searches for them.
    ...(upfront && { _meta: { 'anthropic/alwaysLoad': true } }),
  };
}

function parseArguments({ input }: AgentTool, fields: Record<string, unknown>): Record<string, unknown> {
  // `fromWire` is told the top-level names of the schema. Fields that match none of them still
  // reach the strict schema, which refuses them by name.
  const parsed = input.safeParse(fromWire(fields, Object.keys(input.shape)));
  if (parsed.success) return parsed.data;
  throw new ToolRefusal('invalid_arguments', parsed.error.issues.map(describeIssue).join('; '));
}

/** Agents mend a call best when they read what would have been right. */
function describeIssue(issue: z.core.$ZodIssue): string {
  const place = issue.path.join('.');
  switch (issue.code) {
    case 'invalid_value':
      return `${place}: one of ${issue.values.map(String).join(', ')}`;
    case 'unrecognized_keys':
      return `${place && `${place}: `}there is no ${issue.keys.join(', ')}`;
    default:
      return `${place}: ${issue.message}`;
  }
}
