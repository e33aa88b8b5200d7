/*
 * Shows a session's conversation next to the open tab. What useSessionTabs offers as the chat goes
 * first, then the chat that useChats picks; with neither, nothing is drawn. A chat of messages in
 * a pane gets a small heading, everything else a row of tabs above its sheet.
 */
import { X } from 'lucide-react';
import { useContext } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { performShortcut } from '../actions/keyboard';
import { Chat } from '../chat/Chat';
import { isTerminalChat } from '../chat/panelState';
import { Button } from '../components/basics/Button';
import { Tabs } from '../components/basics/Tabs';
import { ArrangementContext } from '../frame/ArrangementContext';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet } from '../frame/Sheet';
import { AgentTerminalSheet } from '../terminals/laterSheets';
import { useSession } from './sessionStore';
import { useChats } from './useChats';
import { useSessionTabs } from './useSessionTabs';

/**
 * Goes through the shortcut, so the buttons here do the same as the key.
 */
const toggle = () => performShortcut('toggleChat');

/** The session's conversation, beside whatever tab is open. */
export function SessionChat({ place }: { place: Place }) {
  const session = useSession(place.item);
  return session && <Beside session={session} place={place} />;
}

function Beside({ session, place }: { session: Session; place: Place }) {
  const isPane = useContext(ArrangementContext).chat === 'pane';
  const { chat: other } = useSessionTabs(session, place.tab);
  const { chats, chat } = useChats(session.id, place.tab);
  // Stands after the hooks, which have to run in the same order on each drawing.
  if (other) return other;
  if (!chat) return null;
  const isTerminal = isTerminalChat(chat, session);
  const agent = AGENT_PROVIDER_LABELS[session.agentProvider];
  // A terminal chat goes on to the tabs below even in a pane, since this short form holds a Chat
  // and no terminal sheet.
  if (isPane && !isTerminal) {
    return (
      <>
        <h2 className="h4">
          {agent} <span className="grow cut">{session.name}</span>
          <Button look="bare" isSmall icon={X} aria-label="Close the chat" onClick={toggle} />
        </h2>
        <Chat key={chat.id} session={session} panel={chat} />
      </>
    );
  }
  // Opening a tab keeps the rest of the place and changes its tab alone. The chats below carry
  // their id as key, so switching mounts a new one and no state of the former chat is carried
  // over.
  return (
    <>
      <Tabs
        label="Chat"
        tabs={chats.map(({ id, title }) => ({ id, name: title, note: agent }))}
        openId={chat.id}
        onOpen={(tab) => goTo({ ...place, tab })}
      >
        <Button look="bare" isSmall keys="toggleChat" onClick={toggle}>
          Back into a tab
        </Button>
      </Tabs>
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
