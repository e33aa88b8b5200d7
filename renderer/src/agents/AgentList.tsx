/*
 * Lists a project's agents in groups, narrowed by the words in the search field, and lets the
 * person add one. Picking a row only changes the place in the app; the open agent comes back from
 * there as `openKey`, so the list keeps no selection of its own.
 */
import { Plus, Search } from 'lucide-react';
import { useState } from 'react';
import type { AgentEntry } from '../../../shared/types/agentCatalogue';
import { Button } from '../components/basics/Button';
import { EntryLine } from '../components/basics/EntryLine';
import { Field } from '../components/basics/Field';
import { classes } from '../components/classes';
import { goTo } from '../frame/journey';
import { matching } from '../overlays/palette/findings';
import { addAgent } from './deeds';
import { groupAgents, nameOf } from './groups';

interface AgentListProps {
  agents: readonly AgentEntry[];
  project: { id: number; name: string };
  /**
   * The key of the agent that is really shown, which the parent has already settled when the place
   * names none or an unknown one.
   */
  openKey: string | undefined;
}

export function AgentList({ agents, project, openKey }: AgentListProps) {
  const [words, setWords] = useState('');
  const [isAdding, setAdding] = useState(false);
  // Matching comes before grouping, so a group without a match disappears along with its heading.
  // The names searched are the ones shown, such as "Code review", not the keys.
  const groups = groupAgents(matching(agents, words, nameOf), project.name);
  return (
    <nav className="files" aria-label="Agents">
      <Field
        label="Find an agent"
        placeholder="Find an agent"
        icon={Search}
        value={words}
        onChange={({ currentTarget }) => setWords(currentTarget.value)}
      />
      {groups.map((group) => (
        <section key={group.name}>
          <h2 className="h4">{group.name}</h2>
          {group.agents.map((agent) => (
            <AgentRow key={agent.agentKey} agent={agent} isOpen={agent.agentKey === openKey} />
          ))}
        </section>
      ))}
      <span className="grow" />
      {isAdding ? (
        <EntryLine
          label="Its name"
          draftKey={`agent:${project.id}`}
          hasFocus
          onAdd={async (name) => {
            // addAgent also opens the new agent. The entry line closes only after that; if the
            // request fails, the next line is not reached and the line stays open.
            await addAgent(project.id, name);
            setAdding(false);
          }}
          onClose={() => setAdding(false)}
        />
      ) : (
        <Button icon={Plus} onClick={() => setAdding(true)}>
          New agent
        </Button>
      )}
    </nav>
  );
}

/**
 * The mark "yours" is for shipped agents that were changed. It is part of the button's text, and
 * so of the name by which the button is found.
 */
function AgentRow({ agent, isOpen }: { agent: AgentEntry; isOpen: boolean }) {
  return (
    <button
      type="button"
      className={classes('file', isOpen && 'on')}
      aria-current={isOpen || undefined}
      onClick={() => goTo({ view: 'agents', tab: agent.agentKey })}
    >
      <span className="cut grow">{nameOf(agent)}</span>
      {agent.isOverridden && <span className="own">yours</span>}
    </button>
  );
}
