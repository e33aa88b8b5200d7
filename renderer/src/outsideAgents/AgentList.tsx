/*
 * Draws the rail of agents from one list: rows for present agents that are no newcomers, then
 * pairing cards for awaited connections, and last the archived agents. A row takes its mark and
 * label from standingOf and opens its agent through openAgents.
 */
import type { PersistentAgentView } from '../../../shared/types/persistentAgents';
import { Ago } from '../components/basics/Ago';
import { RailItem } from '../components/rail/RailItem';
import { withoutMarkdown } from '../components/words';
import { useNewestMessage } from './agentsData';
import { openAgents } from './deeds';
import { PairingCard } from './PairingCard';
import { awaitedConnection, isNewcomer, standingOf } from './standing';

interface AgentListProps {
  agents: readonly PersistentAgentView[];
  openId: string | undefined;
}

/** Those in use, what lets new ones in, and at the end those that were put away. */
export function AgentList({ agents, openId }: AgentListProps) {
  const present = agents.filter(({ archivedAt }) => archivedAt === null);
  const putAway = agents.filter(({ archivedAt }) => archivedAt !== null);
  const rowsOf = (some: readonly PersistentAgentView[]) =>
    some.map((agent) => <AgentRow key={agent.id} agent={agent} isOpen={agent.id === openId} />);
  return (
    <nav className="files" aria-label="Agents">
      {rowsOf(present.filter((agent) => !isNewcomer(agent)))}
      {present.map((agent) => {
        // This pass and the one above test different things, so an agent that is no newcomer but
        // has an awaited connection gets both a row and a card.
        const awaited = awaitedConnection(agent);
        return awaited && <PairingCard key={awaited.id} agent={agent} connection={awaited} />;
      })}
      {putAway.length > 0 && (
        <section>
          <h2 className="h4">Put away</h2>
          {rowsOf(putAway)}
        </section>
      )}
    </nav>
  );
}

export function AgentRow({ agent, isOpen }: { agent: PersistentAgentView; isOpen: boolean }) {
  // Without a newest message the row is dated by the agent's creation and has no text about it. A
  // message with an empty body shows the summary of its delivery instead.
  const newest = useNewestMessage(agent.id);
  const { mark, label } = standingOf(agent);
  return (
    <RailItem
      mark={mark}
      markLabel={label}
      title={agent.displayName}
      meta={<Ago then={Date.parse(newest?.createdAt ?? agent.createdAt)} />}
      about={newest && withoutMarkdown(newest.body || (newest.delivery?.summary ?? ''))}
      isOpen={isOpen}
      isUnseen={agent.unreadCount > 0}
      onOpen={() => openAgents(agent.id)}
    />
  );
}
