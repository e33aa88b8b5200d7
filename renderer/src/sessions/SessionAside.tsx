/*
 * Fills the space beside a session's sheet with the aside of the open tab, or else with the
 * session's facts, and adds the plan of the chat where it fits. The plan is read from the
 * transcript, not from the session, so it follows the agent while it works.
 */
import { useContext } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { isTerminalChat } from '../chat/panelState';
import { transcriptOf, useTranscript } from '../chat/useTranscript';
import { Line } from '../components/basics/Line';
import { ArrangementContext } from '../frame/ArrangementContext';
import type { Place } from '../frame/place';
import { SessionFacts } from './SessionFacts';
import { useSession } from './sessionStore';
import { useChats } from './useChats';
import { useSessionTabs } from './useSessionTabs';

/** What is known about the session, or what belongs to its open tab. */
export function SessionAside({ place }: { place: Place }) {
  const session = useSession(place.item);
  return session && <BesideTab session={session} tab={place.tab} />;
}

function BesideTab({ session, tab }: { session: Session; tab: string | undefined }) {
  const { open } = useSessionTabs(session, tab);
  const { chat } = useChats(session.id, tab);
  const isChatBeside = useContext(ArrangementContext).chat !== undefined;
  // A chat in a terminal gets no plan. The key gives another chat a fresh Plan instead of reusing
  // the old one.
  const plan = chat && !isTerminalChat(chat, session) && <Plan key={chat.id} chat={chat} />;
  // Without an aside the plan stands above the facts. With one it comes below, and just when the
  // arrangement has a chat beside the tab.
  if (!open?.aside) {
    return (
      <>
        {plan}
        <SessionFacts session={session} />
      </>
    );
  }
  return (
    <>
      {open.aside}
      {isChatBeside && plan}
    </>
  );
}

const MARKS = { done: 'done', current: 'run', open: 'wait' } as const;

function Plan({ chat }: { chat: ToolPanel }) {
  useTranscript(chat.id); // draws anew when the agent goes on
  const steps = transcriptOf(chat.id).plan();
  if (steps.length === 0) return null;
  // Counts the steps that are done; the current one is not among them, so three steps as done,
  // current and open read "1 of 3".
  const done = steps.filter(({ state }) => state === 'done').length;
  return (
    <section>
      <h2 className="h4">
        Plan{' '}
        <span className="grow">
          {done} of {steps.length}
        </span>
      </h2>
      {steps.map(({ id, text, state }) => (
        <Line key={id} mark={MARKS[state]} isOver={state === 'done'} isCurrent={state === 'current'}>
          {text}
        </Line>
      ))}
    </section>
  );
}
