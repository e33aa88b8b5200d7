import { useContext } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import { Chat } from '../chat/Chat';
import { isTerminalChat } from '../chat/panelState';
import { Tabs } from '../components/basics/Tabs';
import { ArrangementContext } from '../frame/ArrangementContext';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet } from '../frame/Sheet';
import { AgentTerminalSheet } from '../terminals/AgentTerminalSheet';
import { useSession } from './sessionStore';
import { useSessionTabs } from './useSessionTabs';

/** The session's conversation, beside whatever tab is open. */
export function SessionChat({ place }: { place: Place }) {
  const isPane = useContext(ArrangementContext).chat === 'pane';
  const session = useSession(place.item);
  const { chats, chat } = useSessionTabs(place.item ?? '', place.tab);
  if (!session || !chat) return null;
  const isTerminal = isTerminalChat(chat, session);
  if (isPane && !isTerminal) return <Chat key={chat.id} session={session} panel={chat} />;
  const note = AGENT_PROVIDER_LABELS[session.agentProvider];
  return (
    <>
      <Tabs
        label="Chat"
        tabs={chats.map(({ id, title }) => ({ id, name: title, note }))}
        openId={chat.id}
        onOpen={(tab) => goTo({ ...place, tab })}
      />
      {isTerminal ? (
        <AgentTerminalSheet key={chat.id} session={session} panel={chat} />
      ) : (
        <Sheet>
          <Chat key={chat.id} session={session} panel={chat} />
        </Sheet>
      )}
    </>
  );
}
