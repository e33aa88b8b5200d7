import { type FromPage, packList, type ToPage, unpackList } from './bridgeWire';
import type { FrameDocument } from './frames';
import type { BrowserPage, ShellFrame, ShellPage } from './page';

/** Who sent a message, as the browser reports it, never as the message claims. */
export interface MessageEvent {
  readonly page: ShellPage;
  /** Null once the frame is gone. */
  readonly frame: ShellFrame | null;
  /** Sends to the document that asked, in one order with everything else sent to its page. */
  reply(channel: string, ...args: unknown[]): void;
  /** Aborted when that document goes away: a reload, a closed page, a removed frame. */
  readonly documentGone: AbortSignal;
}

export type RequestHandler<Args extends unknown[] = never[]> = (
  event: MessageEvent,
  ...args: Args
) => unknown;
export type MessageListener = (event: MessageEvent, ...args: never[]) => void;

export interface MessageGuard {
  /** Looks at every request and message ahead of its handler. What it answers false to reaches none. */
  isAllowed(event: MessageEvent): boolean;
  /** The error that a refused request gets. Refused messages get no answer. */
  refusal(channel: string): Error;
}

/** Requests and one-way messages from the page. */
export interface Messaging {
  /** Answers the requests on a channel, which has one handler. Its answer or its error goes to the page. */
  handle(channel: string, handler: RequestHandler): void;
  removeHandler(channel: string): void;
  /** Listens to one-way messages. Answers the function that removes the listener. */
  on(channel: string, listener: MessageListener): () => void;
  /** Until a guard is set, nothing from any page is let through. */
  setGuard(guard: MessageGuard): void;
}

/** Passes what pages send to its handlers. */
export class MessageHub implements Messaging {
  private readonly handlers = new Map<string, RequestHandler>();
  private readonly listeners = new Map<string, Set<MessageListener>>();
  private guard: MessageGuard = {
    isAllowed: () => false,
    refusal: (channel) => new Error(`Nothing answers "${channel}" yet.`),
  };

  handle(channel: string, handler: RequestHandler): void {
    if (this.handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`);
    this.handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel);
  }

  on(channel: string, listener: MessageListener): () => void {
    const ofChannel = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, ofChannel.add(listener));
    return () => void ofChannel.delete(listener);
  }

  setGuard(guard: MessageGuard): void {
    this.guard = guard;
  }

  receive(page: BrowserPage, document: FrameDocument, message: FromPage): void {
    const event: MessageEvent = {
      page,
      frame: document.frame.isDestroyed() ? null : document.frame,
      documentGone: document.gone.signal,
      reply: (channel, ...args) => page.sendTo(document, { kind: 'message', channel, args: packList(args) }),
    };
    if (message.kind === 'message') {
      if (!this.guard.isAllowed(event)) return;
      const args = unpackList(message.args) as never[];
      for (const listener of this.listeners.get(message.channel) ?? []) listener(event, ...args);
    } else if (message.kind === 'request') {
      void this.answer(event, message).then((answer) => page.sendTo(document, answer));
    }
  }

  private async answer(event: MessageEvent, request: FromPage & { kind: 'request' }): Promise<ToPage> {
    const { id, channel, args } = request;
    try {
      if (!this.guard.isAllowed(event)) throw this.guard.refusal(channel);
      const handler = this.handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return { kind: 'answer', id, value: await handler(event, ...(unpackList(args) as never[])) };
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      return { kind: 'refusal', id, name, message };
    }
  }
}
