import type { ToolPanel } from '../../../shared/types/panels';
import { usePanels } from './panels';

/** Names the conversation in a place, whichever chat that is. */
export const CHAT_TAB = 'chat';

interface Chats {
  chats: readonly ToolPanel[];
  /** The one that `wanted` names, or the one that was open last. */
  chat: ToolPanel | undefined;
  /** All panels of the session. */
  query: ReturnType<typeof usePanels>;
}

export function useChats(sessionId: string, wanted?: string): Chats {
  const query = usePanels(sessionId);
  const chats = (query.data ?? []).filter(({ type }) => type === 'claude');
  const chat = chats.find(({ id }) => id === wanted) ?? chats.find(({ state }) => state.isActive) ?? chats[0];
  return { chats, chat, query };
}
