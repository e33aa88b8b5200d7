/** Tells the person through the system's own notifications while they work elsewhere. */
import { useEffect, useRef } from 'react';
import { NOTIFICATION_DEFAULTS } from '../../../shared/types/config';
import { useAsks } from '../asks/useAsks';
import { useSettings } from '../data/useSettings';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { useProjects } from '../projects/projects';
import { placeOfRun, RUN_TAB } from '../runs/place';
import { nameOfRun } from '../runs/runInWords';
import { useRuns } from '../runs/runsData';
import { currentSessions, useSessions } from '../sessions/sessionStore';
import { endedRuns, type News, newsOfAsks, newsOfRun, newsOfSessions } from './news';

export const feature: Feature = {
  Background: () => {
    // Stored wishes overrule the defaults key by key; until the settings are there, the defaults
    // hold.
    const wishes = { ...NOTIFICATION_DEFAULTS, ...useSettings()?.notifications };
    const tell = (news: readonly News[]) => {
      // Focus is checked when the news comes. What is dropped here is not kept for later.
      if (document.hasFocus() || !wishes.enabled) return;
      for (const one of news) if (wishes[one.kind]) notify(one, wishes.playSound);
    };
    useChange(useAsks().waiting, (before, now) => tell(newsOfAsks(before, now)));
    useChange(useSessions() ?? NONE, (before, now) => tell(newsOfSessions(before, now)));
    // useRuns is a hook for one project, so each project gets a component of its own instead of a
    // loop of hook calls.
    return useProjects()?.map(({ id }) => <RunNews key={id} projectId={id} tell={tell} />);
  },
};

/** What a run asks at its end comes a moment later, and says more than that it has ended. */
const ASKED_WITHIN_MS = 1000;

/** A session's own status says nothing of the workflow in it. */
function RunNews({ projectId, tell }: { projectId: number; tell: (news: readonly News[]) => void }) {
  const { waiting } = useAsks();
  // The timer below would otherwise see the asks from the render that started it, and miss one
  // that arrived during the wait.
  const latest = useRef(waiting);
  useEffect(() => {
    latest.current = waiting;
  });
  useChange(useRuns(projectId).data ?? NONE, (before, now) => {
    for (const run of endedRuns(before, now)) {
      setTimeout(() => {
        const session = currentSessions().find(({ id }) => id === run.session_id);
        const isAsked = latest.current.some(
          ({ place, tab }) => place.item === session?.id && tab === RUN_TAB,
        );
        if (!isAsked) tell([newsOfRun(run, session?.name ?? nameOfRun(run), placeOfRun(run, !!session))]);
      }, ASKED_WITHIN_MS);
    }
  });
  return null;
}

/**
 * One shared array keeps its identity between renders. A fresh [] each time would count as a
 * change in useChange.
 */
const NONE: never[] = [];

function notify({ title, text, place }: News, withSound: boolean): void {
  const notification = new Notification(title, { body: text, silent: !withSound });
  notification.onclick = () => {
    window.focus();
    goTo(place);
  };
}

/**
 * Compares by identity. The first value is only remembered, never reported, so what is there at
 * mount is no news.
 */
function useChange<T>(now: T, onChange: (before: T, now: T) => void): void {
  const before = useRef(now);
  const latest = useRef(onChange);
  // Effects run in the order they are written, so the one below already finds the newest onChange,
  // which therefore need not be among its dependencies.
  useEffect(() => {
    latest.current = onChange;
  });
  useEffect(() => {
    if (before.current !== now) latest.current(before.current, now);
    before.current = now;
  }, [now]);
}
