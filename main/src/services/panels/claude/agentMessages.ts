/** What the lane reads in the agent's messages. They come from another program, so nothing in them is certain. */
import { reasonOfFailure } from '../../../../../shared/streamParser';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { errorMessage } from '../../../utils/errorMessage';
import { isJSONMessage } from '../../chats/sessionOutput';
import type { MessageId } from './streamingPromptInput';

export const SESSION_ERROR_FALLBACK = 'The agent session ended with an error.';

/** The end of one turn inside the agent process, which may or may not be the end of ours. */
export interface AgentResult {
  isError: boolean;
  /** Neither an answer nor a mistake of the agent: its budget of turns is used up. */
  isOutOfTurns: boolean;
  /** The final answer; null without one. */
  answer: string | null;
  /** The final answer, or what went wrong; "" without either. */
  text: string;
  /** The messages that this turn has answered; undefined from agents that do not say. */
  answered?: MessageId[];
  /** True when the agent began the turn by itself, for a background task that has ended. */
  isAgentsOwn: boolean;
  /** True when the turn was cut short for a message that is next in line. */
  isCutShort: boolean;
}

export function readResult(message: unknown): AgentResult | null {
  if (!isRecord(message) || message['type'] !== 'result') return null;
  const { subtype, result, errors, origin, terminal_reason, queued_turn_count } = message;
  const answered = message['user_message_uuids'] ?? [message['user_message_uuid']];
  const ids = Array.isArray(answered) ? answered.filter((id) => typeof id === 'string') : [];
  const isError = message['is_error'] === true;
  const reasons = Array.isArray(errors) ? errors.map(textOf).filter(Boolean) : [];
  return {
    isError,
    isOutOfTurns: subtype === 'error_max_turns',
    answer: textOf(result) || null,
    text: isError ? reasonOfFailure(textOf(result), reasons) : textOf(result) || reasons.join('\n'),
    answered: ids.length > 0 ? (ids as MessageId[]) : undefined,
    isAgentsOwn: isRecord(origin) && textOf(origin['kind']) !== '' && origin['kind'] !== 'human',
    isCutShort: textOf(terminal_reason).startsWith('aborted') && Number(queued_turn_count) > 0,
  };
}

/** The text of a turn that ended in an error; null for every other message. */
export function resultErrorText(message: unknown): string | null {
  const result = readResult(message);
  return result?.isError ? result.text || SESSION_ERROR_FALLBACK : null;
}

export function isInit(message: unknown): message is Record<string, unknown> {
  return isRecord(message) && message['type'] === 'system' && message['subtype'] === 'init';
}

/** A few letters of a message on its way. The whole message follows. */
export function isPiece(message: unknown): boolean {
  return isRecord(message) && message['type'] === 'stream_event';
}

/** The agent's own id of the conversation, which its first message tells. */
export function conversationIdOf(message: unknown): string | null {
  return (isInit(message) && textOf(message['session_id'])) || null;
}

/** The agent has nothing left of the conversation it was to go on with. It keeps them for a month or so. */
export function isConversationGone({ isError, text }: AgentResult): boolean {
  return isError && text.includes('No conversation found with session ID');
}

/** Says in plain words why an agent has ended without a result, where the reason is known. */
export function explainCrash(error: unknown): unknown {
  // The SDK passes options to the executable that older ones do not know.
  if (!errorMessage(error).includes("unknown option '--")) return error;
  const advice = 'Update it with "claude update".';
  return new Error(`This version of Claude Code is too old for Halvoran. ${advice}`, { cause: error });
}

/** The result that an agent would have sent if it had not crashed. */
export function resultOfCrash(error: unknown, duration_ms: number): Record<string, unknown> {
  const subtype = 'error_during_execution';
  return {
    type: 'result',
    subtype,
    is_error: true,
    duration_ms,
    num_turns: 0,
    errors: [errorMessage(error)],
  };
}

/** Progress that nobody reads, some of it several times a second. */
export function isProgressNoise(message: unknown): boolean {
  if (!isRecord(message)) return false;
  const { type, subtype } = message;
  if (type === 'command_lifecycle') return true;
  // It asks its model before everything that it says.
  return type === 'system' && (NOISY_SUBTYPES.has(textOf(subtype)) || message['status'] === 'requesting');
}

/** The model's service does not answer, and the agent asks again. People want to know why nothing happens. */
export const isRetryNotice = (message: unknown): boolean => isJSONMessage(message, 'system', 'api_retry');

const NOISY_SUBTYPES = new Set(['thinking_tokens', 'task_progress', 'background_tasks_changed', 'api_retry']);

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
