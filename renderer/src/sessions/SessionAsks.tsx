/*
 * Gathers what sessions want of the person and hands it to the shared asks as one list; it draws
 * nothing itself. Questions need both the session and its row on the board, while failures and
 * terminal prompts come from the session alone. Every ask brings its own reply, which sends,
 * dismisses, opens or stops something. Beside that, the end of a turn is announced.
 */
import { queryOptions } from '@tanstack/react-query';
import { useEffect, useMemo, useRef } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import type { QuickSessionRow } from '../../../shared/types/sessionSummary';
import { type Ask, placeToRead } from '../asks/ask';
import { useAskSource } from '../asks/useAsks';
import { firstChat, GO_ON, sendToSession, sendTyped } from '../chat/sending';
import { fromPush } from '../data/liveFeed';
import { mainProcess } from '../data/mainProcess';
import { pushes, requests } from '../data/requests';
import { useLiveQuery } from '../data/useLiveQuery';
import { announce } from '../frame/announcements';
import { goTo } from '../frame/journey';
import { failureInWords } from './failure';
import { isBusy } from './railGroups';
import { screenAskId } from './screenAskId';
import { useSessions } from './sessionStore';
import { CHAT_TAB } from './useChats';

const boardQuery = queryOptions({
  queryKey: ['quickSessions'],
  queryFn: () => mainProcess.sessions.listQuick.query({}),
});

/** Nobody asks anything in passing while it works. */
const hearOfRest = fromPush<Session>((tell) => [
  pushes.sessions.onUpdated((session) => !isBusy(session) && tell(session)),
]);

/** What resting sessions want of the person: an answer that the agent asked for in passing, or help after a failure. */
export function SessionAsks() {
  const sessions = useSessions();
  const { data: board } = useLiveQuery(boardQuery, hearOfRest);
  // The list is memoised, so it stays the same object until the sessions or the board change.
  useAskSource(
    'sessions',
    useMemo(() => {
      const byId = new Map(sessions?.map((session) => [session.id, session]));
      const questions = (board ?? []).flatMap((row) => {
        const session = byId.get(row.id);
        // The board may lag behind the sessions. A row whose session is unknown or already busy
        // again is left out, though it still holds a question.
        return session && row.waitingOn && !isBusy(session) ? questionAsk(session, row, row.waitingOn) : [];
      });
      const failures = (sessions ?? []).filter(({ status }) => status === 'error').map(failureAsk);
      const onScreens = (sessions ?? [])
        .filter(({ status, substrate }) => status === 'waiting' && substrate === 'interactive')
        .map(screenAsk);
      return [...questions, ...failures, ...onScreens];
    }, [sessions, board]),
  );
  useFinishedWork(sessions);
  return null;
}

/**
 * Shared by the three kinds of ask, so they lead to the same place: the chat tab of their session.
 */
const originOf = ({ id, name, agentProvider }: Session) => ({
  place: { view: 'session', item: id },
  tab: CHAT_TAB,
  title: name,
  asker: AGENT_PROVIDER_LABELS[agentProvider],
});

const questionAsk = (session: Session, { idleSince }: QuickSessionRow, question: string): Ask => ({
  ...originOf(session),
  // The same question may come again after the next turn.
  id: `question:${session.id}:${idleSince}:${question}`,
  question,
  since: Date.parse(idleSince),
  answers: [
    { label: 'Answer', given: 'Answered', words: 'open' },
    { label: 'Not now', given: 'Put aside' },
  ],
  // Words go to the session's first chat as if typed there. "Not now" brings none, and the
  // question is dismissed in the main process.
  reply: async ({ words }) =>
    words
      ? sendTyped(await firstChat(session.id), words)
      : mainProcess.sessions.dismissAsk.mutate({ sessionId: session.id }),
});

/** Only the agent's own screen tells what it asks, and takes the answer. */
const screenAsk = (session: Session): Ask => {
  const origin = originOf(session);
  return {
    ...origin,
    id: screenAskId(session.id),
    question: `${origin.asker} asks something in its terminal`,
    since: Date.parse(session.lastActivity),
    answers: [{ label: 'Go there', given: 'Opened', leavesOpen: true }],
    // The reply just leads to the terminal. The ask stays open, as leavesOpen says, until the
    // session no longer waits.
    reply: async () => goTo(placeToRead(origin)),
  };
};

/**
 * The last activity is part of the id, so a later failure of the same session is a new ask and not
 * one already answered.
 */
const failureAsk = (session: Session): Ask => ({
  ...originOf(session),
  id: `failure:${session.id}:${session.lastActivity}`,
  ...failureInWords(
    AGENT_PROVIDER_LABELS[session.agentProvider],
    session.error,
    Date.parse(session.lastActivity),
  ),
  since: Date.parse(session.lastActivity),
  answers: [
    { label: 'Try again', given: 'Trying again' },
    { label: 'Leave it', given: 'Left as it is' },
  ],
  // Answers are numbered from 1 in the order above: 1 tries again, and whatever else comes stops
  // the session.
  reply: ({ numbers: [number] }) => (number === 1 ? tryAgain(session) : requests.sessions.stop(session.id)),
});

/** An agent in its terminal would begin a new conversation with the message, and know nothing of this one. */
async function tryAgain(session: Session): Promise<unknown> {
  if (session.substrate !== 'interactive') return sendToSession(session, GO_ON);
  // The person is led to the terminal first, then the conversation is resumed there.
  goTo(placeToRead(originOf(session)));
  return requests.sessions.resumeInteractive(session.id);
}

/** Read out once, when a turn is over; what streams in before that is not. */
function useFinishedWork(sessions: readonly Session[] | undefined): void {
  // Kept in a ref, because it is a memory of the last look and must not cause another drawing.
  const busy = useRef<ReadonlySet<string>>(new Set());
  useEffect(() => {
    // Compared with the previous set before that is replaced below; the other way round nothing
    // would ever count as finished. If Ada and Bob were busy and now only Bob is, this holds Ada.
    // On the first look the set is empty, so sessions already at rest are not read out, and one
    // that has vanished is not either.
    const finished = (sessions ?? []).filter((session) => busy.current.has(session.id) && !isBusy(session));
    busy.current = new Set((sessions ?? []).filter(isBusy).map(({ id }) => id));
    if (finished.length > 0) announce(`Finished: ${finished.map(({ name }) => name).join(', ')}`);
  }, [sessions]);
}
