/**
 * What Claude Code keeps of a conversation, in the words of its structured output. Only messages and the ends of
 * turns are of use; everything else on the lines is the agent's own bookkeeping.
 */
import { isRecord } from '../../../../../../shared/utils/isRecord';

type Line = Record<string, unknown>;

export interface TranscriptEvent {
  type: 'assistant' | 'user';
  message: { role: 'assistant' | 'user'; content: unknown[]; [field: string]: unknown };
  session_id?: string;
  uuid?: string;
}

export type TurnEndMarker = 'stop_hook_summary' | 'turn_duration';

export type TranscriptLineResult =
  { kind: 'panel'; event: TranscriptEvent } | { kind: 'turn-end'; marker: TurnEndMarker } | { kind: 'drop' };

const DROP: TranscriptLineResult = { kind: 'drop' };
/** Stands in for the id of a prompt whose line has none. */
const PROMPT_WITHOUT_ID = 'transcript-user-text';

/** Never throws, whatever the line holds. */
export function normalizeTranscriptLine(line: unknown): TranscriptLineResult {
  if (!isRecord(line)) return DROP;
  if (line['type'] === 'system') {
    const marker = line['subtype'];
    return marker === 'stop_hook_summary' || marker === 'turn_duration' ? { kind: 'turn-end', marker } : DROP;
  }
  if (!isRecord(line['message'])) return DROP;
  const event =
    line['type'] === 'assistant'
      ? mapAssistant(line, line['message'])
      : line['type'] === 'user'
        ? mapUser(line, line['message'])
        : undefined;
  return event ? { kind: 'panel', event } : DROP;
}

/** What a person, or the agent itself, has said to begin a turn; undefined for the results of tools. */
export function promptText({ type, message, uuid = PROMPT_WITHOUT_ID }: TranscriptEvent): string | undefined {
  const [block] = message.content;
  if (type !== 'user' || !isRecord(block)) return undefined;
  const text = block['tool_use_id'] === uuid ? block['content'] : block['text'];
  return typeof text === 'string' ? text : undefined;
}

function mapAssistant(line: Line, message: Line): TranscriptEvent | undefined {
  const { id, model, content, usage } = message;
  if (typeof id !== 'string' || typeof model !== 'string' || !Array.isArray(content)) return undefined;
  return {
    type: 'assistant',
    message: {
      id,
      model,
      role: 'assistant',
      content,
      ...(isRecord(usage) && { usage }),
      ...('stop_reason' in message && { stop_reason: message['stop_reason'] }),
      ...('stop_sequence' in message && { stop_sequence: message['stop_sequence'] }),
    },
    ...identityOf(line),
  };
}

function mapUser(line: Line, { content }: Line): TranscriptEvent | undefined {
  const blocks = typeof content === 'string' ? [wrapPrompt(line, content)] : content;
  if (!Array.isArray(blocks)) return undefined;
  return { type: 'user', message: { role: 'user', content: blocks }, ...identityOf(line) };
}

/** The structured output knows no typed prompts, only results of tools. This way the text is kept all the same. */
function wrapPrompt(line: Line, content: string): object {
  return { type: 'tool_result', tool_use_id: identityOf(line).uuid ?? PROMPT_WITHOUT_ID, content };
}

function identityOf(line: Line): Pick<TranscriptEvent, 'session_id' | 'uuid'> {
  const sessionId = [line['session_id'], line['sessionId']].find((id) => typeof id === 'string');
  const uuid = line['uuid'];
  return {
    ...(typeof sessionId === 'string' && { session_id: sessionId }),
    ...(typeof uuid === 'string' && { uuid }),
  };
}
