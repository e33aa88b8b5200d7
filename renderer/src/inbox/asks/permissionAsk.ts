import type { ReviewItem } from '../../../../shared/types/reviews';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parseTimestamp } from '../../../../shared/utils/timestamps';
import type { Ask, AskAnswer } from '../../asks/ask';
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

/** Every call has these. What a number means never changes, so that nobody allows what they meant to deny. */
const ANSWERS: readonly (AskAnswer & Pick<Decision, 'behavior'>)[] = [
  { label: 'Allow', given: 'Allowed', isConsent: true, behavior: 'allow' },
  { label: 'Deny', given: 'Denied', behavior: 'deny' },
  { label: 'Deny and say why', given: 'Denied', words: 'open', behavior: 'deny' },
];

const ASK_LESS: AskAnswer = {
  label: 'Allow, and ask less',
  given: 'Allowed. It asks less now',
  about: 'It then reads and edits by itself. Commands still ask.',
  isConsent: true,
};

interface PermissionReplies {
  decide: (approvalId: string, decision: Decision) => Promise<unknown>;
  askLess: (sessionId: string) => Promise<unknown>;
}

export function permissionAsk(
  item: ReviewItem,
  { approvalId, toolName, input }: ToolCall,
  { folder, asksFirst, ...origin }: AskOrigin,
  { decide, askLess }: PermissionReplies,
): Ask {
  return {
    ...origin,
    ...toolCallInWords(toolName, input, folder),
    id: item.id,
    since: parseTimestamp(item.created_at).getTime(),
    answers: asksFirst ? [...ANSWERS, ASK_LESS] : ANSWERS,
    reply: async ({ numbers: [number = 2], words }) => {
      const answer = ANSWERS[number - 1];
      if (!answer && asksFirst) await askLess(asksFirst); // before the agent goes on to its next call
      const behavior = answer?.behavior ?? 'allow';
      await decide(approvalId, { behavior, ...(words && { message: words }) });
    },
  };
}
