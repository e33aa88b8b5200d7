import type {
  LogSlice,
  RestoredWebTab,
  WebConsentGrant,
  WebConsentRequest,
  WebTabBounds,
  WebTabLogs,
  WebTabRefusalCode,
  WebTabSnapshot,
} from '../../../../../shared/types/webViewer';

export type WebTabAnswer = { ok: true } | { ok: false; error: WebTabRefusalCode };

/** The browser tabs of sessions, as the person uses them. Refusals are answers, each with its code. */
export interface WebViewerOps {
  open(args: {
    sessionId: string;
    tabId: string;
    url: string;
  }): { ok: true; snapshot: WebTabSnapshot } | { ok: false; error: WebTabRefusalCode };
  /** Brings back the tabs of an earlier run, none of them loaded. */
  restore(sessionId: string): RestoredWebTab[];
  list(sessionId: string): WebTabSnapshot[];
  navigate(tabId: string, url: string): Promise<WebTabAnswer>;
  back(tabId: string): WebTabAnswer;
  forward(tabId: string): WebTabAnswer;
  reload(tabId: string): WebTabAnswer;
  close(tabId: string): WebTabAnswer;
  setVisible(tabId: string, visible: boolean): WebTabAnswer;
  setBounds(tabId: string, bounds: WebTabBounds): WebTabAnswer;
  readLog<Kind extends keyof WebTabLogs>(
    tabId: string,
    kind: Kind,
    since: number,
  ): LogSlice<WebTabLogs[Kind]>;
}

/** What agents ask to do with the tabs, and what they may do. */
export interface WebViewerConsentOps {
  list(sessionId?: string): { requests: WebConsentRequest[]; grants: WebConsentGrant[] };
  /** False when the question is gone. */
  respond(requestId: string, decision: 'allow' | 'deny'): boolean;
  /** Takes back all that agents may do with the tab. */
  revoke(tabId: string): void;
}

declare module '../context' {
  interface RpcContext {
    webViewer?: WebViewerOps;
    webViewerConsent?: WebViewerConsentOps;
  }
}
