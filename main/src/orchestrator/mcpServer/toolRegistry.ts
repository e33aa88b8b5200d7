import type { z } from 'zod';
import { type AgentToolName, HALVORAN_MCP_TOOL_NAMES } from '../../../../shared/agents/agentToolNames';
import type { AgentCallerKind, AssistantCaller, RunCaller } from './agentCaller';

/** Refuses a call. The agent reads the message, so it says what to do instead. */
export class ToolRefusal extends Error {
  override readonly name = 'ToolRefusal';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/**
 * "read": changes nothing, so agents may make several such calls at once. "write": refused once the run has
 * ended. "report": a write that still counts when the run has completed, since its last agent may be finishing.
 */
export type AgentToolAccess = 'read' | 'write' | 'report';

export interface AgentTool<
  Input extends z.ZodObject = z.ZodObject,
  Kind extends AgentCallerKind = AgentCallerKind,
> {
  name: AgentToolName;
  /** What is offered to "chat" is offered to "design" too. */
  callers: readonly Kind[];
  access: AgentToolAccess;
  /** Shown to the agent from the start. The others it has to search for. */
  upfront?: boolean;
  description: string;
  /** Names its fields in snake_case. */
  input: Input;
  /** Answers with what the agent reads as JSON, or throws a `ToolRefusal`. */
  handler(
    args: z.output<Input>,
    caller: Kind extends 'assistant' ? AssistantCaller : RunCaller,
    signal: AbortSignal,
  ): unknown;
}

const tools = new Map<AgentToolName, AgentTool>();

/** Offers a tool to agents. Registering a name again replaces the tool. */
export function registerAgentTool<Input extends z.ZodObject, Kind extends AgentCallerKind>(
  tool: AgentTool<Input, Kind>,
): void {
  // An argument that no tool knows is a mistake that the agent should hear of.
  tools.set(tool.name, { ...tool, input: tool.input.strict() });
}

export function findAgentTool(name: string): AgentTool | undefined {
  return tools.get(name as AgentToolName);
}

/** In the order of their names, whoever registered first. */
export function agentTools(): AgentTool[] {
  return HALVORAN_MCP_TOOL_NAMES.flatMap((name) => tools.get(name) ?? []);
}

/** The names that are promised to agents and their gates, but that nobody has registered. */
export function missingAgentTools(): AgentToolName[] {
  return HALVORAN_MCP_TOOL_NAMES.filter((name) => !tools.has(name));
}
