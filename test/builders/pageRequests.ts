/*
 * Keeps handlers in a map by channel and calls them directly, in the same process. Registering a
 * channel again replaces its handler.
 */
import type { Requests } from '../../shared/bridge';

type Handler = (event: never, ...args: never[]) => unknown;

/** Stands where handlers register, and asks them as the page does. */
export function pageRequests() {
  const handlers = new Map<string, Handler>();
  return {
    handle: (channel: string, handler: Handler) => void handlers.set(channel, handler),
    ask<Channel extends keyof Requests>(channel: Channel, ...args: Parameters<Requests[Channel]>) {
      // Handlers get undefined as their event, and a channel without one answers undefined instead
      // of throwing.
      const answer = handlers.get(channel)?.(undefined as never, ...(args as never[]));
      return answer as ReturnType<Requests[Channel]>;
    },
  };
}
