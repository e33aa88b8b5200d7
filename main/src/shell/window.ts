import { setTimeout as wait } from 'node:timers/promises';
import { type BrowserProcess, HIDDEN_POSITION } from './browserProcess';
import { type DevToolsSession, whileItLasts } from './devToolsPipe';
import { type EventSource, Events } from './events';
import { BrowserPage, type PageOptions, type ShellPage } from './page';

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WindowEvents = {
  /** Once, after the page has painted for the first time. */
  readyToShow: [];
  moved: [];
  resized: [];
  /** Maximised, minimised, full screen, or back to normal. */
  stateChanged: [];
  /** The user wanted to close a window that is held open. */
  closeWanted: [];
  closed: [];
};

export interface ShellWindow extends EventSource<WindowEvents> {
  readonly page: ShellPage;
  /** Ends once the page has loaded; rejects when it cannot be. */
  loadUrl(url: string): Promise<void>;
  show(): void;
  maximize(): void;
  restore(): void;
  focus(): void;
  close(): void;
  /** Until it is let go, the window stays when the user closes it, and "closeWanted" tells. */
  holdOpen(isHeld: boolean): void;
  setTitle(title: string): void;
  isDestroyed(): boolean;
  isMaximized(): boolean;
  isMinimized(): boolean;
  isFullScreen(): boolean;
  getBounds(): Rectangle;
}

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** The browser reports no moves, so we look. */
const LOOK_INTERVAL_MS = 500;

/** A page that paints nothing at all is shown as well. */
const LONGEST_WAIT_FOR_PAINT_MS = 2000;

/** A window of the browser, hidden until it is shown. */
export class BrowserWindow extends Events<WindowEvents> implements ShellWindow {
  private state: WindowState = 'normal';
  private isHidden = true;
  private isClosed = false;
  private hasPainted = false;
  private isHeld = false;
  /** From the moment in which the page wants to reload or go elsewhere until it has, or stays after all. */
  private isNavigating = false;

  private constructor(
    private readonly browser: BrowserProcess,
    private readonly session: DevToolsSession,
    private readonly windowId: number,
    readonly page: BrowserPage,
    private bounds: Rectangle,
  ) {
    super();
  }

  /** Takes over the window that the browser opened at its start. */
  static async open(
    browser: BrowserProcess,
    bounds: Rectangle,
    options: PageOptions,
  ): Promise<BrowserWindow> {
    const { targetId, sessionId } = browser.firstPage;
    const session = browser.pipe.session(sessionId);
    const page = new BrowserPage(browser.pipe, session, targetId, options);
    const [{ windowId }] = await Promise.all([
      browser.session.send('Browser.getWindowForTarget', { targetId }),
      page.prepare(),
    ]);
    const window = new BrowserWindow(browser, session, windowId, page, bounds);
    window.place({ ...bounds, x: HIDDEN_POSITION, y: HIDDEN_POSITION });
    window.watch();
    return window;
  }

  async loadUrl(url: string): Promise<void> {
    const { errorText } = await this.session.send('Page.navigate', { url });
    if (errorText) throw new Error(`${url} cannot be loaded: ${errorText}`);
    const painted = this.inPage(`new Promise((done) =>
      new PerformanceObserver(() => done()).observe({ type: 'paint', buffered: true }))`);
    const patience = wait(LONGEST_WAIT_FOR_PAINT_MS, undefined, { ref: false });
    whileItLasts(Promise.race([painted, patience]).then(() => this.announceFirstPaint()));
    const loaded = this.inPage(`new Promise((done) =>
      document.readyState === 'complete' ? done() : addEventListener('load', () => done()))`);
    await loaded.catch(() => {}); // a page that crashes meanwhile has an event of its own
  }

  show(): void {
    if (!this.isHidden) return;
    this.isHidden = false;
    this.place(this.bounds);
  }

  maximize(): void {
    this.show();
    this.changeState('maximized');
  }

  restore(): void {
    this.changeState('normal');
  }

  focus(): void {
    this.page.focus();
  }

  close(): void {
    whileItLasts(this.browser.session.send('Target.closeTarget', { targetId: this.page.targetId }));
  }

  holdOpen(isHeld: boolean): void {
    this.isHeld = isHeld;
    this.guardPage();
  }

  setTitle(title: string): void {
    whileItLasts(this.inPage(`document.title = ${JSON.stringify(title)}`));
  }

  isDestroyed(): boolean {
    return this.isClosed;
  }

  isMaximized(): boolean {
    return this.state === 'maximized';
  }

  isMinimized(): boolean {
    return this.state === 'minimized';
  }

  isFullScreen(): boolean {
    return this.state === 'fullscreen';
  }

  getBounds(): Rectangle {
    return this.bounds;
  }

  private announceFirstPaint(): void {
    if (this.hasPainted) return;
    this.hasPainted = true;
    this.emit('readyToShow');
  }

  private inPage(expression: string): Promise<unknown> {
    return this.session.send('Runtime.evaluate', { expression, awaitPromise: true });
  }

  private guardPage(): void {
    const expression = `onbeforeunload = ${this.isHeld ? '(event) => event.preventDefault()' : 'null'}`;
    // Without a gesture the browser would not ask a page that nobody has used yet.
    whileItLasts(this.session.send('Runtime.evaluate', { expression, userGesture: true }));
  }

  private place({ x, y, width, height }: Rectangle): void {
    const bounds = { left: x, top: y, width, height };
    whileItLasts(this.browser.session.send('Browser.setWindowBounds', { windowId: this.windowId, bounds }));
  }

  private changeState(windowState: WindowState): void {
    const change = { windowId: this.windowId, bounds: { windowState } };
    whileItLasts(this.browser.session.send('Browser.setWindowBounds', change).then(() => this.look()));
  }

  private watch(): void {
    const timer = setInterval(() => whileItLasts(this.look()), LOOK_INTERVAL_MS).unref();
    this.browser.on('pageClosed', (targetId) => {
      if (targetId !== this.page.targetId || this.isClosed) return;
      clearInterval(timer);
      this.isClosed = true;
      this.page.destroy();
      this.emit('closed');
    });
    this.watchLeaving();
    this.browser.on('extraWindow', ({ openerFrameId }) => this.page.refuseWindow(openerFrameId));
  }

  /** The browser asks the same when a page reloads and when its window closes. Only a navigation is announced. */
  private watchLeaving(): void {
    const { session, page } = this;
    const note = (isNavigating: boolean) => (event: { frameId: string; navigationType?: string }) => {
      if (event.frameId !== page.targetId || /samedocument/i.test(event.navigationType ?? '')) return;
      this.isNavigating = isNavigating;
    };
    session.on('Page.frameRequestedNavigation', note(true));
    session.on('Page.frameStartedNavigating', note(true));
    session.on('Page.frameStoppedLoading', note(false));
    session.on('Page.domContentEventFired', () => this.isHeld && this.guardPage());
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.isNavigating;
      whileItLasts(session.send('Page.handleJavaScriptDialog', { accept }));
      if (!accept) this.emit('closeWanted');
    });
  }

  private async look(): Promise<void> {
    if (this.isHidden) return;
    const { bounds } = await this.browser.session.send('Browser.getWindowBounds', {
      windowId: this.windowId,
    });
    const before = this.bounds;
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    this.bounds = { x: left, y: top, width, height };
    if (windowState !== this.state) {
      this.state = windowState;
      this.emit('stateChanged');
    }
    if (before.x !== left || before.y !== top) this.emit('moved');
    if (before.width !== width || before.height !== height) this.emit('resized');
  }
}
