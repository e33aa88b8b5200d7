import {
  DELIVER_FUNCTION,
  FILE_FUNCTION,
  type FromPage,
  POST_FUNCTION,
  packList,
  type ToPage,
} from './bridgeWire';
import { type DevToolsPipe, type DevToolsSession, whileItLasts } from './devToolsPipe';
import { type EventSource, Events } from './events';
import { readFrameProcesses } from './frameProcesses';
import { type Frame, type FrameDocument, FrameTree } from './frames';
import { Navigations } from './navigations';

export interface ScriptOptions {
  /** Sees the document's elements, but none of its scripts and variables, and is seen by none of them. */
  isIsolated?: boolean;
  /** Ends the script, also one that runs in circles, with a `ScriptTimeoutError`. */
  timeoutMs?: number;
}

/** What a frame shows until it goes elsewhere or reloads. Scripts meant for it never run in the next document. */
export interface ShellDocument {
  /** "null" when it has none that others could share, and "://" or empty while it is not known. */
  readonly origin: string;
  executeJavaScript(code: string, options?: ScriptOptions): Promise<unknown>;
}

/** One frame of a page. Reading a frame that is gone throws. */
export interface ShellFrame {
  readonly url: string;
  /** Null for the top frame. */
  readonly parent: ShellFrame | null;
  /** Tells the frames of one page apart, and stays the same while the frame lives. */
  readonly routingId: number;
  readonly children: ShellFrame[];
  readonly document: ShellDocument | null;
  isDestroyed(): boolean;
  /** Runs a script in the frame, without a user gesture, and answers its value. */
  executeJavaScript(code: string, options?: ScriptOptions): Promise<unknown>;
}

export interface FrameNavigation {
  frame: ShellFrame;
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
  /** Null when it has gone on meanwhile. */
  frame: ShellFrame | null;
}

export type PageEvents = {
  destroyed: [];
  willFrameNavigate: [navigation: FrameNavigation];
  navigationStarted: [navigation: { url: string; isMainFrame: boolean; isSameDocument: boolean }];
  /** The top document asked for another window, for this address. No page ever gets one. */
  windowWanted: [url: string];
  consoleMessage: [message: ConsoleMessage];
  /** By the program's own document. Each of its listeners counts. */
  listenedTo: [channel: string];
  renderProcessGone: [details: { reason: string }];
};

/** What a window or a web tab shows. */
export interface ShellPage extends EventSource<PageEvents> {
  readonly id: number;
  readonly mainFrame: ShellFrame;
  isDestroyed(): boolean;
  /** One way, in order. Dropped when the page is gone or shows a document that is not the program's own. */
  send(channel: string, ...args: unknown[]): void;
  focus(): void;
  setZoomFactor(factor: number): void;
  getZoomFactor(): number;
  /** The operating system's process that draws each frame. */
  readFrameProcesses(): Promise<Map<ShellFrame, number>>;
}

export interface PageOptions {
  /** Somebody else's page, which may go where it likes. Otherwise each navigation waits for a verdict. */
  isForeign?: boolean;
  /** Runs for each process that draws a part of the page, ahead of the page's own scripts there. */
  prepareSession?: (session: DevToolsSession) => Promise<unknown>;
  /** Runs ahead of the page's own scripts, in every document. Takes its way out with `openBridgePort`. */
  bridgeScript?: string;
  onMessage?: (page: BrowserPage, document: FrameDocument, message: FromPage) => void;
}

/** Longer batches would hold up the page's own work. */
const LONGEST_BATCH = 256 * 1024;
/** Enough that the page never waits for the next one. */
const MOST_UNDER_WAY = 8;

let lastPageId = 0;

export const nextPageId = (): number => ++lastPageId;

export class BrowserPage extends Events<PageEvents> implements ShellPage {
  readonly id = nextPageId();
  private readonly frames: FrameTree;
  private readonly navigations: Navigations;
  /** The program's own document, once its bridge listens. Pushes go nowhere else. */
  private listener: FrameDocument | null = null;
  /** Those to which that document listens. */
  private readonly heardChannels = new Set<string>();
  private outbox: string[] = [];
  private batchesUnderWay = 0;
  private lastWindowAskedFor = '';
  private zoomFactor = 1;
  private isGone = false;

  constructor(
    private readonly pipe: DevToolsPipe,
    private readonly session: DevToolsSession,
    readonly targetId: string,
    private readonly options: PageOptions,
  ) {
    super();
    this.frames = new FrameTree(targetId, session);
    this.navigations = new Navigations(
      this.frames,
      (frame, targetUrl) => this.judgeNavigation(frame, targetUrl),
      (frame, url) => frame === this.frames.root && this.emit('windowWanted', url),
    );
  }

  get mainFrame(): Frame {
    return this.frames.root;
  }

  frameOf(id: string): Frame | null {
    return this.frames.get(id);
  }

  /** Nothing runs unguarded in the page once this has ended. */
  async prepare(): Promise<void> {
    const { session, options } = this;
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const document = name === POST_FUNCTION && this.frames.documentOf(session, executionContextId);
      if (document) this.receive(document, JSON.parse(payload));
    });
    session.on('Page.windowOpen', ({ url }) => {
      this.lastWindowAskedFor = url;
    });
    await Promise.all([
      this.follow(session, this.frames.root),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      options.bridgeScript && session.send('Runtime.addBinding', { name: POST_FUNCTION }),
      options.bridgeScript &&
        session.send('Page.addScriptToEvaluateOnNewDocument', { source: options.bridgeScript }),
    ]);
  }

  isDestroyed(): boolean {
    return this.isGone;
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.heardChannels.has(channel)) this.deliver({ kind: 'message', channel, args: packList(args) });
  }

  /** For one document alone: dropped when the page has moved on since. */
  sendTo(document: FrameDocument, message: ToPage): void {
    if (this.listener === document) this.deliver(message);
  }

  focus(): void {
    whileItLasts(this.session.send('Page.bringToFront'));
  }

  getZoomFactor(): number {
    return this.zoomFactor;
  }

  setZoomFactor(factor: number): void {
    this.zoomFactor = factor;
    whileItLasts(this.session.send('Emulation.setPageScaleFactor', { pageScaleFactor: factor }));
  }

  async readFrameProcesses(): Promise<Map<ShellFrame, number>> {
    const processes = new Map<ShellFrame, number>();
    for (const [id, pid] of await readFrameProcesses(this.session)) {
      const frame = this.frames.get(id);
      if (frame) processes.set(frame, pid);
    }
    return processes;
  }

  /** Told of each window that the browser opened and that was closed again. */
  refuseWindow(openerFrameId: string | undefined): void {
    if (openerFrameId === this.targetId) this.emit('windowWanted', this.lastWindowAskedFor);
  }

  destroy(): void {
    if (this.isGone) return;
    this.isGone = true;
    this.listenTo(null);
    this.frames.remove(this.frames.root);
    this.emit('destroyed');
  }

  /** `root` is the outermost frame that this process draws. */
  private async follow(session: DevToolsSession, root: Frame | null): Promise<void> {
    const { isForeign = false, prepareSession } = this.options;
    this.frames.follow(session);
    const frameOf = (contextNumber: number) => this.frames.documentOf(session, contextNumber)?.frame ?? null;
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) =>
      this.emit('navigationStarted', {
        url,
        isMainFrame: frameId === this.targetId,
        isSameDocument: navigationType === 'sameDocument' || navigationType === 'historySameDocument',
      }),
    );
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace, executionContextId }) => {
      const caller = stackTrace?.callFrames[0];
      this.emit('consoleMessage', {
        level: CONSOLE_LEVELS[type] ?? 'info',
        message: args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' '),
        line: (caller?.lineNumber ?? -1) + 1,
        source: caller?.url ?? '',
        frame: frameOf(executionContextId),
      });
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const { exception, text, lineNumber, url, executionContextId = 0 } = exceptionDetails;
      this.emit('consoleMessage', {
        level: 'error',
        message: `${text} ${exception?.description ?? ''}`.trim(),
        line: lineNumber + 1,
        source: url ?? '',
        frame: frameOf(executionContextId),
      });
    });
    session.on('Log.entryAdded', ({ entry }) =>
      this.emit('consoleMessage', {
        level: entry.level === 'verbose' ? 'debug' : entry.level,
        message: entry.text,
        line: (entry.lineNumber ?? -1) + 1,
        source: entry.url ?? '',
        frame: root,
      }),
    );
    session.on('Inspector.targetCrashed', () => {
      this.frames.unfollow(session);
      if (session === this.session) {
        this.listenTo(null);
        this.emit('renderProcessGone', { reason: 'crashed' });
      }
    });

    // Frames of other origins live in processes of their own. They wait there until they are guarded, too.
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      this.frames.moved(targetInfo.targetId, targetInfo.url);
      const ofFrame = this.pipe.session(sessionId);
      const frame = this.frames.get(targetInfo.targetId);
      whileItLasts(this.follow(ofFrame, frame).then(() => ofFrame.send('Runtime.runIfWaitingForDebugger')));
    });
    session.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.frames.unfollow(this.pipe.session(sessionId));
      this.pipe.endSession(sessionId);
    });

    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      isForeign || this.navigations.follow(session),
      prepareSession?.(session),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ]);
  }

  private judgeNavigation(frame: Frame, targetUrl: string): boolean {
    let isAllowed = true;
    this.emit('willFrameNavigate', {
      frame,
      targetUrl,
      isMainFrame: frame === this.frames.root,
      preventDefault: () => {
        isAllowed = false;
      },
    });
    return isAllowed;
  }

  private receive(document: FrameDocument, message: FromPage): void {
    if (message.kind === 'filePath') return void this.tellFilePath(document, message.id);
    if (message.kind === 'listen' && document === this.listener) {
      const { channel, isHeard } = message;
      if (!isHeard) return void this.heardChannels.delete(channel);
      this.heardChannels.add(channel);
      return this.emit('listenedTo', channel);
    }
    if (message.kind !== 'hello') return this.options.onMessage?.(this, document, message);
    // Only a top frame has a bridge; the browser, not the message, says where this one comes from.
    if (document.frame !== this.frames.root) return;
    this.listenTo(document);
    document.gone.signal.addEventListener('abort', () => {
      if (this.listener === document) this.listenTo(null);
    });
  }

  private async tellFilePath(document: FrameDocument, id: number): Promise<void> {
    try {
      const { result } = await document.session.send('Runtime.evaluate', {
        expression: `${FILE_FUNCTION}(${id})`,
        uniqueContextId: document.contextId,
      });
      const { path } = await document.session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' });
      if (!path) throw new Error('It was made by a script.');
      this.sendTo(document, { kind: 'answer', id, value: path });
    } catch {
      this.sendTo(document, { kind: 'refusal', id, name: 'Error', message: 'The file has no path.' });
    }
  }

  private deliver(message: ToPage): void {
    this.outbox.push(JSON.stringify(message));
    if (this.outbox.length === 1) queueMicrotask(() => this.flush());
  }

  /** Whatever comes while the page is busy with the last batches travels together: far faster than one by one. */
  private flush(): void {
    const { listener } = this;
    while (listener && this.outbox.length > 0 && this.batchesUnderWay < MOST_UNDER_WAY) {
      const delivered = listener.session.send('Runtime.callFunctionOn', {
        uniqueContextId: listener.contextId,
        functionDeclaration: `function (batch) { ${DELIVER_FUNCTION}(batch) }`,
        arguments: [{ value: `[${this.takeBatch().join()}]` }],
        silent: true,
      });
      this.batchesUnderWay += 1;
      const goOn = () => {
        if (this.listener !== listener) return;
        this.batchesUnderWay -= 1;
        this.flush();
      };
      delivered.then(goOn, goOn);
    }
  }

  private takeBatch(): string[] {
    let length = 0;
    const end = this.outbox.findIndex((message) => (length += message.length) > LONGEST_BATCH);
    return this.outbox.splice(0, end < 0 ? this.outbox.length : end + 1);
  }

  /** What waits for the old document is not for the next one, whose requests count from one again. */
  private listenTo(document: FrameDocument | null): void {
    this.listener = document;
    this.heardChannels.clear();
    this.outbox = [];
    this.batchesUnderWay = 0; // a page that has crashed never answers
  }
}

const CONSOLE_LEVELS: Record<string, ConsoleMessage['level']> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};
