/**
 * Sessions: the rail that shows how they all are, and the screen in which one works with one of them.
 *
 * Start with SessionStage.tsx, whose tabs are the session's panels (panels.ts) and what other features show of it.
 * sessionStore.ts knows all sessions; sessionChanges.ts and sessionActions.ts are what a person does with one.
 */
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { matching } from '../overlays/palette/findings';
import { useLiveActivities } from './activity';
import { useLiveGitStatuses } from './gitStatus';
import { markOf } from './railGroups';
import { SessionAside } from './SessionAside';
import { SessionAsks } from './SessionAsks';
import { SessionChat } from './SessionChat';
import { SessionDialogs } from './SessionDialogs';
import { SessionKeys, SessionRail } from './SessionRail';
import { SessionStage } from './SessionStage';
import { currentSessions, useLiveSessions } from './sessionStore';

export const feature: Feature = {
  views: [{ id: 'session', Stage: SessionStage, Aside: SessionAside, Chat: SessionChat }],
  RailGroups: SessionRail,
  finds: [
    {
      heading: 'Sessions',
      stands: 'first',
      find: (words) =>
        matching(currentSessions(), words, ({ name, worktreeName }) => `${name} ${worktreeName}`).map(
          (session) => ({
            id: session.id,
            mark: markOf(session),
            title: session.name,
            about: AGENT_PROVIDER_LABELS[session.agentProvider],
            open: () => goTo({ view: 'session', item: session.id }),
          }),
        ),
    },
  ],
  Background: () => {
    useLiveSessions();
    useLiveGitStatuses();
    useLiveActivities();
    return (
      <>
        <SessionKeys />
        <SessionAsks />
        <SessionDialogs />
      </>
    );
  },
};
