import { isRecord } from '../../../../../../shared/utils/isRecord';
import { promptText, type TranscriptEvent } from './normalizeTranscriptLine';

/** Commands that the terminal carries out by itself are noted in the words of a prompt. */
const OWN_COMMAND = /^<(local-)?command-/;
const INTERRUPTION = '[Request interrupted by user';

/**
 * Whether the event shows that a turn begins or ends. Keystrokes do not tell of messages that waited in the terminal
 * for the end of the turn before, and no hook tells of a turn that the user has cut short.
 */
export function turnSignOf(event: TranscriptEvent): 'begin' | 'end' | undefined {
  const text = promptText(event);
  if (text === undefined || OWN_COMMAND.test(text)) return undefined;
  return text.startsWith(INTERRUPTION) ? 'end' : 'begin';
}

/** The tool calls whose results the event brings. */
export function answeredToolCalls({ type, message }: TranscriptEvent): unknown[] {
  if (type !== 'user') return [];
  return message.content.filter(isRecord).map((block) => block['tool_use_id']);
}
