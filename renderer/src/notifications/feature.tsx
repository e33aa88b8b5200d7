/** Tells the person through the system's own notifications while they work elsewhere. */
import { useEffect, useRef } from 'react';
import { NOTIFICATION_DEFAULTS } from '../../../shared/types/config';
import { useAsks } from '../asks/useAsks';
import { useSettings } from '../data/useSettings';
import type { Feature } from '../features';
import { goTo } from '../frame/journey';
import { useSessions } from '../sessions/sessionStore';
import { type News, newsOfAsks, newsOfSessions } from './news';

export const feature: Feature = {
  Background: () => {
    const wishes = { ...NOTIFICATION_DEFAULTS, ...useSettings()?.notifications };
    const tell = (news: readonly News[]) => {
      if (document.hasFocus() || !wishes.enabled) return;
      for (const one of news) if (wishes[one.kind]) notify(one, wishes.playSound);
    };
    useChange(useAsks().waiting, (before, now) => tell(newsOfAsks(before, now)));
    useChange(useSessions() ?? NONE, (before, now) => tell(newsOfSessions(before, now)));
    return null;
  },
};

const NONE: never[] = [];

function notify({ title, text, place }: News, withSound: boolean): void {
  const notification = new Notification(title, { body: text, silent: !withSound });
  notification.onclick = () => {
    window.focus();
    goTo(place);
  };
}

function useChange<T>(now: T, onChange: (before: T, now: T) => void): void {
  const before = useRef(now);
  const latest = useRef(onChange);
  useEffect(() => {
    latest.current = onChange;
  });
  useEffect(() => {
    if (before.current !== now) latest.current(before.current, now);
    before.current = now;
  }, [now]);
}
