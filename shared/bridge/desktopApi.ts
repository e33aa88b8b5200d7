import type { DesignProtoServerEvent } from '../types/designProtoServer';
import type { PanelEvent, ToolPanel } from '../types/panels';
import type { RunStreamEnvelope } from '../types/runStream';
import type { Session, SessionOutputRecord } from '../types/session';
import type { UpdaterEvent } from '../types/updater';
import type { WebTabInput, WebTabPicture } from '../types/webViewer';
import type { PUSH_CHANNELS, REQUEST_CHANNELS } from './channels';
import type { PageLogLine, Requests } from './requests';

export type Unsubscribe = () => void;

/** What a push channel carries. The line comes with whoever pushes. */
export interface PushedValues {
  'session:updated': [session: Session];
  /** Archived, that is: its record stays. */
  'session:deleted': [session: { id: string }];
  'sessions:loaded': [sessions: Session[]];
  'session:output': [output: SessionOutputRecord];
  'panel:prompt-added': [message: { panelId: string; content: string }];
  'panel:response-added': [message: { panelId: string; content: string }];
  'panel:created': [panel: ToolPanel];
  'panel:updated': [panel: ToolPanel];
  'panel:deleted': [panel: { panelId: string; sessionId: string }];
  /** `panelId` is null when the session has no panel left. */
  'panel:activeChanged': [change: { sessionId: string; panelId: string | null }];
  'panel:event': [event: PanelEvent];
  /** What a terminal printed, as it came: the user's own, and that of an agent. */
  [channel: `halvoran:shell:${string}` | `halvoran:pty:${string}`]: [output: string];
  /** What the agent of a chat is writing. The whole message follows by 'session:output'. */
  [channel: `halvoran:words:${string}`]: [piece: SessionOutputRecord];
  [channel: `halvoran:stream:${string}`]: [event: RunStreamEnvelope];
  /** How the page in a browser tab looks, and which shape the pointer has there. */
  [channel: `halvoran:web-tab:${string}`]: [news: WebTabPicture];
  'main-log': [level: PageLogLine['level'], message: string];
  'updater:event': [event: UpdaterEvent];
  'design:proto-server:event': [event: DesignProtoServerEvent];
}

type Request<Channel> = Channel extends keyof Requests
  ? Requests[Channel]
  : (...args: unknown[]) => Promise<unknown>;

type Subscription<Channel> = (
  callback: (
    ...values: Channel extends keyof PushedValues ? PushedValues[Channel] : [value: unknown]
  ) => void,
) => Unsubscribe;

type RequestGroups = {
  [Group in keyof typeof REQUEST_CHANNELS]: {
    [Method in keyof (typeof REQUEST_CHANNELS)[Group]]: Request<(typeof REQUEST_CHANNELS)[Group][Method]>;
  };
};

type PushGroups = {
  [Group in keyof typeof PUSH_CHANNELS]: {
    [Method in keyof (typeof PUSH_CHANNELS)[Group]]: Subscription<(typeof PUSH_CHANNELS)[Group][Method]>;
  };
};

export type DesktopApi = RequestGroups &
  PushGroups & {
    /** The same short list as `desktopBridge.invoke`. */
    invoke(channel: string, ...args: unknown[]): Promise<unknown>;
    /** Where a file or a folder lies that the user dropped on the page. */
    getPathOfFile(file: File): Promise<string>;
    webTabs: {
      /** Hands a browser tab what the person does in its picture. */
      send(tabId: string, input: WebTabInput): void;
    };
    telemetry: {
      /** Counts a use. Nothing answers, and nothing fails. */
      track(event: { eventName: string; properties?: Record<string, unknown> }): void;
      /** Whether the main process reports errors in this run. */
      isSentryActive(): boolean;
    };
  };
