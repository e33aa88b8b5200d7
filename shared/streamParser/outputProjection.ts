import type { SessionOutputRecord } from '../types/session';
import type { UnifiedMessage } from '../types/unifiedMessage';
import { isRecord } from '../utils/isRecord';
import { agentStreamEventToClaudeStreamEvent } from './agentStreamAdapter';
import { isAgentStreamEvent } from './agentStreamEvent';
import type { ClaudeStreamEvent, UnknownStreamEvent } from './claudeStreamEvent';
import type { MessageProjection } from './messageProjection';
import { narrowStreamPayload } from './typedEventNarrowing';

type Output = Pick<SessionOutputRecord, 'type' | 'data' | 'timestamp'>;

/**
 * The message of the chat that begins with this piece of an agent's output, or null. Later pieces may still add to
 * it. What a terminal or a log would show has no place in a chat.
 */
export function projectOutput(
  projection: MessageProjection,
  { type, data, timestamp }: Output,
): UnifiedMessage | null {
  const message =
    type === 'json'
      ? projection.project(toStreamEvent(data))
      : type === 'error'
        ? toErrorMessage(data)
        : null;
  return message && { ...message, timestamp: new Date(timestamp).toISOString() };
}

export function toStreamEvent(data: unknown): ClaudeStreamEvent | UnknownStreamEvent {
  const event = narrowStreamPayload(data);
  return isAgentStreamEvent(event) ? agentStreamEventToClaudeStreamEvent(event) : event;
}

const ENDS_OF_TEXT = ['assistant', 'agent_message', 'result', 'agent_result'];

/**
 * Whether the text that an agent was writing has come whole, or comes no more. Others may speak in between, and a
 * command that ran in the background may end.
 */
export function endsText(data: unknown): boolean {
  if (!isRecord(data) || data.parent_tool_use_id || data.role === 'user') return false;
  return ENDS_OF_TEXT.includes(String(data.type)) && !isOnlyCalls(data);
}

function isOnlyCalls({ message, content }: Record<string, unknown>): boolean {
  const blocks = isRecord(message) ? message.content : content;
  if (!Array.isArray(blocks) || blocks.length === 0) return false;
  return blocks.every((block) => isRecord(block) && ['tool_use', 'tool_call'].includes(String(block.type)));
}

/** What an agent has written of the text that it is writing: `before`, and what this piece of its output adds. */
export function textUnderWay(data: unknown, before: string): string {
  if (endsText(data)) return '';
  if (!isRecord(data) || data.type !== 'stream_event' || data.parent_tool_use_id) return before;
  const { event } = data;
  if (!isRecord(event)) return before;
  if (event.type === 'content_block_start') return '';
  return isRecord(event.delta) && typeof event.delta.text === 'string' ? before + event.delta.text : before;
}

function toErrorMessage(data: unknown): Omit<UnifiedMessage, 'timestamp'> | null {
  const texts = isRecord(data) ? [data.error, data.details] : [data];
  const content = texts.filter((text) => typeof text === 'string' && text !== '').join('\n');
  if (!content) return null;
  const segments = [{ type: 'text' as const, content }];
  return { id: 'error', role: 'system', segments, metadata: { systemSubtype: 'error' } };
}
