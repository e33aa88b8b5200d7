import type { ShellFrame, ShellPage } from './page';

/** Who sent a message, as the browser reports it, never as the message claims. */
export interface MessageEvent {
  readonly page: ShellPage;
  /** Null once the frame is gone. */
  readonly frame: ShellFrame | null;
  /** Sends to this frame alone, in one order with everything else sent to its page. */
  reply(channel: string, ...args: unknown[]): void;
  /** Aborted when the sending document goes away: a reload, a closed page, a removed frame. */
  readonly documentGone: AbortSignal;
}

export type RequestHandler = (event: MessageEvent, ...args: never[]) => unknown;
export type MessageListener = (event: MessageEvent, ...args: never[]) => void;

/** Looks at every request and message ahead of its handler. What it answers false to reaches none. */
export type MessageGuard = (event: MessageEvent) => boolean;

/** Requests and one-way messages from the page. */
export interface Messaging {
  /** Answers the requests on a channel; a channel has one handler. The answer, or the rejection, goes to the page. */
  handle(channel: string, handler: RequestHandler): void;
  removeHandler(channel: string): void;
  /** Listens to one-way messages. Answers the function that removes the listener. */
  on(channel: string, listener: MessageListener): () => void;
  /** Requests that the guard refuses are rejected with `refusal`; refused one-way messages are dropped. */
  guard(isAllowed: MessageGuard, refusal: (channel: string) => Error): void;
}
