import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright-core';

/** One conversation with the browser, or with one of its pages or frames. Commands and events are typed. */
export type DevToolsSession = Pick<CDPSession, 'send' | 'on' | 'off'>;

interface Waiting {
  method: string;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

interface Incoming {
  id?: number;
  sessionId?: string;
  method: string;
  params: unknown;
  result: unknown;
  error?: { message: string };
}

/**
 * The DevTools protocol over the browser's own pipe: JSON texts, each closed by a zero byte.
 *
 * The browser ends by itself when this pipe closes, however this process ends.
 */
export class DevToolsPipe {
  private readonly waiting = new Map<number, Waiting>();
  private readonly sessions = new Map<string, Session>();
  private unfinished: Buffer[] = [];
  private lastId = 0;
  private isClosed = false;

  constructor(
    private readonly toBrowser: Writable,
    fromBrowser: Readable,
  ) {
    fromBrowser.on('data', (chunk: Buffer) => this.read(chunk));
    fromBrowser.on('close', () => this.close());
    // A browser that ends while we write is reported by the closing of its own side.
    toBrowser.on('error', () => this.close());
    fromBrowser.on('error', () => this.close());
  }

  /** The conversation with the browser itself when no id is given. */
  session(id = ''): DevToolsSession {
    let session = this.sessions.get(id);
    if (!session) {
      session = new Session((method, params) => this.send(id, method, params));
      this.sessions.set(id, session);
    }
    return session as unknown as DevToolsSession; // the same by name, typed for every command and event
  }

  /** Forgets a conversation whose page or frame is gone. */
  endSession(id: string): void {
    this.sessions.get(id)?.removeAllListeners();
    this.sessions.delete(id);
  }

  private send(sessionId: string, method: string, params: unknown): Promise<unknown> {
    if (this.isClosed) return Promise.reject(new BrowserGoneError(method));
    const id = ++this.lastId;
    const text = JSON.stringify({ id, method, params, sessionId: sessionId || undefined });
    this.toBrowser.write(`${text}\0`);
    return new Promise((resolve, reject) => this.waiting.set(id, { method, resolve, reject }));
  }

  private read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      const whole = this.unfinished.length > 0 ? Buffer.concat([...this.unfinished, last]) : last;
      this.unfinished = [];
      start = end + 1;
      this.receive(JSON.parse(whole.toString('utf8')));
    }
    if (start < chunk.length) this.unfinished.push(chunk.subarray(start));
  }

  private receive(message: Incoming): void {
    if (message.id === undefined) {
      this.sessions.get(message.sessionId ?? '')?.emit(message.method, message.params);
      return;
    }
    const waiting = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
    else waiting?.resolve(message.result as never);
  }

  private close(): void {
    this.isClosed = true;
    for (const { method, reject } of this.waiting.values()) reject(new BrowserGoneError(method));
    this.waiting.clear();
  }
}

class Session extends EventEmitter {
  constructor(readonly send: (method: string, params?: unknown) => Promise<unknown>) {
    super();
    this.setMaxListeners(0); // every open page listens to the browser's own
  }
}

export class BrowserGoneError extends Error {
  constructor(command: string) {
    super(`The browser has ended before it could answer ${command}.`);
    this.name = 'BrowserGoneError';
  }
}

/** For commands about something that may just have gone away, in which case nothing is left to do. */
export function whileItLasts(command: Promise<unknown>): void {
  command.catch(() => {});
}
