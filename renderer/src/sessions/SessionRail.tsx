/*
 * Draws the rail of the current project's sessions and gives the first ones number keys. Both
 * start from useRailGroups, which filters the sessions, lays their runs over them and sorts them
 * into waiting, running and idle. The rail then calms the order, so that rows keep their places
 * for a while, but fills the rows with the latest state. SessionKeys draws nothing and also
 * publishes which sessions are asking.
 */
import { type MouseEvent, memo, type ReactNode, useEffect, useMemo, useState } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { useActions } from '../actions/keyboard';
import { firstOfEach, NAMED_IN_RAIL } from '../asks/frontAsk';
import { useAsks } from '../asks/useAsks';
import { standstillInShort } from '../chat/retry';
import { Ago } from '../components/basics/Ago';
import { Counts } from '../components/basics/Counts';
import { RailGroup } from '../components/rail/RailGroup';
import { RailItem } from '../components/rail/RailItem';
import { RailMore } from '../components/rail/RailMore';
import { usePart, useValue } from '../data/store';
import { goTo, journey } from '../frame/journey';
import { useCalm } from '../frame/useCalm';
import { RightClickMenu } from '../overlays/ActionMenu';
import { useCurrentProject } from '../projects/projects';
import { RunDoing } from '../runs/RunDoing';
import { type SessionRun, useSessionRuns, withRun } from '../runs/useSessionRuns';
import { useActivity } from './activity';
import { CleanUps } from './CleanUps';
import { askingSessions, openSession } from './findSessions';
import { useGitStatus } from './gitStatus';
import { inOwnOrder, useOwnPlace } from './ownOrder';
import { groupSessions, isBusy, isCutOff, isUnread, keepPlaces, markOf, type RailGroups } from './railGroups';
import { sessionActions } from './sessionActions';
import { leavingSessions } from './sessionChanges';
import { useSessions } from './sessionStore';
import { useHasLanded } from './useHasLanded';

/** The sessions of the chosen project, below those that need the person. */
export function SessionRail() {
  // Nothing moves under the pointer, but another project has other sessions at once.
  return <ProjectSessions key={useCurrentProject()?.id} />;
}

function ProjectSessions() {
  const groups = useRailGroups();
  // Places come from the calmed groups, whereas who is asking is read from the fresh ones in show.
  // A session that begins to ask is marked at once, even if its row has not moved yet.
  const { running, idle: placed } = useCalm(groups, keepPlaces);
  const sessions = useSessions() ?? [];
  const idle = inOwnOrder(placed, sessions);
  const runs = useSessionRuns(useCurrentProject()?.id ?? NO_PROJECT);
  // Falls back on the placed session when the store no longer has it, which can happen while an
  // old arrangement is held.
  const latest = new Map(sessions.map((session) => [session.id, session]));
  // Its place may be an old one, while nothing moves. What it shows is always true.
  const show = (session: Session) => (
    <SessionItem
      key={session.id}
      session={latest.get(session.id) ?? session}
      run={runs.get(session.id)}
      isAsking={groups.waiting.has(session.id)}
    />
  );
  const [pointed, setPointed] = useState<Session>();
  // One menu serves all rows, so the row under the pointer has to be found first. The capture
  // phase comes before handlers that wait for the event to bubble up.
  const point = ({ target }: MouseEvent) => {
    // The click may land on an icon or a text inside the row, so the search goes upwards. Outside
    // a row there is no id, nothing is found and the menu has no actions.
    const id = target instanceof Element && target.closest<HTMLElement>('[data-item]')?.dataset.item;
    setPointed([...running, ...idle].find((session) => session.id === id));
  };
  return (
    <RightClickMenu label={pointed?.name ?? ''} actions={pointed ? sessionActions(pointed) : []}>
      <div onContextMenuCapture={point}>
        {running.length > 0 && <Group name="Running" sessions={running} show={show} />}
        {idle.length > 0 && <Group name="Idle" sessions={idle} show={show} shownAtFirst={IDLE_AT_FIRST} />}
        <CleanUps />
      </div>
    </RightClickMenu>
  );
}

const IDLE_AT_FIRST = 15;

interface GroupProps {
  name: string;
  sessions: readonly Session[];
  show: (session: Session) => ReactNode;
  /** The rest appears when somebody asks for it. */
  shownAtFirst?: number;
}

/**
 * Shows the first rows of a group and a button for the rest. Without shownAtFirst the limit is the
 * length of the list, so the group is whole and has no button.
 */
function Group({ name, sessions, show, shownAtFirst = sessions.length }: GroupProps) {
  const [isWhole, setWhole] = useState(false);
  // Picks out just the id of an open session beyond the limit, so moving between other places
  // gives the same value as before.
  const openBelow = usePart(
    journey,
    ({ current }) => sessions.slice(shownAtFirst).find(({ id }) => id === current?.item)?.id,
  );
  // The open session stays visible although it lies below the limit. Of 40 idle ones 15 are shown,
  // with "25 more"; if the one at index 20 is open, 16 are shown, with "24 more".
  const shown = isWhole
    ? sessions
    : sessions.filter(({ id }, index) => index < shownAtFirst || id === openBelow);
  // Once unfolded, the button stays as "Fewer", unless the group has shrunk to the limit. It is
  // also missing when the open session is the single one beyond the limit, as nothing is hidden
  // then.
  return (
    <RailGroup name={name} count={sessions.length}>
      {shown.map(show)}
      {(isWhole || shown.length < sessions.length) && sessions.length > shownAtFirst && (
        <RailMore onClick={() => setWhole(!isWhole)}>
          {isWhole ? 'Fewer' : `${sessions.length - shown.length} more`}
        </RailMore>
      )}
    </RailGroup>
  );
}

interface SessionItemProps {
  session: Session;
  run: SessionRun | undefined;
  isAsking: boolean;
}

/** There may be hundreds, and most news are about one of them. */
const SessionItem = memo(function SessionItem({ session: stored, run, isAsking }: SessionItemProps) {
  // Laid over again, because show hands in the session as the store has it, without its run. A run
  // at work then makes it busy for all that follows.
  const session = withRun(stored, run);
  // A paused run does not change the status, so it is told apart here. Work in the session's own
  // chats goes before the pause.
  const isPaused = run?.state === 'paused' && !isBusy(session);
  const { id, name, agentProvider, lastActivity, runStartedAt } = session;
  const activity = useActivity(id);
  const retry = isBusy(session) ? activity?.retry : undefined;
  const status = useGitStatus(id);
  // The hook stands first so that it runs on each drawing; behind the comparison it could be
  // skipped. Landing shows only where the mark would be idle, so it does not cover a busy or
  // failed session.
  const hasLanded = useHasLanded(session) && markOf(session) === 'idle';
  const agent = AGENT_PROVIDER_LABELS[agentProvider];
  // Unread output counts as news when lines have changed; otherwise the row tells the time.
  const hasNews = isUnread(session) && status && status.additions + status.deletions > 0;
  // Hooks are called among the props below, so no early return may come before this.
  return (
    <RailItem
      // Before it moves up to those that ask.
      mark={isAsking ? 'ask' : retry || isPaused ? 'pause' : hasLanded ? 'done' : markOf(session)}
      markLabel={hasLanded ? 'Landed' : undefined}
      lastOutputAt={activity?.lastOutputAt}
      title={name}
      about={
        run ? (
          <RunDoing run={run} />
        ) : isBusy(session) ? (
          [agent, retry ? standstillInShort(retry) : activity?.doing].filter(Boolean).join(' · ')
        ) : isCutOff(session) ? (
          `${agent} · was cut off`
        ) : undefined
      }
      meta={
        hasNews ? (
          <Counts added={status.additions} removed={status.deletions} />
        ) : (
          <Ago then={Date.parse(isBusy(session) ? (runStartedAt ?? lastActivity) : lastActivity)} />
        )
      }
      itemId={id}
      drag={useOwnPlace(session)}
      isOpen={usePart(journey, ({ current }) => current?.item === id)}
      isUnseen={isUnread(session)}
      onOpen={() => openSession(session)}
    />
  );
});

/**
 * Stands in while no project is chosen, since the hooks below must be called with a number in any
 * case.
 */
const NO_PROJECT = 0;

function useRailGroups(): RailGroups {
  const project = useCurrentProject();
  const sessions = useSessions();
  const leaving = useValue(leavingSessions);
  const { waiting } = useAsks();
  const runs = useSessionRuns(project?.id ?? NO_PROJECT);
  return useMemo(() => {
    // Sessions on their way out are hidden as soon as they are in leavingSessions, before the
    // store drops them.
    const shown = (sessions ?? [])
      .filter(({ id, projectId }) => projectId === project?.id && !leaving.has(id))
      .map((session) => withRun(session, runs.get(session.id)));
    // Runs are laid over before the grouping, so a session with a run at work is sorted as
    // running. Asks without a session add nothing to the set, and several from one session count
    // once.
    return groupSessions(shown, new Set(waiting.flatMap(({ place }) => place.item ?? [])));
  }, [sessions, project?.id, leaving, waiting, runs]);
}

const NUMBERED = 9;

/** The first sessions of the rail, from above, by number; whether the rail is shown or not. */
export function SessionKeys() {
  const { waiting, front } = useAsks();
  const { running, idle } = useRailGroups();
  // Shared state is written in an effect and not while drawing, and again only when the asks have
  // changed.
  useEffect(() => askingSessions.set(new Set(waiting.flatMap(({ place }) => place.item ?? []))), [waiting]);
  // Takes one ask for each, with regard to the one in front, and no more than the rail names.
  const asked = firstOfEach(waiting, front).slice(0, NAMED_IN_RAIL);
  // With two asks named, 1 and 2 lead to them and 3 to the first running session; the idle ones
  // follow after the running.
  const ways = [
    ...asked.map(
      ({ place }) =>
        () =>
          goTo(place),
    ),
    ...[...running, ...idle].map((session) => () => openSession(session)),
  ];
  // Fewer than nine ways give fewer actions, so a number without a target is not bound.
  useActions(
    ways.slice(0, NUMBERED).map((run, index) => ({
      id: `session.number.${index + 1}`,
      label: `Go to session ${index + 1}`,
      keys: `mod+${index + 1}`,
      isOnlyKey: true,
      run,
    })),
  );
  return null;
}
