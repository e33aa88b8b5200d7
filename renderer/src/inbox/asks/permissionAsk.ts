import type { ReviewItem } from '../../../../shared/types/reviews';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import type { Ask } from '../../asks/ask';
import type { AskOrigin } from './origin';
import { toolCallInWords } from './toolCall';

export interface ToolCall {
  approvalId: string;
  toolName: string;
  input: Record<string, unknown>;
}

/** The tool call that waits behind an item. Some items only tell of a call that was refused long ago. */
export function waitingToolCall({ kind, status, blocking, payload }: ReviewItem): ToolCall | undefined {
  if (kind !== 'permission' || status !== 'pending' || !blocking) return undefined;
  const { approvalId, toolName, toolInput } = payload ?? {};
  if (typeof approvalId !== 'string' || typeof toolName !== 'string') return undefined;
  return { approvalId, toolName, input: isRecord(toolInput) ? toolInput : {} };
}

export interface Decision {
  behavior: 'allow' | 'deny';
  /** The agent reads it. */
  message?: string;
}

const DECISIONS: readonly Decision['behavior'][] = ['allow', 'deny', 'deny'];

export function permissionAsk(
  item: ReviewItem,
  { approvalId, toolName, input }: ToolCall,
  { folder, ...origin }: AskOrigin,
  decide: (approvalId: string, decision: Decision) => Promise<unknown>,
): Ask {
  return {
    ...origin,
    ...toolCallInWords(toolName, input, folder),
    id: item.id,
    since: parseTimestamp(item.created_at).getTime(),
    answers: [
      { label: 'Allow', given: 'Allowed', isConsent: true },
      { label: 'Deny', given: 'Denied' },
      { label: 'Deny and say why', given: 'Denied', words: 'open' },
    ],
    reply: ({ numbers: [number = 2], words }) =>
      decide(approvalId, { behavior: DECISIONS[number - 1] ?? 'deny', ...(words && { message: words }) }),
  };
}
