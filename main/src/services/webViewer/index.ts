/**
 * The browser tabs of sessions. A person uses them like a browser; agents may watch or use them as far as the person
 * allows.
 *
 * Start with webViewerManager.ts, which owns all tabs:
 *   webViewerGuard        which addresses a tab may load
 *   webViewerCaps         how many tabs there may be, and whose pages are unloaded first
 *   webViewerTelemetry    what the pages log and ask for
 *   webViewerPersistence  tabs come back after a restart; the trail of what happened in them
 *   webViewerConsent      what agents may do in a tab, and how the person is asked
 *   webViewerAgentOps     all that agents can do with tabs; agentTools.ts offers it to them
 *
 * Imported by the composition. Imports the database, and of the shell its types alone.
 */
export { registerWebTools } from './agentTools';
export { webTabInputSchema } from './webTabInput';
export { WebViewerAgentOps } from './webViewerAgentOps';
export { PROMPT_TIMEOUT_MS, WebViewerConsent } from './webViewerConsent';
export {
  WEB_VIEWER_CHORD,
  WEB_VIEWER_CONTEXT_MENU,
  WEB_VIEWER_HUMAN_TOUCH,
  WEB_VIEWER_NAVIGATED,
  WEB_VIEWER_TAB_CLOSED,
  WEB_VIEWER_TAB_STATE,
  WEB_VIEWER_WINDOW_WANTED,
  WebViewerManager,
} from './webViewerManager';
export { PersistingWebViewer } from './webViewerPersistence';
