import type { RestoredWebTab, WebTabSnapshot, WebTabState } from '../../../../shared/types/webViewer';
import type { NewWebEvent, WebTab, WebTabsRepository } from '../../database/repositories/webTabs';
import { redactToOrigin } from './webViewerGuard';
import {
  type OpenTabArgs,
  WEB_VIEWER_HUMAN_TOUCH,
  WEB_VIEWER_TAB_CLOSED,
  WEB_VIEWER_TAB_STATE,
  type WebViewerManager,
} from './webViewerManager';

interface Written {
  url: string | null;
  title: string | null;
}

/** Brings the tabs of a session back after a restart, and keeps a trail of what happened in them. */
export class PersistingWebViewer {
  /** What stands in the rows of the tabs that are stored. */
  private readonly written = new Map<string, Written>();
  private readonly lastStates = new Map<string, WebTabState>();

  constructor(
    private readonly manager: WebViewerManager,
    private readonly repository: WebTabsRepository,
    private readonly warn: (error: unknown) => void,
  ) {
    manager.on(WEB_VIEWER_TAB_STATE, (snapshot) => this.follow(snapshot));
    manager.on(WEB_VIEWER_HUMAN_TOUCH, ({ sessionId, tabId }) => {
      this.tryTo(() => repository.updateTab(tabId, { humanTouched: true }));
      this.audit({ sessionId, tabId, kind: 'human_touched' });
    });
    manager.on(WEB_VIEWER_TAB_CLOSED, ({ sessionId, tabId, reason }) => {
      if (reason === 'crashed') this.audit({ sessionId, tabId, kind: 'tab_crashed' });
      if (reason !== 'closed') return;
      const origin = redactToOrigin(this.written.get(tabId)?.url);
      this.tryTo(() => repository.deleteTab(tabId));
      this.forget(tabId);
      this.audit({ sessionId, tabId, kind: 'tab_closed', origin });
    });
  }

  open(args: OpenTabArgs): ReturnType<WebViewerManager['open']> {
    const answer = this.manager.open(args);
    if (!answer.ok || args.restore) return answer;
    const { sessionId, tabId, url, openedBy, openedByRunId = null } = args;
    const { currentUrl, title } = answer.snapshot;
    this.tryTo(() =>
      this.repository.insertTab({
        id: tabId,
        ...{ sessionId, currentUrl, openedBy, openedByRunId },
        initialUrl: currentUrl ?? url,
      }),
    );
    this.written.set(tabId, { url: currentUrl, title });
    const origin = redactToOrigin(currentUrl);
    this.audit({ sessionId, tabId, runId: openedByRunId, kind: 'tab_opened', origin, detail: openedBy });
    return answer;
  }

  /** The stored tabs in the order of the strip, none of them loaded. Asking again opens nothing twice. */
  restore(sessionId: string): RestoredWebTab[] {
    const rows = this.tryTo(() => this.repository.listTabs(sessionId)) ?? [];
    return rows.flatMap((row) => {
      const snapshot = this.manager.get(row.id) ?? this.reopen(row);
      if (!snapshot) return []; // its row waits until tabs are switched on again
      const { id: tabId, initialUrl, openedBy, openedByRunId, position } = row;
      return {
        ...{ tabId, initialUrl, openedBy, openedByRunId, position },
        currentUrl: snapshot.currentUrl,
        title: snapshot.title ?? row.title,
        humanTouched: snapshot.humanTouched || row.humanTouched,
      };
    });
  }

  disposeSession(sessionId: string): void {
    for (const tabId of this.manager.tabIdsForSession(sessionId)) this.forget(tabId);
    this.manager.disposeSession(sessionId);
    const count = this.tryTo(() => this.repository.deleteTabsForSession(sessionId)) ?? 0;
    this.audit({ sessionId, kind: 'session_disposed', detail: `tabs=${count}` });
  }

  /** Says what happened, and where: never more of an address than its origin. */
  audit(event: NewWebEvent): void {
    this.tryTo(() => this.repository.appendEvent(event));
  }

  private reopen(row: WebTab): WebTabSnapshot | null {
    const {
      id: tabId,
      sessionId,
      initialUrl,
      currentUrl,
      title,
      openedBy,
      openedByRunId,
      humanTouched,
    } = row;
    const answer = this.manager.open({
      ...{ sessionId, tabId, openedBy, openedByRunId },
      url: currentUrl ?? initialUrl,
      deferLoad: true,
      restore: { initialUrl, title, humanTouched },
    });
    if (!answer.ok) return null;
    this.written.set(tabId, { url: answer.snapshot.currentUrl, title: answer.snapshot.title });
    return answer.snapshot;
  }

  private follow({ sessionId, tabId, state, currentUrl, title }: WebTabSnapshot): void {
    const before = this.lastStates.get(tabId);
    this.lastStates.set(tabId, state);
    if (state === 'evicted' && before && before !== 'evicted') {
      this.audit({ sessionId, tabId, kind: 'tab_evicted', origin: redactToOrigin(currentUrl) });
    }
    const written = this.written.get(tabId);
    if (!written || (written.url === currentUrl && written.title === title)) return;
    this.written.set(tabId, { url: currentUrl, title });
    const lastActiveAt = new Date().toISOString();
    this.tryTo(() => this.repository.updateTab(tabId, { currentUrl, title, lastActiveAt }));
  }

  private forget(tabId: string): void {
    this.written.delete(tabId);
    this.lastStates.delete(tabId);
  }

  /** No tab ever fails because of the database. */
  private tryTo<Answer>(work: () => Answer): Answer | undefined {
    try {
      return work();
    } catch (error) {
      this.warn(error);
      return undefined;
    }
  }
}
