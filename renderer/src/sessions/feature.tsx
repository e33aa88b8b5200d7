/**
 * Sessions: the rail that shows how they all are, and the screen in which one works with one of them.
 *
 * Start with SessionStage.tsx, whose tabs are the session's panels (panels.ts) and what other features show of it.
 * sessionStore.ts knows all sessions; sessionChanges.ts and sessionActions.ts are what a person does with one.
 */
import type { Feature } from '../features';
import { useLiveActivities } from './activity';
import { findByName, findByWords } from './findSessions';
import { useLiveGitStatuses } from './gitStatus';
import { SessionAside } from './SessionAside';
import { SessionAsks } from './SessionAsks';
import { SessionChat } from './SessionChat';
import { SessionDialogs } from './SessionDialogs';
import { SessionKeys, SessionRail } from './SessionRail';
import { SessionStage } from './SessionStage';
import { useLiveSessions } from './sessionStore';

export const feature: Feature = {
  views: [{ id: 'session', Stage: SessionStage, Aside: SessionAside, Chat: SessionChat }],
  RailGroups: SessionRail,
  finds: [
    { heading: 'Sessions', stands: 'first', find: findByName },
    { heading: 'Said in sessions', find: findByWords },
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
