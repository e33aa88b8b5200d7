/*
 * Imitates a web page and its frames, recording what it is told and emitting the events of a load.
 * `load` and `reload` both go through `show`, which updates the main frame before it emits
 * `committed`, so listeners find the new URL and document in place.
 */
import type { ShellDocument, ShellFrame, WebPage, WebPageEvents } from '../../main/src/shell';
import { Events } from '../../main/src/shell/events';

/**
 * Pages and frames draw from the same count, so no page shares its number with a frame: a first
 * page gets 1 and its main frame 2.
 */
let lastId = 0;

/** A foreign page without a browser: whatever it is told to load is there at once. */
export class WebPageStandIn extends Events<WebPageEvents> implements WebPage {
  readonly id = ++lastId;
  readonly loaded: string[] = [];
  readonly mainFrame: FrameStandIn = new FrameStandIn('');
  title = '';
  canGoBack = false;
  canGoForward = false;
  size = { width: 0, height: 0 };
  isShown = false;
  isClosed = false;
  sent: unknown[] = [];

  load(url: string): Promise<boolean> {
    // Only calls of `load` are recorded; going somewhere through `show` or `reload` leaves no
    // entry.
    this.loaded.push(url);
    this.emit('loadStarted');
    this.show(url);
    this.emit('loadStopped');
    return Promise.resolve(true);
  }

  /** The page goes there by itself. */
  show(url: string, isInPage = false): void {
    this.mainFrame.url = url;
    // The frame stays the same object while its document is replaced, even for a move within the
    // page.
    this.mainFrame.document = documentAt(url, `the text of ${url}`);
    this.emit('committed', { url, isInPage });
  }

  reload(): void {
    this.show(this.mainFrame.url);
    this.emit('loadStopped');
  }

  goBack(): void {}
  goForward(): void {}

  setShown(isShown: boolean): void {
    this.isShown = isShown;
  }

  setSize(size: { width: number; height: number }): void {
    this.size = size;
  }

  send(input: unknown): void {
    this.sent.push(input);
  }

  close(): void {
    this.isClosed = true;
  }
}

export class FrameStandIn implements ShellFrame {
  readonly routingId = ++lastId;
  readonly parent = null;
  readonly children: ShellFrame[] = [];
  document: ShellDocument | null = null;

  constructor(
    public url: string,
    text = '',
  ) {
    // An empty URL cannot be parsed, so the frame of a new page has no document until `show` gives
    // it one.
    if (url) this.document = documentAt(url, text);
  }

  isDestroyed(): boolean {
    return false;
  }

  executeJavaScript(): Promise<unknown> {
    throw new Error('A script is meant for one document.');
  }
}

const documentAt = (url: string, text: string): ShellDocument => ({
  origin: new URL(url).origin,
  // The script is not run: whatever it says, the result is the document's text.
  executeJavaScript: () => Promise.resolve(text),
});
