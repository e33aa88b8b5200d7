/*
 * Lists the agents with unread messages as a group in the rail, and draws nothing unless the
 * status says that agents are running. The outer component asks for the status alone, so the list
 * is queried only once the inner one is mounted.
 */
import { RailGroup } from '../components/rail/RailGroup';
import { usePlace } from '../frame/journey';
import { inPlaces, useCalm } from '../frame/useCalm';
import { AgentRow } from './AgentList';
import { useAgentsStatus, useOutsideAgents } from './agentsData';

/** In the rail: the agents that have written something new. */
export function UnreadAgents() {
  const isRunning = useAgentsStatus().data?.running === true;
  return isRunning && <Unread />;
}

function Unread() {
  const place = usePlace();
  const { data } = useOutsideAgents();
  const unread = useCalm(data, (shown, current) =>
    inPlaces(shown ?? [], current ?? [], ({ id }) => id),
  )?.filter(({ unreadCount }) => unreadCount > 0);
  // An undefined list and an empty one both end here, so no group with a count of 0 appears.
  if (!unread?.length) return null;
  return (
    <RailGroup name="Outside agents" count={unread.length}>
      {unread.map((agent) => (
        <AgentRow
          key={agent.id}
          agent={agent}
          isOpen={place?.view === 'outsideAgents' && place.tab === agent.id}
        />
      ))}
    </RailGroup>
  );
}
