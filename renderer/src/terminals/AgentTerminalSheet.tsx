/*
 * Shows an agent's live terminal, or a closed state with a button to open it again. A query tells
 * whether the agent's process runs and whether its folder still exists, and the sheet picks what
 * to draw from that and the session's status. While the terminal is closed, the sheet listens on
 * its output channel and asks the query again at each message, which is how it notices that the
 * agent is back.
 */
import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useContext, useEffect, useMemo } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { InteractiveResumeState } from '../../../shared/types/conversation';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { useAskDesk } from '../asks/useAsks';
import { ChatChoices } from '../chat/ChatChoices';
import { OwnWorkflows } from '../chat/OwnWorkflows';
import { Button } from '../components/basics/Button';
import { Quiet } from '../components/states/Quiet';
import { Strip } from '../components/states/Strip';
import { requests } from '../data/requests';
import { PaceContext } from '../data/store';
import { Sheet } from '../frame/Sheet';
import { attempt } from '../overlays/toastMessages';
import { screenAskId } from '../sessions/screenAskId';
import { TerminalScreen } from './TerminalScreen';
import { agentTerminalOf } from './terminalSource';

interface AgentTerminalProps {
  session: Session;
  panel: ToolPanel;
  head?: ReactNode;
}

/** An agent in its own terminal, or the way to open it again. */
export function AgentTerminalSheet({ session, panel, head }: AgentTerminalProps) {
  const name = AGENT_PROVIDER_LABELS[session.agentProvider];
  // Kept between renders, because TerminalScreen builds a new terminal whenever it is given
  // another source.
  const source = useMemo(() => agentTerminalOf(panel.id), [panel.id]);
  const isVisible = useContext(PaceContext) === 'frame';
  // The status is part of the key, so a change of status asks again. Until the new answer comes,
  // the one before it stands in, and the sheet does not jump back to its unanswered state.
  const { data: terminal, refetch } = useQuery({
    queryKey: ['agentTerminal', panel.id, session.status],
    queryFn: () => requests.sessions.getInteractiveResumeState(session.id, panel.id),
    placeholderData: (before) => before,
  });
  const open = () => attempt(() => requests.sessions.resumeInteractive(session.id, panel.id));
  // Before the first answer this is false, so the terminal is drawn and not the closed state.
  const isClosed = terminal?.replRunning === false;
  // Listens only while the terminal is closed. Once an answer says that it runs, `isClosed`
  // changes and the cleanup ends the listening.
  useEffect(() => {
    if (!isClosed) return;
    // Whoever opens it is answered before its agent is there.
    const stop = window.desktopBridge.on(source.channel, () => void refetch());
    void refetch(); // it may have begun to print before anybody listened
    return stop;
  }, [isClosed, source, refetch]);
  useAnswersOnScreen(session.id, isVisible);
  // What Claude has printed is not kept.
  const hasLastWords = isClosed && session.status === 'error' && session.agentProvider !== 'claude';
  // Without an answer, or when the worktree is gone, this is not a button, and the choices below,
  // which depend on it, are left out too.
  const reopen = terminal?.worktreeExists && <Button onClick={() => open()}>Open it</Button>;
  const failure = (
    <Strip mark="fail" action={reopen}>
      {name} has ended with an error.
    </Strip>
  );
  return (
    <Sheet head={head} foot={hasLastWords && failure}>
      <OwnWorkflows ownerId={session.id} />
      {isClosed && !hasLastWords ? (
        <Quiet title={`${name}'s terminal is closed`} about={whatComesNext(session, terminal)}>
          {reopen}
          {/* It takes them when it starts, and not in between. */}
          {reopen && session.agentProvider === 'claude' && <ChatChoices session={session} panel={panel} />}
        </Quiet>
      ) : (
        <TerminalScreen label={name} source={source} />
      )}
    </Sheet>
  );
}

/** Whoever sees the agent's screen needs nobody to lead them there. */
function useAnswersOnScreen(sessionId: string, isVisible: boolean): void {
  const desk = useAskDesk();
  // What `showAnswers` returns serves as the cleanup, so it ends when the sheet is hidden, removed
  // or given another session.
  useEffect(
    () => (isVisible ? desk.showAnswers(screenAskId(sessionId), 'sheet') : undefined),
    [desk, sessionId, isVisible],
  );
}

function whatComesNext({ agentProvider }: Session, terminal: InteractiveResumeState): string {
  if (!terminal.worktreeExists) return 'The folder in which it worked is gone.';
  // A missing conversation id means a new conversation, except for the two agents named here: a
  // 'claude' session with null begins anew, a 'pi' session with null goes on.
  const goesOn = terminal.claudeSessionId !== null || agentProvider === 'omp' || agentProvider === 'pi';
  return goesOn ? 'The conversation goes on where it was.' : 'A new conversation begins.';
}
