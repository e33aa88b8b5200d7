/**
 * A conversation with an agent, and the field in which the person writes to it.
 *
 * transcript.ts reads a chat and follows it. foldTurn.ts makes rows of what was said and done, deeds.ts and
 * workInWords.ts put tool calls into words, and Conversation.tsx draws as many rows as one sees.
 * useOutbox.ts has what is on its way to the agent, and Dock.tsx draws that.
 */
import { type ReactNode, useCallback, useRef } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import type { Ask } from '../asks/ask';
import { Quiet } from '../components/states/Quiet';
import { useProject } from '../projects/projects';
import { RUN_TAB } from '../runs/place';
import { Conversation } from './Conversation';
import { Dock } from './Dock';
import { isAtWork } from './panelState';

interface ChatProps {
  session: Session;
  panel: ToolPanel;
}

/** A conversation and where one writes in it. Fills a sheet or a pane. */
export function Chat({ session, panel }: ChatProps): ReactNode {
  const toEnd = useRef(() => {});
  const isAskedHere = useCallback(
    ({ place, tab }: Ask) => place.view === 'session' && place.item === session.id && tab !== RUN_TAB,
    [session.id],
  );
  return (
    <>
      <Conversation
        talkId={panel.id}
        isWorking={isAtWork(panel)}
        isAskedHere={isAskedHere}
        agent={AGENT_PROVIDER_LABELS[session.agentProvider]}
        sessionId={session.id}
        toEnd={toEnd}
      >
        <Welcome session={session} />
      </Conversation>
      <Dock session={session} panel={panel} onSend={() => toEnd.current()} />
    </>
  );
}

function Welcome({ session }: { session: Session }) {
  const { projectId, agentProvider, inPlace, isMainRepo, homeIdeaId } = session;
  const project = useProject(projectId)?.name ?? 'the project';
  if (homeIdeaId) {
    return (
      <Quiet
        title="Talk the idea through"
        about={`${AGENT_PROVIDER_LABELS[agentProvider]} asks about what is open, and writes down what you settle.`}
      />
    );
  }
  return (
    <Quiet
      title={`What should ${AGENT_PROVIDER_LABELS[agentProvider]} do?`}
      about={
        inPlace || isMainRepo
          ? `It works in ${project} itself, on the files that you have open.`
          : `It works in a copy of ${project}. Your own files stay as they are.`
      }
    />
  );
}
