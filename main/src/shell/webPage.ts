import type { PastedText } from '../../../shared/types/webViewer';
import type { BrowserProcess, PageTarget } from './browserProcess';
import { type DevToolsSession, whileItLasts } from './devToolsPipe';
import { type BeginningDownload, type Download, downloadOf } from './downloads';
import { type EventSource, Events } from './events';
import {
  copyButtonScript,
  type FromForeignPage,
  fillClipboardScript,
  foreignPageScript,
  pasteFilesScript,
  TELL_FUNCTION,
} from './foreignPageScript';
import { ISOLATED_WORLD } from './frames';
import { netErrorCode } from './netErrors';
import { BrowserPage, type ConsoleMessage, nextPageId, type ShellFrame } from './page';
import { type PageInput, pressPaste, sendInput } from './webInput';

export type WebPageEvents = {
  loadStarted: [];
  /** Also when it failed. */
  loadStopped: [];
  /** The page shows this address now. Error pages of the browser are none. */
  committed: [navigation: { url: string; isInPage: boolean }];
  /** The page itself could not be loaded. `error` is the browser's name for the reason, "ERR_NAME_NOT_RESOLVED". */
  loadFailed: [failure: { code: number; error: string; url: string }];
  /** Its title, or whether one can go back and forth in it. */
  changed: [];
  /** Its process has crashed, its browser ended, or it has closed itself: "closed". Nothing brings this page back. */
  gone: [reason: string];
  consoleMessage: [message: ConsoleMessage];
  request: [step: RequestStep];
  contextMenu: [menu: { x: number; y: number; link: string; selection: string }];
  pointerShape: [shape: string];
  /** The person has copied this. It is not in the system's clipboard yet. */
  copied: [text: string];
  /** The page asked for a window. Whoever wants to show one opens it, or takes the one that comes along. */
  windowWanted: [wish: WindowWish];
  /** The person has pressed a field for files. */
  filesWanted: [wish: { isMultiple: boolean; give: (paths: string[]) => void }];
  downloadWanted: [download: Download];
  /** A JPEG in base64. */
  picture: [data: string];
};

export interface WindowWish {
  url: string;
  byPerson: boolean;
  /** The person wants to stay where they are: a link that was pressed with Control or the middle button. */
  isBehind: boolean;
  /** The window itself, where the page stays in touch with it. It must be shown or closed. */
  window?: WebPage;
}

/** What becomes of one request. The times are in seconds. */
export type RequestStep =
  | {
      kind: 'started';
      id: string;
      url: string;
      method: string;
      at: number;
      frame: ShellFrame | null;
      /** It is for what the frame will show, not for what it shows. */
      isDocument: boolean;
    }
  | { kind: 'answered'; id: string; status: number }
  | { kind: 'ended'; id: string; at: number; error?: string };

/** Somebody else's page. It runs in a browser of its own that nobody sees, and shows itself in pictures. */
export interface WebPage extends EventSource<WebPageEvents> {
  readonly id: number;
  /** Null while the browser is still opening the page. */
  readonly mainFrame: ShellFrame | null;
  readonly title: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** Answers whether the address was loaded. If not, "loadFailed" tells why, unless something else was loaded. */
  load(url: string): Promise<boolean>;
  reload(): void;
  goBack(): void;
  goForward(): void;
  /** A page that is not shown draws nothing, and sends no pictures. */
  setShown(isShown: boolean): void;
  setSize(size: { width: number; height: number }): void;
  send(input: PageInput): void;
  close(): void;
}

export const WEB_PAGE_SIZE = { width: 1280, height: 800 };

const BROWSER_ENDED = 'The browser has ended.';
const JPEG_QUALITY = 85;
const SETTLING_MS = 300;
/** From pressing a button to what the page makes of it, when the machine is busy. */
const CLICK_MS = 3000;

/** An empty page, and where it was opened. */
export interface OpenedTarget {
  browser: BrowserProcess;
  target: PageTarget;
  /** Of a page whose cookies are kept in memory. */
  browserContextId?: string;
  /** Where files wait that pages want to give to the person. */
  downloads: string;
}

interface OpenedPage {
  browser: BrowserProcess;
  session: DevToolsSession;
  windowId: number;
  targetId: string;
}

/** What is asked of the page while the browser is still opening it waits, and is done in order. */
export class BrowserWebPage extends Events<WebPageEvents> implements WebPage {
  readonly id = nextPageId();
  title = '';
  canGoBack = false;
  canGoForward = false;
  private page: BrowserPage | null = null;
  private readonly opened: Promise<OpenedPage>;
  private isClosed = false;
  private isShown = false;
  private size = WEB_PAGE_SIZE;
  private pointer = { x: 0, y: 0 };
  private lastPressAt = Number.NEGATIVE_INFINITY;
  /** Why documents could not be loaded, by the number under which the browser loads them. */
  private readonly failures = new Map<string, string>();
  /** What the person has asked for, until the browser has opened a window that the page can speak to. */
  private askedFor: string | undefined;

  constructor(
    opening: Promise<OpenedTarget>,
    /** It may lie in one window of the browser together with other pages. */
    private sharesWindow = false,
  ) {
    super();
    this.opened = opening.then((opened) => this.prepare(opened));
    this.opened.catch((error) => this.end(String(error)));
  }

  get mainFrame(): ShellFrame | null {
    return this.page?.mainFrame ?? null;
  }

  async load(url: string): Promise<boolean> {
    try {
      const { session } = await this.opened;
      const ended = this.nextLoad();
      const { errorText, loaderId } = await session.send('Page.navigate', { url });
      if (errorText === 'net::ERR_ABORTED') return false;
      if (loaderId) await ended; // a place in the same document is reached at once
      return !errorText && !this.isClosed;
    } catch {
      return false; // the page is gone, which is told by an event of its own
    }
  }

  reload(): void {
    this.inSession((session) => session.send('Page.reload'));
  }

  goBack(): void {
    this.step(-1);
  }

  goForward(): void {
    this.step(1);
  }

  setShown(isShown: boolean): void {
    if (isShown === this.isShown) return;
    this.isShown = isShown;
    this.whenOpened((opened) => this.showOrHide(opened));
  }

  setSize({ width, height }: { width: number; height: number }): void {
    if (width < 1 || height < 1 || (width === this.size.width && height === this.size.height)) return;
    this.size = { width, height };
    this.inSession((session) => this.applySize(session));
  }

  send(input: PageInput): void {
    if ('x' in input) this.pointer = { x: input.x, y: input.y };
    if (input.kind === 'press') this.lastPressAt = performance.now();
    this.inSession((session) => {
      if (input.kind === 'paste') return paste(session, input);
      if (input.kind !== 'pasteFiles') return sendInput(session, input);
      return session.send('Runtime.evaluate', {
        expression: pasteFilesScript(input.files),
        userGesture: true,
      });
    });
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.whenOpened(({ browser, targetId }) => browser.session.send('Target.closeTarget', { targetId }));
  }

  private async prepare(where: OpenedTarget): Promise<OpenedPage> {
    const { browser, browserContextId, downloads } = where;
    const { targetId, sessionId } = where.target;
    const session = browser.pipe.session(sessionId);
    const page = new BrowserPage(browser.pipe, session, targetId, {
      isForeign: true,
      prepareSession: (ofFrames) => this.prepareSession(ofFrames, browser),
    });
    this.page = page;
    page.on('consoleMessage', (message) => this.emit('consoleMessage', message));
    page.on('renderProcessGone', ({ reason }) => this.end(reason));
    const offerDownload = ({ frameId, ...download }: BeginningDownload & { frameId: string }) => {
      if (!page.frameOf(frameId)) return;
      this.emit('downloadWanted', downloadOf(download, browser.session, downloads, browserContextId));
    };
    browser.session.on('Browser.downloadWillBegin', offerDownload);
    // The browser outlives its pages, and would hold on to all that listen to it.
    const stopListening = [
      () => browser.session.off('Browser.downloadWillBegin', offerDownload),
      () => browser.pipe.endSession(sessionId),
      browser.on('pageClosed', async (closed) => {
        if (closed !== targetId) return;
        for (const stop of stopListening) stop();
        this.end((await browser.isStaying()) ? 'closed' : BROWSER_ENDED);
      }),
      browser.on('extraWindow', ({ openerFrameId = '', adopt }) => {
        const url = page.frameOf(openerFrameId) ? this.askedFor : undefined;
        if (url === undefined) return;
        this.askedFor = undefined;
        this.sharesWindow = true;
        const window = new BrowserWebPage(Promise.resolve({ ...where, target: adopt() }), true);
        this.emit('windowWanted', { url, byPerson: true, isBehind: false, window });
      }),
      browser.on('exit', () => this.end(BROWSER_ENDED)),
    ];
    this.followLoading(session, targetId);
    session.on('Page.javascriptDialogOpening', ({ type }) =>
      // The page stands still until somebody answers. Whoever leaves it has decided to.
      whileItLasts(session.send('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })),
    );
    session.on('Page.screencastFrame', ({ data, sessionId: number }) => {
      whileItLasts(session.send('Page.screencastFrameAck', { sessionId: number }));
      if (this.isShown) this.emit('picture', data);
    });

    const [{ windowId }] = await Promise.all([
      browser.session.send('Browser.getWindowForTarget', { targetId }),
      page.prepare(),
      this.applySize(session),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    const opened = { browser, session, windowId, targetId };
    if (!this.isShown) await this.showOrHide(opened);
    return opened;
  }

  /** Once for each process that draws a part of the page. */
  private async prepareSession(session: DevToolsSession, browser: BrowserProcess): Promise<void> {
    session.on('Network.requestWillBeSent', (event) => {
      const { requestId, loaderId, frameId = '', request, timestamp: at } = event;
      const { url, method } = request;
      const frame = this.page?.frameOf(frameId) ?? null;
      const isDocument = requestId === loaderId;
      this.emit('request', { kind: 'started', id: requestId, url, method, at, frame, isDocument });
    });
    session.on('Network.responseReceived', ({ requestId, response: { status } }) =>
      this.emit('request', { kind: 'answered', id: requestId, status }),
    );
    session.on('Network.loadingFinished', ({ requestId, timestamp }) =>
      this.emit('request', { kind: 'ended', id: requestId, at: timestamp }),
    );
    session.on('Network.loadingFailed', ({ requestId, type, timestamp, errorText }) => {
      const error = errorText.replace(/^net::/, '');
      if (type === 'Document' && error !== 'ERR_ABORTED') this.failures.set(requestId, error);
      this.emit('request', { kind: 'ended', id: requestId, at: timestamp, error });
    });
    session.on('Page.windowOpen', ({ url, userGesture, windowFeatures }) => {
      if (userGesture) this.lastPressAt = Number.NEGATIVE_INFINITY;
      const staysInTouch = !windowFeatures.some((name) => name === 'noopener' || name === 'noreferrer');
      this.askedFor = userGesture && staysInTouch ? url : undefined;
      if (this.askedFor === undefined)
        this.emit('windowWanted', { url, byPerson: userGesture, isBehind: false });
    });
    session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (disposition === 'currentTab') return;
      // A script can pretend such a click, but not that somebody has just pressed a button. Each press opens one window.
      const byPerson = performance.now() - this.lastPressAt < CLICK_MS;
      this.lastPressAt = Number.NEGATIVE_INFINITY;
      this.emit('windowWanted', { url, byPerson, isBehind: true });
    });
    session.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
      const give = (files: string[]) =>
        whileItLasts(session.send('DOM.setFileInputFiles', { files, backendNodeId }));
      if (backendNodeId) this.emit('filesWanted', { isMultiple: mode === 'selectMultiple', give });
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === TELL_FUNCTION) this.hear(JSON.parse(payload));
    });
    await Promise.all([
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      session.send('Network.setUserAgentOverride', ordinaryUserAgent(browser)),
      session.send('Runtime.addBinding', { name: TELL_FUNCTION, executionContextName: ISOLATED_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: foreignPageScript,
        worldName: ISOLATED_WORLD,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: copyButtonScript }),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
    ]);
  }

  /** Ends with the loading of the next document. */
  private nextLoad(): Promise<void> {
    return new Promise((resolve) => {
      let hasArrived = false;
      const stopListening = [
        this.on('committed', ({ isInPage }) => void (hasArrived ||= !isInPage)),
        this.on('loadFailed', () => void (hasArrived = true)),
        this.on('loadStopped', () => hasArrived && end()),
        this.on('gone', () => end()),
      ];
      const end = () => {
        for (const stop of stopListening) stop();
        resolve();
      };
    });
  }

  private followLoading(session: DevToolsSession, targetId: string): void {
    let hasDocument = false; // the empty page in the beginning is none
    session.on('Page.frameStartedLoading', ({ frameId }) => frameId === targetId && this.emit('loadStarted'));
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!hasDocument || frameId !== targetId) return;
      this.lookIntoHistory(session);
      this.emit('loadStopped');
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      const { id, loaderId, url, urlFragment = '', unreachableUrl } = frame;
      if (id !== targetId) return;
      hasDocument ||= url !== 'about:blank';
      this.lookIntoHistory(session);
      if (unreachableUrl) {
        const error = this.failures.get(loaderId) ?? 'ERR_FAILED';
        this.emit('loadFailed', { code: netErrorCode(error), error, url: unreachableUrl });
      } else if (url !== 'about:blank') {
        this.title = '';
        this.emit('committed', { url: url + urlFragment, isInPage: false });
      }
      this.failures.delete(loaderId);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== targetId) return;
      this.lookIntoHistory(session);
      this.emit('committed', { url, isInPage: true });
    });
  }

  private hear(message: FromForeignPage): void {
    switch (message.kind) {
      case 'title':
        this.title = message.title;
        return this.emit('changed');
      case 'pointerShape':
        return this.emit('pointerShape', ordinaryShape(message.shape));
      case 'copied':
        return this.emit('copied', message.text);
      case 'contextMenu':
        return this.emit('contextMenu', { ...this.pointer, ...message });
    }
  }

  /** The page tells where it is before its browser has noted it down, so we look twice. */
  private lookIntoHistory(session: DevToolsSession): void {
    const look = async () => {
      const { entries, current } = await readHistory(session);
      const [canGoBack, canGoForward] = [current > 0, current < entries.length - 1];
      if (canGoBack === this.canGoBack && canGoForward === this.canGoForward) return;
      Object.assign(this, { canGoBack, canGoForward });
      this.emit('changed');
    };
    whileItLasts(look());
    setTimeout(() => whileItLasts(look()), SETTLING_MS).unref();
  }

  private step(by: -1 | 1): void {
    this.inSession(async (session) => {
      const { entries, current } = await readHistory(session);
      const entryId = entries[current + by];
      if (entryId !== undefined) await session.send('Page.navigateToHistoryEntry', { entryId });
    });
  }

  private async showOrHide({ browser, session, windowId }: OpenedPage): Promise<void> {
    const windowState = this.isShown ? 'normal' : 'minimized';
    const change = this.sharesWindow
      ? this.isShown && session.send('Page.bringToFront')
      : browser.session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    const stream = this.isShown
      ? session.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY })
      : session.send('Page.stopScreencast');
    await Promise.all([change, stream]);
  }

  private applySize(session: DevToolsSession): Promise<unknown> {
    return session.send('Emulation.setDeviceMetricsOverride', {
      ...this.size,
      deviceScaleFactor: 0,
      mobile: false,
    });
  }

  private inSession(work: (session: DevToolsSession) => Promise<unknown>): void {
    this.whenOpened(({ session }) => work(session));
  }

  private whenOpened(work: (opened: OpenedPage) => Promise<unknown>): void {
    whileItLasts(this.opened.then(work));
  }

  private end(reason: string): void {
    if (this.isClosed) return;
    this.close();
    this.page?.destroy();
    this.emit('gone', reason);
  }
}

/** A page may name pictures of its own, ahead of an ordinary shape. Nobody else loads anything for it. */
const ordinaryShape = (shape: string): string => /[a-z-]+$/.exec(shape)?.[0] ?? 'default';

/** As with the keyboard, so that pages which do something of their own with what is pasted can do so. */
async function paste(session: DevToolsSession, pasted: PastedText): Promise<void> {
  const { text } = pasted;
  const expression = fillClipboardScript(pasted);
  const { result } = await session.send('Runtime.evaluate', { expression, userGesture: true });
  await (result.value === true ? pressPaste(session) : session.send('Input.insertText', { text }));
}

/** Without the empty page with which the window began. */
async function readHistory(session: DevToolsSession): Promise<{ entries: number[]; current: number }> {
  const { entries, currentIndex } = await session.send('Page.getNavigationHistory');
  const beginning = entries[0]?.url === 'about:blank' ? 1 : 0;
  return { entries: entries.slice(beginning).map(({ id }) => id), current: currentIndex - beginning };
}

/** Many sites refuse a browser that says that nobody sees it. */
function ordinaryUserAgent({ userAgent, version }: BrowserProcess) {
  const [major = ''] = version.replace(/^.*\//, '').split('.');
  return {
    userAgent: userAgent.replace('Headless', ''),
    userAgentMetadata: {
      brands: [
        { brand: 'Chromium', version: major },
        { brand: 'Not=A?Brand', version: '24' },
      ],
      platform: { darwin: 'macOS', win32: 'Windows' }[process.platform as string] ?? 'Linux',
      platformVersion: '',
      architecture: process.arch.startsWith('arm') ? 'arm' : 'x86',
      model: '',
      mobile: false,
    },
  };
}
