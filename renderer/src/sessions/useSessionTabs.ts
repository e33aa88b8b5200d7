import { useContext } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import { ArrangementContext } from '../frame/ArrangementContext';
import { FeaturesContext } from '../frame/FeaturesContext';
import { usePanels } from './panels';
import { CHAT_TAB, chooseTab, type OpenTab, tabsOf } from './tabs';

interface SessionTabs {
  /** Those in the strip. While the chat has a place of its own, it is not among them. */
  tabs: readonly OpenTab[];
  open: OpenTab | undefined;
  chats: readonly ToolPanel[];
  /** The open one, or the one that was open last. */
  chat: ToolPanel | undefined;
  query: ReturnType<typeof usePanels>;
}

/** The tabs of a session, with the one that `wanted` names open. */
export function useSessionTabs(sessionId: string, wanted: string | undefined): SessionTabs {
  const query = usePanels(sessionId);
  const views = useContext(FeaturesContext).flatMap(({ sessionTabs = [] }) => sessionTabs);
  const isChatBeside = useContext(ArrangementContext).chat !== undefined;
  const panels = query.data ?? [];
  const chats = panels.filter(({ type }) => type === 'claude');
  const tabs = tabsOf(isChatBeside ? panels.filter((panel) => !chats.includes(panel)) : panels, views);
  const chat = chats.find(({ id }) => id === wanted) ?? chats.find(({ state }) => state.isActive) ?? chats[0];
  // Until the chat of a new session is there, no other tab takes its place.
  const asked = wanted === CHAT_TAB ? chat?.id : wanted;
  const open = chats.length > 0 ? chooseTab(tabs, asked) : tabs.find(({ id }) => id === asked);
  return { tabs, open, chats, chat, query };
}
