/*
 * Builds the browser tabs of sessions and connects them to the window, the agents' tools, the
 * consents and the RPC context. The manager runs the live pages and reports through events; the
 * viewer wraps it to write tabs down, so opening, restoring and disposing of a session's tabs go
 * through the viewer and other deeds straight to the manager. Consent follows those events, and is
 * withdrawn when a run, tab or session ends. What the page must know leaves through tell, under
 * the session's id.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { makeWebTabId } from '../../../shared/types/webTabs';
import { WEB_TAB_INPUT_CHANNEL, type WebTabEvent } from '../../../shared/types/webViewer';
import { WebTabsRepository } from '../database/repositories/webTabs';
import type { AppServices } from '../ipc/services';
import { emitGuarded, webConsentEvents, webTabEvents } from '../orchestrator/rpc/events';
import { onRunTerminal } from '../orchestrator/runs/transitions';
import { pushToPage } from '../pushToPage';
import {
  PersistingWebViewer,
  PROMPT_TIMEOUT_MS,
  registerWebTools,
  WEB_VIEWER_CHORD,
  WEB_VIEWER_CONTEXT_MENU,
  WEB_VIEWER_NAVIGATED,
  WEB_VIEWER_TAB_CLOSED,
  WEB_VIEWER_TAB_STATE,
  WEB_VIEWER_WINDOW_WANTED,
  WebViewerAgentOps,
  WebViewerConsent,
  WebViewerManager,
  webTabInputSchema,
} from '../services/webViewer';
import { inBackground } from '../utils/background';
import type { BootHooks } from './bootStep';
import { webTabMenu } from './webTabMenu';

/** Gives sessions browser tabs. */
export function composeWebViewer(services: AppServices): BootHooks {
  const { shell, configManager, databaseService, sessionManager, logger, rpcContext } = services;
  // Serves both the manager and the context menu. Without a main window nothing is copied, and
  // nobody is told.
  const copy = (text: string) => {
    const window = services.getMainWindow();
    if (window) {
      inBackground('[WebViewer] copying', logger, () => shell.desktop.writeClipboardText(window, text));
    }
  };
  const tell = (sessionId: string, event: WebTabEvent) => emitGuarded(webTabEvents, sessionId, event);
  const manager = new WebViewerManager({
    openPage: (partition) => shell.openWebPage(partition),
    forgetPartition: (partition) => shell.forgetWebPartition(partition),
    getMainWindow: services.getMainWindow,
    readSettings: () => configManager.getWebViewerConfig(),
    readShortcuts: () => configManager.getKeyboardShortcuts(),
    platform: process.platform === 'darwin' ? 'mac' : 'other',
    openExternal: (url) =>
      inBackground("[WebViewer] opening the user's browser", logger, () => shell.desktop.openExternal(url)),
    writeClipboard: copy,
    // Without a window to ask in, the answer is an empty choice and not an error.
    async chooseFiles(isMultiple) {
      const window = services.getMainWindow();
      const properties = isMultiple ? (['openFile', 'multiSelections'] as const) : (['openFile'] as const);
      return window
        ? (await shell.desktop.showOpenDialog(window, { properties: [...properties] })).filePaths
        : [];
    },
    async offerDownload(download, { sessionId, tabId }) {
      const ask = (message: string, ...buttons: string[]) =>
        shell.desktop.showMessageBox(services.getMainWindow(), { message, buttons });
      const answer = await ask(`Save “${download.name}” in your downloads?`, 'Save it', 'Leave it');
      // The answer is the index of the button, so 0 is "Save it". Anything else refuses the
      // download.
      if (answer !== 0) return download.refuse();
      // The session hears of the file only once it is written. A failure is logged and shown to
      // the person instead of reaching the caller.
      try {
        const path = await download.saveIn(join(homedir(), 'Downloads'));
        tell(sessionId, { kind: 'saved', tabId, path });
      } catch (error) {
        logger.warn('[WebViewer] A file could not be saved', { error: String(error) });
        await ask(`“${download.name}” could not be saved.`, 'Close');
      }
    },
    pushLook: (tabId, look) => pushToPage(`halvoran:web-tab:${tabId}`, look),
  });
  // A failure to write the tabs down is only logged, so it does not take the live tabs with it.
  const viewer = new PersistingWebViewer(manager, new WebTabsRepository(databaseService.getDb()), (error) =>
    logger.warn('[WebViewer] The tabs could not be written down', { error: String(error) }),
  );

  const consent = new WebViewerConsent({
    clock: Date.now,
    promptTimeoutMs: PROMPT_TIMEOUT_MS,
    audit: (event) => viewer.audit(event),
    tell: (event) => emitGuarded(webConsentEvents, 'changed', event),
  });
  registerWebTools(
    new WebViewerAgentOps({
      // Read on each call, so a switch that the person turns off counts for tools already
      // registered.
      readSwitches: () => configManager.getWebViewerConfig(),
      ...{ manager, viewer, consent },
      audit: (event) => viewer.audit(event),
    }),
  );
  // Ahead of everybody else who hears of a new page: what was allowed does not hold there.
  manager.on(WEB_VIEWER_NAVIGATED, ({ tabId, ...next }) => consent.onNavigation(tabId, next));
  // The returned function is kept because stop must end this subscription.
  const stopListening = onRunTerminal((runId) => consent.revokeRun(runId));

  manager.on(WEB_VIEWER_TAB_STATE, (snapshot) => tell(snapshot.sessionId, { kind: 'state', snapshot }));
  manager.on(WEB_VIEWER_TAB_CLOSED, ({ sessionId, ...closed }) => {
    // A crashed tab keeps what was allowed in it; for any other reason the consent goes before the
    // session hears that the tab is closed.
    if (closed.reason !== 'crashed') consent.revokeTab(closed.tabId, 'tab_closed');
    tell(sessionId, { kind: 'closed', ...closed });
  });
  manager.on(WEB_VIEWER_CHORD, ({ sessionId, ...chord }) => tell(sessionId, { kind: 'chord', ...chord }));
  // A page wants a window of its own and gets a tab instead. The id is made here, so that the tab
  // and the event about it carry the same one. If the page has already made a window, it is handed
  // over to the new tab.
  manager.on(WEB_VIEWER_WINDOW_WANTED, ({ sessionId, tabId: byTabId, url, isBehind, window }) => {
    const tabId = makeWebTabId();
    const opened = window && { window, byTabId };
    const answer = viewer.open({ sessionId, tabId, url, openedBy: 'user', opened });
    // A refused tab would leave the page's window without an owner, so it is closed. A tab opened
    // behind the current one exists as well, but no "opened" event is sent for it.
    if (!answer.ok) window?.close();
    if (answer.ok && !isBehind) tell(sessionId, { kind: 'opened', tabId, byTabId });
  });
  manager.on(WEB_VIEWER_CONTEXT_MENU, ({ tabId, x, y, ...underPointer }) => {
    const window = services.getMainWindow();
    if (!window) return;
    const { entries, perform } = webTabMenu(underPointer, {
      copy,
      openOutside: (url) => manager.openExternally(url),
      reload: () => void manager.reload(tabId),
      // The address is read when the item is chosen, not when the menu opens. The tab may be gone
      // by then, which leaves an empty string.
      openPageOutside: () => manager.openExternally(manager.get(tabId)?.currentUrl ?? ''),
    });
    // A menu closed without a choice gives null, for which perform finds no item and does nothing.
    inBackground('[WebViewer] the menu of a tab', logger, async () =>
      perform(await shell.desktop.showContextMenu(window, entries, { x, y })),
    );
  });
  sessionManager.on('session-deleted', ({ id }) => {
    consent.disposeSession(id);
    viewer.disposeSession(id);
  });
  // Both values come from the page and are unknown here. Input that fails the schema, or a tab id
  // that is no string, is dropped without an answer.
  shell.messaging.on(WEB_TAB_INPUT_CHANNEL, (_, tabId: unknown, raw: unknown) => {
    const input = webTabInputSchema.safeParse(raw);
    if (input.success && typeof tabId === 'string') manager.handleInput(tabId, input.data);
  });

  rpcContext.webViewer = {
    // openedBy stands after the spread, so it replaces whatever the arguments say about it.
    open: (args) => viewer.open({ ...args, openedBy: 'user' }),
    restore: (sessionId) => viewer.restore(sessionId),
    list: (sessionId) => manager.list().filter((tab) => tab.sessionId === sessionId),
    navigate: (tabId, url) => manager.navigate(tabId, url, { byUser: true }),
    back: (tabId) => manager.back(tabId),
    forward: (tabId) => manager.forward(tabId),
    reload: (tabId) => manager.reload(tabId),
    close: (tabId) => manager.close(tabId),
    setVisible: (tabId, visible) => manager.setVisible(tabId, visible),
    setBounds: (tabId, bounds) => manager.setBounds(tabId, bounds),
    // Where there is no log for the tab, the answer is empty and hands the caller's cursor back,
    // so the next read asks from the same place.
    readLog: (tabId, kind, since) =>
      manager.telemetry.read(tabId, kind, since) ?? { entries: [], cursor: since, gap: 0 },
  };
  rpcContext.webViewerConsent = {
    list: (sessionId) => consent.list(sessionId),
    respond: (requestId, decision) => consent.respond(requestId, decision),
    revoke(tabId) {
      consent.revokeTab(tabId);
      // Otherwise the agent that has opened the tab would go on without asking.
      manager.claim(tabId);
    },
  };
  return {
    // The subscription to runs ends first, so a run that ends later does not reach consents
    // already disposed of.
    stop() {
      stopListening();
      consent.disposeAll();
      manager.disposeAll();
    },
  };
}
