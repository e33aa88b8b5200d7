import type { EventSource } from './events';

/** One frame of a page. Reading a frame that is gone throws. */
export interface ShellFrame {
  readonly url: string;
  /** Null for the top frame. */
  readonly parent: ShellFrame | null;
  /** Tells the frames of one page apart, and stays the same while the frame lives. */
  readonly routingId: number;
  /** The operating system's id of the process that renders the frame. */
  readonly processId: number;
  readonly children: ShellFrame[];
  isDestroyed(): boolean;
  /** Runs a script in the frame, without a user gesture, and answers its value. */
  executeJavaScript(code: string): Promise<unknown>;
}

export interface FrameNavigation {
  frame: ShellFrame | null;
  targetUrl: string;
  isMainFrame: boolean;
  /** Cancels the navigation. Works only while the listener runs. */
  preventDefault(): void;
}

export interface ConsoleMessage {
  level: 'debug' | 'info' | 'warning' | 'error';
  message: string;
  line: number;
  /** The address of the script that wrote the message. */
  source: string;
  frame: ShellFrame | null;
}

export type PageEvents = {
  destroyed: [];
  willFrameNavigate: [navigation: FrameNavigation];
  navigationStarted: [navigation: { url: string; isMainFrame: boolean; isSameDocument: boolean }];
  consoleMessage: [message: ConsoleMessage];
  renderProcessGone: [details: { reason: string }];
};

/** What a window or a web tab shows. */
export interface ShellPage extends EventSource<PageEvents> {
  readonly id: number;
  /** Null once the page is gone. */
  readonly mainFrame: ShellFrame | null;
  zoomFactor: number;
  isDestroyed(): boolean;
  /** One way, in order. Dropped when the page is gone or shows a document that is not the program's own. */
  send(channel: string, ...args: unknown[]): void;
  focus(): void;
}
