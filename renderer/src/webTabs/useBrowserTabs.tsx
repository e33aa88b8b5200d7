/*
 * Builds the list of browser tabs that a session shows. Tabs the main process knows come first,
 * each with the rights agents have in it, followed by blank tabs that exist only in this window. A
 * blank tab leaves that part of the list as soon as a known tab carries the same id.
 */
import type { Session } from '../../../shared/types/session';
import type { WebTabSnapshot } from '../../../shared/types/webViewer';
import { mainProcess } from '../data/mainProcess';
import { useValue } from '../data/store';
import { later } from '../frame/later';
import type { SheetTab } from '../frame/TabbedSheets';
import { attempt } from '../overlays/toastMessages';
import { nameOf } from './address';
import { blankTabs, removeBlankTab } from './blankTabs';
import { type AgentRights, useAgentRights } from './consentData';
import { PageAside } from './PageAside';
import { useWebTabs } from './webTabsData';

const BrowserSheet = later(() => import('./BrowserSheet'), 'BrowserSheet');

export function useBrowserTabs(session: Session): readonly SheetTab[] | undefined {
  const { data, error } = useWebTabs(session.id);
  const blank = useValue(blankTabs);
  // Undefined means still loading and is passed on as such. After an error without data the list
  // is empty instead, so blank tabs can still be shown.
  const known = data ?? (error ? [] : undefined);
  const rightsIn = useAgentRights(session);
  return (
    known && [
      ...known.map((tab) => tabOf(session, tab, rightsIn(tab))),
      ...blank
        // Its address has just been typed, and it is told of already.
        .filter(
          ({ sessionId, tabId }) => sessionId === session.id && !known.some((tab) => tab.tabId === tabId),
        )
        .map(({ tabId }) => ({
          id: tabId,
          name: 'New tab',
          // There is nothing to close in the main process, which has not heard of this tab.
          close: () => removeBlankTab(tabId),
          sheet: <BrowserSheet session={session} tabId={tabId} tab={undefined} />,
        })),
    ]
  );
}

/**
 * Without rights, both the agent's mark and the aside stay undefined. The capability 'observe' is
 * shown as 'watch'.
 */
const tabOf = (session: Session, tab: WebTabSnapshot, rights: AgentRights | undefined): SheetTab => ({
  id: tab.tabId,
  name: nameOf(tab),
  isLoading: tab.loading,
  agentMay: rights && (rights.capability === 'drive' ? 'drive' : 'watch'),
  aside: rights && <PageAside session={session} tabId={tab.tabId} rights={rights} />,
  close: () => attempt(() => mainProcess.webViewer.close.mutate({ tabId: tab.tabId })),
  sheet: <BrowserSheet session={session} tabId={tab.tabId} tab={tab} />,
});
