/** The browser tabs of a session, as the main process tells of them. */

import type { PressedKey } from './keyboardShortcuts';
import type { ReservedChordAction } from './reservedChords';

/**
 * "live": shown. "hidden": its page runs on unseen. "evicted": only its address is left, and it is loaded when it is
 * needed. The last three wait for the person: "crashed" for a reload, the others for another address.
 */
export type WebTabState = 'live' | 'hidden' | 'evicted' | 'crashed' | 'auth_required' | 'certificate_error';

/** Why nothing became of what was wanted of a tab. Agents read these codes, too. */
export type WebTabRefusalCode =
  | 'viewer_disabled'
  | 'tab_limit_reached'
  | 'rate_limited'
  | 'tab_exists'
  | 'tab_not_found'
  | 'tab_crashed'
  | 'tab_evicted'
  | 'no_history'
  | 'no_window'
  | 'navigation_failed'
  | 'invalid_arguments: url must be http(s)';

export interface WebTabSnapshot {
  tabId: string;
  sessionId: string;
  state: WebTabState;
  currentUrl: string | null;
  title: string | null;
  openedBy: 'user' | 'agent';
  openedByRunId: string | null;
  /** A person has clicked or typed in it at some time. */
  humanTouched: boolean;
  /** The same of any tab that shares its cookies, those that are closed included. */
  partitionHumanTouched: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  loading: boolean;
  /** Why the last load failed, as the browser names it. */
  blockedReason: string | null;
}

/** A tab of an earlier run, in its place in the strip. */
export interface RestoredWebTab {
  tabId: string;
  initialUrl: string;
  currentUrl: string | null;
  title: string | null;
  openedBy: 'user' | 'agent';
  openedByRunId: string | null;
  humanTouched: boolean;
  position: number;
}

export interface WebTabBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WebTabEvent =
  | { kind: 'state'; snapshot: WebTabSnapshot }
  /** The person's click in a page has opened it. */
  | { kind: 'opened'; tabId: string; byTabId: string }
  /** With the reason "crashed" the tab stays, and can be loaded again. */
  | {
      kind: 'closed';
      tabId: string;
      reason: 'closed' | 'disposed' | 'crashed';
      /** Its page had opened this one. */
      returnToTabId?: string;
    }
  /** The person has taken a file of the page, which lies there now. */
  | { kind: 'saved'; tabId: string; path: string }
  /** Keys of ours were pressed in the page. */
  | { kind: 'chord'; tabId: string; action: ReservedChordAction };

/** Each tab pushes its pictures on a channel of its own. */
export const WEB_TAB_PICTURE_PREFIX = 'halvoran:web-tab:';
export const WEB_TAB_INPUT_CHANNEL = 'web-tab:input';

export type WebTabPicture =
  /** A JPEG in base64. Whoever gets it says so at once, with "arrived"; the next one waits for that. */
  | { kind: 'picture'; data: string }
  /** As CSS names it. */
  | { kind: 'pointerShape'; shape: string };

export interface PointerModifiers {
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}

/** What a person does in a tab. Places are measured from its upper left corner, in pixels of our page. */
export type WebTabInput =
  | ({ kind: 'keyDown'; isRepeat: boolean } & KeyStroke)
  | ({ kind: 'keyUp' } & KeyStroke)
  | ({ kind: 'press' | 'release'; button: PointerButton; clicks: number } & PointerPlace)
  | ({ kind: 'move' } & PointerPlace)
  | ({ kind: 'wheel'; deltaX: number; deltaY: number } & PointerPlace)
  /** Still being composed: an accent, or characters that are spelt out. */
  | { kind: 'compose'; text: string }
  | { kind: 'type'; text: string }
  | ({ kind: 'paste' } & PastedText)
  | { kind: 'pasteFiles'; files: PastedFile[] }
  | { kind: 'arrived' };

export interface PastedText {
  text: string;
  /** The same with its links, lists and the like. Empty without any. */
  html: string;
}

export interface PastedFile {
  name: string;
  type: string;
  /** In base64. */
  data: string;
}

export type PointerButton = 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';

export interface KeyStroke extends PressedKey {
  /** The number by which older pages know the key. */
  keyCode: number;
  /** 0, or which of two equal keys it is. */
  location: number;
  /** What the key types, if anything. */
  text: string;
}

interface PointerPlace extends PointerModifiers {
  x: number;
  y: number;
  /** All buttons that are held, as mouse events count them. */
  buttons: number;
}

/** What an agent may do with a tab. Whoever may drive it may read it as well. */
export type WebTabCapability = 'observe' | 'drive';

/** An agent waits for the person's word. */
export interface WebConsentRequest {
  requestId: string;
  sessionId: string;
  tabId: string;
  runId: string;
  capability: WebTabCapability;
  origin: string | null;
  reason: string | null;
  /** Milliseconds since 1970, as all times here. */
  requestedAt: number;
}

export interface WebConsentGrant {
  grantId: string;
  sessionId: string;
  tabId: string;
  runId: string;
  capability: WebTabCapability;
  origin: string | null;
  grantedAt: number;
}

export type WebConsentEvent =
  | { kind: 'requested'; sessionId: string; request: WebConsentRequest }
  | { kind: 'resolved'; sessionId: string; requestId: string; tabId: string }
  /** A grant began or ended. */
  | { kind: 'grants'; sessionId: string; tabId: string };

interface LogEntry {
  /** Counts up from 1, in each log of each tab. */
  seq: number;
  /** Milliseconds since 1970. */
  at: number;
  /** Of the frame that it comes from. */
  frameOrigin: string | null;
}

export interface WebConsoleEntry extends LogEntry {
  level: 'debug' | 'info' | 'warning' | 'error';
  message: string;
  /** The address of the script, and the line in it. */
  source: string | null;
  line: number;
  frameUrl: string | null;
}

export interface WebNetworkEntry extends LogEntry {
  url: string | null;
  method: string;
  /** Null while nothing has answered. */
  status: number | null;
  /** Why there was no answer. */
  error: string | null;
  durationMs: number | null;
}

export interface WebNavigationEntry extends LogEntry {
  kind: 'fail' | 'crash';
  url: string | null;
  detail: string;
}

export interface WebTabLogs {
  console: WebConsoleEntry;
  network: WebNetworkEntry;
  navigation: WebNavigationEntry;
}

/** What a log holds after a certain entry. */
export interface LogSlice<Entry> {
  entries: Entry[];
  /** Asks for what comes later. */
  cursor: number;
  /** How many entries in between are lost. */
  gap: number;
}
