import type { WebTabBounds, WebTabSnapshot, WebTabState } from '../../../../shared/types/webViewer';
import type { WebPage } from '../../shell';
import type { OpenTabArgs } from './webViewerManager';

/** What is known of a tab, with its page or without. */
export interface WebTab {
  readonly tabId: string;
  readonly sessionId: string;
  readonly partition: string;
  readonly initialUrl: string;
  /** Stays when the page goes, so that it comes back where it was. */
  currentUrl: string | null;
  title: string | null;
  state: WebTabState;
  visible: boolean;
  loading: boolean;
  view: WebPage | null;
  stopFollowing: (() => void)[];
  bounds: WebTabBounds | null;
  readonly openedBy: 'user' | 'agent';
  readonly openedByRunId: string | null;
  /** The tab whose page has opened this one, and is in touch with it. */
  readonly openedByTabId: string | undefined;
  humanTouched: boolean;
  /** Counts the documents, and the places within them. What was allowed in one does not hold in the next. */
  navigationEpoch: number;
  lastActiveAt: number;
  lastAgentReadAt: number | null;
  blockedReason: string | null;
  /** The person is being asked about a file of its page. */
  isOffering: boolean;
}

export function newTab(
  { tabId, sessionId, openedBy, openedByRunId = null, opened, restore }: OpenTabArgs,
  { url, partition, now }: { url: string; partition: string; now: number },
): WebTab {
  return {
    ...{ tabId, sessionId, partition, openedBy, openedByRunId },
    openedByTabId: opened?.byTabId,
    initialUrl: restore?.initialUrl ?? url,
    currentUrl: url,
    title: restore?.title ?? null,
    humanTouched: restore?.humanTouched ?? false,
    state: 'evicted',
    visible: false,
    loading: false,
    view: null,
    stopFollowing: [],
    bounds: null,
    navigationEpoch: 0,
    lastActiveAt: now,
    lastAgentReadAt: null,
    blockedReason: null,
    isOffering: false,
  };
}

/** Only the person's next step helps, and showing or hiding the tab is none. */
export const isBlocked = ({ state }: WebTab): boolean =>
  state === 'crashed' || state === 'auth_required' || state === 'certificate_error';

export function snapshotOf(tab: WebTab, partitionHumanTouched: boolean): WebTabSnapshot {
  const { tabId, sessionId, state, currentUrl, title, openedBy, openedByRunId, humanTouched } = tab;
  return {
    ...{ tabId, sessionId, state, currentUrl, title, openedBy, openedByRunId, humanTouched },
    partitionHumanTouched,
    canGoBack: tab.view?.canGoBack ?? false,
    canGoForward: tab.view?.canGoForward ?? false,
    loading: tab.loading,
    blockedReason: tab.blockedReason,
  };
}
