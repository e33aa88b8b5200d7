import { useContext, useEffect, useSyncExternalStore } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { requests } from '../data/requests';
import { PaceContext, Records } from '../data/store';
import { markViewed } from './sessionChanges';

export interface Absence {
  /** When the person stopped reading the session. */
  since: number;
  until: number;
}

/** The last one of each session that was worth telling. */
export const absences = new Records<Absence>();

const WORTH_TELLING_MS = 2 * 60_000;

/** When the person last left a session, in this run of the page. */
const leftAt = new Map<string, number>();

/** While the person looks at a session, nothing in it stays unread. */
export function useSeen({ id, status, lastViewedAt }: Session, open: ToolPanel | undefined): void {
  const isVisible = useContext(PaceContext) === 'frame';
  const isSeen = useHasFocus() && isVisible;
  useEffect(() => {
    if (!isSeen) return;
    const until = Date.now();
    const since = Math.max(leftAt.get(id) ?? 0, lastViewedAt ? Date.parse(lastViewedAt) : 0);
    if (since > 0 && until - since >= WORTH_TELLING_MS) absences.set(id, { since, until });
    return () => void leftAt.set(id, Date.now());
  }, [isSeen, id, lastViewedAt]);

  const isUnread = status === 'completed_unviewed';
  useEffect(() => {
    if (isSeen && isUnread) void markViewed(id);
  }, [isSeen, isUnread, id]);

  const panelId = open?.id;
  const hasNews = open?.state.customState.hasUnviewedContent === true;
  useEffect(() => {
    if (isSeen && hasNews && panelId) void requests.panels.clearUnviewedContent(panelId);
  }, [isSeen, hasNews, panelId]);
}

export const useHasFocus = () => useSyncExternalStore(subscribeToFocus, () => document.hasFocus());

function subscribeToFocus(listener: () => void): () => void {
  window.addEventListener('focus', listener);
  window.addEventListener('blur', listener);
  return () => {
    window.removeEventListener('focus', listener);
    window.removeEventListener('blur', listener);
  };
}
