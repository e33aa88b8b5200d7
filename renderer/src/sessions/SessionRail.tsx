import { useMemo } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { useActions } from '../actions/keyboard';
import { firstOfEach } from '../asks/frontAsk';
import { useAsks } from '../asks/useAsks';
import { Ago } from '../components/basics/Ago';
import { Counts } from '../components/basics/Counts';
import { RailGroup } from '../components/rail/RailGroup';
import { RailItem } from '../components/rail/RailItem';
import { useValue } from '../data/store';
import { goTo, usePlace } from '../frame/journey';
import { useCalm } from '../frame/useCalm';
import { useCurrentProject } from '../projects/projects';
import { useActivity } from './activity';
import { useGitStatus } from './gitStatus';
import { groupSessions, isBusy, isUnread, markOf, type RailGroups } from './railGroups';
import { leavingSessions } from './sessionChanges';
import { useSession, useSessions } from './sessionStore';

/** The sessions of the chosen project, below those that need the person. */
export function SessionRail() {
  // Nothing moves under the pointer, but another project has other sessions at once.
  return <ProjectSessions key={useCurrentProject()?.id} />;
}

function ProjectSessions() {
  const groups = useRailGroups();
  const open = usePlace()?.item;
  const now = useMemo(() => ({ ...groups, open }), [groups, open]);
  const isListed = ({ running, idle }: RailGroups) => [...running, ...idle].some(({ id }) => id === open);
  // What somebody has just started and opened stands there at once.
  const isStarted = (shown: typeof now) => shown.open !== open && isListed(now) && !isListed(shown);
  const { running, idle } = useCalm(now, isStarted);
  return (
    <>
      {running.length > 0 && <Group name="Running" sessions={running} />}
      {idle.length > 0 && <Group name="Idle" sessions={idle} />}
    </>
  );
}

function Group({ name, sessions }: { name: string; sessions: readonly Session[] }) {
  return (
    <RailGroup name={name} count={sessions.length}>
      {sessions.map((session) => (
        <SessionItem key={session.id} session={session} />
      ))}
    </RailGroup>
  );
}

/** Its place may be an old one, while nothing moves. What it shows is always true. */
function SessionItem({ session: placed }: { session: Session }) {
  const session = useSession(placed.id) ?? placed;
  const { id, name, agentProvider, lastActivity, runStartedAt } = session;
  const activity = useActivity(id);
  const status = useGitStatus(id);
  const agent = AGENT_PROVIDER_LABELS[agentProvider];
  const hasNews = isUnread(session) && status && status.additions + status.deletions > 0;
  return (
    <RailItem
      mark={markOf(session)}
      lastOutputAt={activity?.lastOutputAt}
      title={name}
      about={isBusy(session) ? [agent, activity?.doing].filter(Boolean).join(' · ') : undefined}
      meta={
        hasNews ? (
          <Counts added={status.additions} removed={status.deletions} />
        ) : (
          <Ago then={Date.parse(isBusy(session) ? (runStartedAt ?? lastActivity) : lastActivity)} />
        )
      }
      isOpen={usePlace()?.item === id}
      isUnseen={isUnread(session)}
      onOpen={() => goTo({ view: 'session', item: id })}
    />
  );
}

function useRailGroups(): RailGroups {
  const project = useCurrentProject();
  const sessions = useSessions();
  const leaving = useValue(leavingSessions);
  const { waiting } = useAsks();
  return useMemo(() => {
    const shown = (sessions ?? []).filter(
      ({ id, projectId }) => projectId === project?.id && !leaving.has(id),
    );
    return groupSessions(shown, new Set(waiting.flatMap(({ place }) => place.item ?? [])));
  }, [sessions, project?.id, leaving, waiting]);
}

const NUMBERED = 9;

/** The first sessions of the rail, from above, by number; whether the rail is shown or not. */
export function SessionKeys() {
  const { waiting, front } = useAsks();
  const { running, idle } = useRailGroups();
  const places = [
    ...firstOfEach(waiting, front).map(({ place }) => place),
    ...[...running, ...idle].map(({ id }) => ({ view: 'session', item: id })),
  ];
  useActions(
    places.slice(0, NUMBERED).map((place, index) => ({
      id: `session.number.${index + 1}`,
      label: `Go to session ${index + 1}`,
      keys: `mod+${index + 1}`,
      isOnlyKey: true,
      run: () => goTo(place),
    })),
  );
  return null;
}
