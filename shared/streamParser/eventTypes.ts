/** Under which type an event is stored and published. */
import { type AgentStreamEvent, isAgentStreamEvent } from './agentStreamEvent';
import { type ClaudeStreamEvent, isUnknownStreamEvent, type UnknownStreamEvent } from './claudeStreamEvent';

/** Cumulative tokens of one sub-agent, written by the system itself. */
export interface SubagentUsageEvent {
  type: 'subagent_usage';
  message: { model: string; usage: Record<string, number> };
  [field: string]: unknown;
}

export type PersistedEvent = ClaudeStreamEvent | AgentStreamEvent | UnknownStreamEvent | SubagentUsageEvent;

/** Provider-neutral events keep a namespace of their own, so that none reads as a frame of Claude. */
export function derivePersistedEventType(event: PersistedEvent): string {
  if (isUnknownStreamEvent(event)) return 'unknown';
  if (!isAgentStreamEvent(event)) return event.type;
  switch (event.type) {
    case 'agent_init':
      return 'agent_system';
    case 'agent_message':
      return event.role === 'assistant' ? 'agent_assistant' : 'agent_user';
    default:
      return event.type;
  }
}

export { derivePersistedEventType as deriveEventType };
