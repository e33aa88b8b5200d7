import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useMemo } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { OwnWorkflows } from '../chat/OwnWorkflows';
import { Button } from '../components/basics/Button';
import { Quiet } from '../components/states/Quiet';
import { requests } from '../data/requests';
import { Sheet } from '../frame/Sheet';
import { attempt } from '../overlays/toastMessages';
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
  const source = useMemo(() => agentTerminalOf(panel.id), [panel.id]);
  const { data: terminal, refetch } = useQuery({
    queryKey: ['agentTerminal', panel.id, session.status],
    queryFn: () => requests.sessions.getInteractiveResumeState(session.id, panel.id),
    placeholderData: (before) => before,
  });
  const open = () =>
    attempt(async () => {
      await requests.sessions.resumeInteractive(session.id, panel.id);
      for (let looks = 0; looks < 20; looks++) {
        if ((await refetch()).data?.replRunning) return;
        await new Promise((resolve) => setTimeout(resolve, 250));
      }
    });
  // Only Claude can tell.
  const isClosed = session.agentProvider === 'claude' && terminal?.replRunning === false;
  return (
    <Sheet head={head}>
      <OwnWorkflows ownerId={session.id} />
      {isClosed ? (
        <Quiet
          title={`${name}'s terminal is closed`}
          about={
            terminal.worktreeExists
              ? terminal.claudeSessionId
                ? 'The conversation goes on where it was.'
                : 'A new conversation begins.'
              : 'The folder in which it worked is gone.'
          }
        >
          {terminal.worktreeExists && <Button onClick={() => void open()}>Open it</Button>}
        </Quiet>
      ) : (
        <TerminalScreen label={name} source={source} />
      )}
    </Sheet>
  );
}
