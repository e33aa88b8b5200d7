/*
 * Lays out the view of outside agents: a head with the button to connect one, and beneath it
 * either a notice that they are switched off or the agents themselves. Agents loads the list,
 * settles which one is open and hands it to the thread and the connection side.
 */
import { Plus } from 'lucide-react';
import { Button } from '../components/basics/Button';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { openSettings } from '../settings/sought';
import { AgentList } from './AgentList';
import { useAgentsStatus, useOutsideAgents } from './agentsData';
import { ConnectionSide } from './ConnectionSide';
import { connecting } from './deeds';
import { Thread } from './Thread';
import './outsideAgents.css';

export function OutsideAgentsStage({ place }: { place: Place }) {
  const isRunning = useAgentsStatus().data?.running;
  const head = (
    <SheetHead
      title="Outside agents"
      facts={<span className="dim wide-only">They live elsewhere and write to you here</span>}
    >
      {isRunning && (
        <Button isSmall icon={Plus} onClick={() => connecting.set({})}>
          Connect an agent
        </Button>
      )}
    </SheetHead>
  );
  // Only an explicit false brings the notice. While the status is still unknown the agents are
  // shown already, whereas the button in the head waits for true.
  return (
    <Sheet head={head}>
      {isRunning === false ? (
        <Quiet title="Outside agents are switched off" about="Their threads are kept.">
          <Button onClick={() => openSettings('development', 'agents.enabled')}>Open the setting</Button>
        </Quiet>
      ) : (
        <Agents openId={place.tab} />
      )}
    </Sheet>
  );
}

/**
 * An `openId` that is missing or matches nobody falls back to the first agent that is not put
 * away. One that was put away opens only when its own id is asked for.
 */
function Agents({ openId }: { openId: string | undefined }) {
  const query = useOutsideAgents();
  if (!query.data) return <Placeholder what="The agents" query={query} />;
  const agent =
    query.data.find(({ id }) => id === openId) ?? query.data.find(({ archivedAt }) => !archivedAt);
  if (query.data.length === 0) {
    return (
      <Quiet
        title="No agent writes to you yet"
        about="Let in one that runs elsewhere. It can write to you and read your answers. It sees no project."
      >
        <Button look="main" onClick={() => connecting.set({})}>
          Connect an agent
        </Button>
      </Quiet>
    );
  }
  // If only archived agents exist and none was asked for, the list stands alone. The keys make the
  // thread and the side start afresh for another agent, so a question left open about one does not
  // carry over to the next.
  return (
    <div className="split outside">
      <AgentList agents={query.data} openId={agent?.id} />
      {agent && <Thread key={agent.id} agent={agent} />}
      {agent && <ConnectionSide key={`side-${agent.id}`} agent={agent} />}
    </div>
  );
}
