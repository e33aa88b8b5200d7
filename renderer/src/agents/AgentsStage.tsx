/*
 * Shows the agents of the current project, with the list on one side and the open agent on the
 * other. The place in the app names the open agent; this code finds it in the live list and hands
 * the same entry to both sides.
 */
import { ArrowLeft } from 'lucide-react';
import { Button } from '../components/basics/Button';
import { Placeholder } from '../components/states/Placeholder';
import { goBack } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { NoProject } from '../projects/NoProject';
import { useCurrentProject } from '../projects/projects';
import { AgentEditor } from './AgentEditor';
import { AgentList } from './AgentList';
import { useAgents } from './agentsData';
import './agents.css';

/**
 * The project's id is the key of Agents, so changing the project starts afresh and search words or
 * an open entry line do not carry over.
 */
export function AgentsStage({ place }: { place: Place }) {
  const project = useCurrentProject();
  return (
    <Sheet
      head={
        <SheetHead title="Agents" facts={<span className="dim">Who does which step of a workflow</span>}>
          <Button look="bare" isSmall icon={ArrowLeft} onClick={goBack}>
            Back
          </Button>
        </SheetHead>
      }
    >
      {project ? (
        <Agents key={project.id} project={project} openKey={place.tab} />
      ) : (
        <NoProject about="Each project has agents of its own." />
      )}
    </Sheet>
  );
}

interface AgentsProps {
  project: { id: number; name: string };
  openKey: string | undefined;
}

function Agents({ project, openKey }: AgentsProps) {
  const query = useAgents(project.id);
  if (!query.data) return <Placeholder what="The agents" query={query} />;
  // No key, or the key of an agent that has just been deleted, leads to the first agent. With an
  // empty list there is none, and the editor's side stays blank.
  const agent = query.data.find(({ agentKey }) => agentKey === openKey) ?? query.data[0];
  // The editor is keyed by agent, so its open fields and its refusal end when another agent is
  // opened.
  return (
    <div className="split agents">
      <AgentList agents={query.data} project={project} openKey={agent?.agentKey} />
      <div className="open-agent">
        {agent && <AgentEditor key={agent.agentKey} agent={agent} project={project} />}
      </div>
    </div>
  );
}
