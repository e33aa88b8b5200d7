import { makeWebTabId } from '../../../shared/types/webTabs';
import { Value } from '../data/store';
import { goTo } from '../frame/journey';

interface BlankTab {
  tabId: string;
  sessionId: string;
}

/** Tabs without an address yet. The main process learns of them once they have one. */
export const blankTabs = new Value<readonly BlankTab[]>([]);

export function openBlankTab(sessionId: string): void {
  const tabId = makeWebTabId();
  blankTabs.update((tabs) => [...tabs, { tabId, sessionId }]);
  goTo({ view: 'session', item: sessionId, tab: tabId });
}

export const removeBlankTab = (tabId: string): void =>
  blankTabs.update((tabs) => tabs.filter((tab) => tab.tabId !== tabId));
