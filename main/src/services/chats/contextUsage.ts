import type { SessionOutputRecord } from '../../../../shared/types/session';
import { isRecord } from '../../../../shared/utils/isRecord';
import { primaryModelContextWindow } from '../../../../shared/utils/primaryModelUsage';
import { formatContextTokens } from '../../utils/contextTokens';
import { isJSONMessage } from './sessionOutput';

/**
 * How full an agent's context is, such as "76k/200k tokens (38%)", by what it has put out lately. Undefined while
 * that does not tell.
 */
export function describeContextUsage(outputs: readonly SessionOutputRecord[]): string | undefined {
  const messages = outputs.map(({ data }) => data);
  const used = messages.map(promptTokens).findLast(Boolean);
  const window = messages.map(contextWindow).findLast(Boolean);
  if (!used || !window) return undefined;
  const percent = Math.round((used / window) * 100);
  return `${formatContextTokens(used)}/${formatContextTokens(window)} tokens (${percent}%)`;
}

/** What the model was last sent. The counts of a result do not say it: they add up all that a turn has sent. */
function promptTokens(message: unknown): number | undefined {
  if (isJSONMessage(message, 'result')) return toldContext(message)?.used;
  if (!isJSONMessage(message, 'assistant') || message.parent_tool_use_id) return undefined; // a sub-agent's own
  const usage = isRecord(message.message) && message.message.usage;
  if (!isRecord(usage)) return undefined;
  const counts = [usage.input_tokens, usage.cache_read_input_tokens, usage.cache_creation_input_tokens];
  return counts.reduce<number>((sum, count) => sum + (typeof count === 'number' ? count : 0), 0);
}

function contextWindow(message: unknown): number | null | undefined {
  if (isJSONMessage(message, 'result')) {
    return toldContext(message)?.window ?? primaryModelContextWindow(message.modelUsage);
  }
  if (!isJSONMessage(message, 'system', 'init')) return undefined;
  return typeof message.context_window === 'number' ? message.context_window : undefined;
}

/** Some agents say both with the end of a turn. */
function toldContext({ context }: Record<string, unknown>): { used: number; window: number } | undefined {
  if (!isRecord(context)) return undefined;
  const { used, window } = context;
  return typeof used === 'number' && typeof window === 'number' ? { used, window } : undefined;
}
