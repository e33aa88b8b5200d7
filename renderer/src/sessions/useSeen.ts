import { useContext, useEffect, useSyncExternalStore } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { PaceContext } from '../data/store';
import { markViewed } from './sessionChanges';

/** While the person looks at a session, nothing in it stays unread. */
export function useSeen(session: Session, open: ToolPanel | undefined): void {
  const isVisible = useContext(PaceContext) === 'frame';
  const isSeen = useHasFocus() && isVisible;
  const isUnread = session.status === 'completed_unviewed';
  useEffect(() => {
    if (isSeen && isUnread) void markViewed(session.id);
  }, [isSeen, isUnread, session.id]);

  const panelId = open?.id;
  const hasNews = open?.state.customState.hasUnviewedContent === true;
  useEffect(() => {
    if (isSeen && hasNews && panelId) void window.desktopApi.panels.clearUnviewedContent(panelId);
  }, [isSeen, hasNews, panelId]);
}

const useHasFocus = () => useSyncExternalStore(subscribeToFocus, () => document.hasFocus());

function subscribeToFocus(listener: () => void): () => void {
  window.addEventListener('focus', listener);
  window.addEventListener('blur', listener);
  return () => {
    window.removeEventListener('focus', listener);
    window.removeEventListener('blur', listener);
  };
}
