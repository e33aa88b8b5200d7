/** Reads what agents put out: the stored pieces, and what is said in them. */
import { MessageProjection, projectOutput, toStreamEvent } from '../../../../shared/streamParser';
import type { SessionOutputRecord, SessionOutputType } from '../../../../shared/types/session';
import type { UnifiedMessage } from '../../../../shared/types/unifiedMessage';
import { isRecord } from '../../../../shared/utils/isRecord';
import type { ConversationMessage, SessionOutput } from '../../database';
import { parseTimestamp } from '../../utils/timestamps';

export function toOutputRecord(row: SessionOutput): SessionOutputRecord {
  return {
    sessionId: row.session_id ?? '',
    ...(row.panel_id && { panelId: row.panel_id }),
    type: row.type as SessionOutputType,
    data: row.type === 'json' || row.type === 'error' ? parseJson(row.data) : row.data,
    timestamp: parseTimestamp(row.timestamp),
  };
}

/** Text stays as it is; everything else becomes JSON. */
export function toStoredData(data: unknown): string {
  return typeof data === 'string' ? data : (JSON.stringify(data) ?? '');
}

export function isJSONMessage(
  data: unknown,
  type?: string,
  subtype?: string,
): data is Record<string, unknown> {
  if (!isRecord(data) || typeof data.type !== 'string') return false;
  if (type !== undefined && data.type !== type) return false;
  return subtype === undefined || data.subtype === subtype;
}

export interface SpokenText {
  role: ConversationMessage['message_type'];
  text: string;
}

const SPEAKING = ['user', 'assistant', 'agent_message'];

/**
 * What a message of an agent's stream adds to the conversation. Tool calls, the words of sub-agents and what the
 * agent tool itself puts in add nothing.
 */
export function spokenText(data: unknown): SpokenText | undefined {
  if (!isJSONMessage(data) || !SPEAKING.includes(data.type as string)) return undefined;
  const message = new MessageProjection('').project(toStreamEvent(data));
  if (!message || message.role === 'system') return undefined;
  const texts = message.segments.map((segment) => (segment.type === 'text' ? segment.content : ''));
  const text = texts.filter(Boolean).join('\n\n');
  return text ? { role: message.role, text } : undefined;
}

/** A chat's stored pieces as its transcript. What a terminal or a log would show has no place in it. */
export function projectStoredOutputs(
  panelId: string,
  outputs: readonly SessionOutputRecord[],
): UnifiedMessage[] {
  const projection = new MessageProjection(panelId);
  return outputs.flatMap((output, index) => {
    const message = projectOutput(projection, output);
    return message ? { ...message, id: output.type === 'error' ? `error_${index}` : message.id } : [];
  });
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
