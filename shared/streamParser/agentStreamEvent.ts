/**
 * A turn in words that belong to no vendor. The structured Codex and OMP lanes report their turns this way;
 * agentStreamAdapter.ts translates for readers that know Claude's frames only.
 */
import type { AgentProvider } from '../agents/providers';
import type { AgentRuntime } from '../agents/runtimes';
import { isRecord } from '../utils/isRecord';
import type { ToolResultBlock } from './claudeStreamEvent';

export const AGENT_STREAM_EVENT_TYPES = [
  'agent_session_info',
  'agent_init',
  'agent_message',
  'agent_result',
  'agent_unknown',
] as const;

/** The lane that produced the event. */
interface Source {
  provider?: AgentProvider;
  runtime?: AgentRuntime;
}

/** Describes a turn before the agent says anything. */
export interface AgentSessionInfoEvent extends Source {
  type: 'agent_session_info';
  initial_prompt: string;
  /** How the turn is run, such as "codex-sdk-in-process". */
  command: string;
  worktree_path: string;
  model: string;
  permission_mode: string;
  timestamp: string;
}

export interface AgentInitEvent extends Source {
  type: 'agent_init';
  /** The provider's own name for the conversation. */
  external_session_id: string;
  cwd: string;
  model: string;
  tools: string[];
  mcp_servers: { name: string; status: string }[];
  permission_mode: string;
  sdk_version?: string;
}

export type AgentAssistantBlock =
  | { type: 'text'; text: string }
  | { type: 'thinking'; text: string }
  | { type: 'tool_call'; id: string; name: string; input: Record<string, unknown> };

export type AgentUserBlock =
  | { type: 'text'; text: string }
  | { type: 'tool_result'; tool_call_id: string; content: ToolResultBlock['content']; is_error?: boolean };

export interface AgentAssistantMessageEvent extends Source {
  type: 'agent_message';
  role: 'assistant';
  id?: string;
  model?: string;
  content: AgentAssistantBlock[];
  external_session_id?: string;
  /** Only on messages that were Claude's. */
  usage?: Record<string, unknown>;
}

export interface AgentUserMessageEvent extends Source {
  type: 'agent_message';
  role: 'user';
  content: AgentUserBlock[];
  external_session_id?: string;
}

export type AgentMessageEvent = AgentAssistantMessageEvent | AgentUserMessageEvent;

/** The token counters of a turn. None of them contains another. */
export type AgentTokenUsage = {
  input_tokens?: number;
  output_tokens?: number;
  cache_read_input_tokens?: number;
  cache_creation_input_tokens?: number;
  reasoning_output_tokens?: number;
};

export interface AgentResultEvent extends Source {
  type: 'agent_result';
  subtype: 'success' | 'error_during_execution';
  is_error: boolean;
  duration_ms: number;
  num_turns: number;
  /** The answer, or what went wrong. */
  result?: string;
  usage?: AgentTokenUsage;
  /** Tokens that the model was last sent, and how many it can take. */
  context?: { used: number; window: number };
  /** Dollars; whoever knows the cost sets both. */
  cost_usd?: number;
  total_cost_usd?: number;
  external_session_id?: string;
}

/** A frame of the provider, or the part of one, that has no place in the other events. */
export interface AgentUnknownEvent extends Source {
  type: 'agent_unknown';
  raw: unknown;
}

export type AgentStreamEvent =
  AgentSessionInfoEvent | AgentInitEvent | AgentMessageEvent | AgentResultEvent | AgentUnknownEvent;

export function isAgentStreamEvent(value: unknown): value is AgentStreamEvent {
  return isRecord(value) && AGENT_STREAM_EVENT_TYPES.some((type) => type === value['type']);
}
