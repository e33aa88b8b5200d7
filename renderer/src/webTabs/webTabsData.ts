/*
 * Keeps the tabs of a session up to date: one query loads them, then afterEvent applies each tab
 * event to the cached list.
 */
import { queryOptions } from '@tanstack/react-query';
import type { WebTabEvent, WebTabSnapshot } from '../../../shared/types/webViewer';
import { fromSubscription, mainProcess } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';

const webTabsQuery = (sessionId: string) =>
  queryOptions({
    queryKey: ['webTabs', sessionId],
    async queryFn(): Promise<readonly WebTabSnapshot[]> {
      // Restoring comes before listing, so that tabs brought back are in the list. Its answer also
      // gives the order to sort by.
      const strip = await mainProcess.webViewer.restore.mutate({ sessionId });
      const order = strip.map(({ tabId }) => tabId);
      const tabs = await mainProcess.webViewer.list.query({ sessionId });
      return tabs.toSorted((a, b) => order.indexOf(a.tabId) - order.indexOf(b.tabId));
    },
  });

/** The session's tabs that have an address, those of earlier runs included. */
export const useWebTabs = (sessionId: string) =>
  useLiveQuery(
    webTabsQuery(sessionId),
    fromSubscription(mainProcess.webViewer.onTabEvent, { sessionId }),
    afterEvent,
  );

/**
 * A crashed tab stays in the list; closing for another reason removes it. A state event replaces
 * the tab's snapshot in place, or appends it if the id is new, so the order holds.
 */
function afterEvent(tabs: readonly WebTabSnapshot[], event: WebTabEvent): readonly WebTabSnapshot[] {
  if (event.kind === 'closed' && event.reason !== 'crashed') {
    return tabs.filter(({ tabId }) => tabId !== event.tabId);
  }
  if (event.kind !== 'state') return tabs;
  const { snapshot } = event;
  const isKnown = tabs.some(({ tabId }) => tabId === snapshot.tabId);
  return isKnown ? tabs.map((tab) => (tab.tabId === snapshot.tabId ? snapshot : tab)) : [...tabs, snapshot];
}
