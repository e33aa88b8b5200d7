import { useContext } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import { Chat } from '../chat/Chat';
import { Tabs } from '../components/basics/Tabs';
import { ArrangementContext } from '../frame/ArrangementContext';
import type { Place } from '../frame/place';
import { Sheet } from '../frame/Sheet';
import { usePanels } from './panels';
import { useSession } from './sessionStore';
import { chooseTab, tabsOf } from './tabs';

/** The session's conversation, beside whatever tab is open. */
export function SessionChat({ place }: { place: Place }) {
  const isPane = useContext(ArrangementContext).chat === 'pane';
  const session = useSession(place.item);
  const panels = usePanels(place.item ?? '').data ?? [];
  const chats = panels.filter(({ type }) => type === 'claude');
  const open = chooseTab(tabsOf(chats, []), place.tab);
  if (!session || !open || !('panel' in open)) return null;
  const chat = <Chat key={open.id} session={session} panel={open.panel} />;
  if (isPane) return chat;
  return (
    <>
      <Tabs
        label="Chat"
        tabs={[{ id: open.id, name: open.name, note: AGENT_PROVIDER_LABELS[session.agentProvider] }]}
        openId={open.id}
        onOpen={() => {}}
      />
      <Sheet>{chat}</Sheet>
    </>
  );
}
