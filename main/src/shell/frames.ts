import { ScriptTimeoutError } from '../utils/scriptTimeoutError';
import { within } from '../utils/within';
import type { DevToolsSession } from './devToolsPipe';
import type { ScriptOptions, ShellDocument, ShellFrame } from './page';

/** Scripts of ours work here in foreign documents: they share the elements with the page, and nothing else. */
export const ISOLATED_WORLD = 'halvoran';

/** The browser ends a script that keeps running by itself, and a moment later we stop waiting for one that waits. */
const MOMENT_MS = 100;

/** One document in one frame, from its first script to the reload or navigation that ends it. */
export class FrameDocument implements ShellDocument {
  readonly gone = new AbortController();

  constructor(
    readonly frame: Frame,
    readonly session: DevToolsSession,
    /** Unlike the browser's short number, never used again for another document. */
    readonly contextId: string,
    readonly origin: string,
    private readonly worlds: ReadonlyMap<number, string>,
  ) {}

  async executeJavaScript(code: string, options: ScriptOptions = {}): Promise<unknown> {
    const { isIsolated = false, timeoutMs } = options;
    const uniqueContextId = isIsolated ? await this.isolatedContextId() : this.contextId;
    const startedAt = performance.now();
    const evaluation = this.session.send('Runtime.evaluate', {
      expression: code,
      uniqueContextId,
      awaitPromise: true,
      returnByValue: true,
      timeout: timeoutMs,
    });
    try {
      const { result, exceptionDetails } = await (timeoutMs
        ? within(timeoutMs + MOMENT_MS, 'The script', evaluation)
        : evaluation);
      if (!exceptionDetails) return result.value;
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    } catch (error) {
      if (!timeoutMs || performance.now() - startedAt < timeoutMs) throw error;
      throw new ScriptTimeoutError('The script took too long.', { cause: error });
    }
  }

  private async isolatedContextId(): Promise<string> {
    const { executionContextId } = await this.session.send('Page.createIsolatedWorld', {
      frameId: this.frame.id,
      worldName: ISOLATED_WORLD,
    });
    const contextId = this.worlds.get(executionContextId);
    // The frame may have gone on, and then this is the world of its next document.
    if (!contextId || this.gone.signal.aborted) throw new Error('The document is gone.');
    return contextId;
  }
}

let lastRoutingId = 0;

export class Frame implements ShellFrame {
  readonly routingId = ++lastRoutingId;
  document: FrameDocument | null = null;
  readonly ownChildren: Frame[] = [];
  private isGone = false;

  constructor(
    /** The browser's name for the frame. */
    readonly id: string,
    readonly ownParent: Frame | null,
    public session: DevToolsSession,
    public address = '',
  ) {
    ownParent?.ownChildren.push(this);
  }

  get url(): string {
    return this.alive().address;
  }

  get parent(): ShellFrame | null {
    return this.alive().ownParent;
  }

  get children(): ShellFrame[] {
    return [...this.alive().ownChildren];
  }

  isDestroyed(): boolean {
    return this.isGone;
  }

  async executeJavaScript(code: string, options?: ScriptOptions): Promise<unknown> {
    const { document } = this.alive();
    if (!document) throw new Error('The frame shows no document yet.');
    return document.executeJavaScript(code, options);
  }

  endDocument(): void {
    this.document?.gone.abort();
    this.document = null;
  }

  end(): void {
    this.endDocument();
    this.isGone = true;
    const siblings = this.ownParent?.ownChildren;
    siblings?.splice(siblings.indexOf(this), 1);
  }

  private alive(): this {
    if (this.isGone) throw new Error('The frame is gone.');
    return this;
  }
}

/**
 * The frames of one page and the documents they show, as the browser reports them. A frame may move between
 * processes; the browser then speaks of it in another session.
 */
export class FrameTree {
  readonly root: Frame;
  private readonly frames = new Map<string, Frame>();
  private readonly documents = new WeakMap<DevToolsSession, Map<number, FrameDocument>>();

  constructor(rootId: string, session: DevToolsSession) {
    this.root = new Frame(rootId, null, session);
    this.frames.set(rootId, this.root);
  }

  get(id: string): Frame | null {
    return this.frames.get(id) ?? null;
  }

  /** The document that runs in a context which the session knows by this number. */
  documentOf(session: DevToolsSession, contextNumber: number): FrameDocument | null {
    return this.documents.get(session)?.get(contextNumber) ?? null;
  }

  /** A document that began in another process is not announced again, so its address comes with the move. */
  moved(id: string, url: string): void {
    const frame = this.get(id);
    if (frame && url) frame.address = url;
  }

  follow(session: DevToolsSession): void {
    const documents = new Map<number, FrameDocument>();
    this.documents.set(session, documents);
    const worlds = new Map<number, string>();

    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      const known = this.get(frameId);
      if (known) known.session = session;
      else this.frames.set(frameId, new Frame(frameId, this.get(parentFrameId), session));
    });
    session.on('Page.frameNavigated', ({ frame: { id, url, urlFragment = '' } }) => {
      const frame = this.get(id);
      if (!frame) return;
      for (const child of [...frame.ownChildren]) this.remove(child);
      frame.session = session;
      frame.address = url + urlFragment;
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.get(frameId);
      if (frame) frame.address = url;
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'swap') return; // it lives on in another process
      const frame = this.get(frameId);
      if (frame) this.remove(frame);
    });

    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === ISOLATED_WORLD) worlds.set(context.id, context.uniqueId);
      const frame = this.get(context.auxData?.frameId ?? '');
      if (!frame || !context.auxData?.isDefault) return;
      frame.endDocument();
      frame.document = new FrameDocument(frame, session, context.uniqueId, context.origin, worlds);
      documents.set(context.id, frame.document);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      worlds.delete(executionContextId);
      this.endDocument(session, executionContextId);
    });
    session.on('Runtime.executionContextsCleared', () => {
      worlds.clear();
      this.unfollow(session);
    });
  }

  /** With all frames below it. */
  remove(frame: Frame): void {
    for (const child of [...frame.ownChildren]) this.remove(child);
    frame.end();
    this.frames.delete(frame.id);
  }

  /** Ends the documents of a session. After a crash, a new process goes on with new ones in the same session. */
  unfollow(session: DevToolsSession): void {
    for (const number of [...(this.documents.get(session)?.keys() ?? [])]) this.endDocument(session, number);
  }

  private endDocument(session: DevToolsSession, contextNumber: number): void {
    const document = this.documentOf(session, contextNumber);
    if (!document) return;
    this.documents.get(session)?.delete(contextNumber);
    document.gone.abort();
    if (document.frame.document === document) document.frame.document = null;
  }
}
