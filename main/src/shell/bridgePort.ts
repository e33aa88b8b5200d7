/** The page's end of the messaging. Runs inside the page, ahead of all its own scripts. */
import {
  DELIVER_FUNCTION,
  FILE_FUNCTION,
  type FromPage,
  POST_FUNCTION,
  packList,
  type ToPage,
  unpackList,
} from './bridgeWire';

type Listener = (...args: unknown[]) => void;

export interface BridgePort {
  /** Asks for an answer. Rejects as the handler does. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** Answers the function that removes exactly this listener. */
  on(channel: string, listener: Listener): () => void;
  /** Where a file or folder lies that the user dropped on the page or chose in it. */
  pathOf(file: File): Promise<string>;
  /** Puts a frozen object into the page's global scope. */
  expose(name: string, value: object): void;
}

/**
 * Takes the way to the browser out of the global scope, so that no later script finds it. Null where there is
 * nothing to connect: in sub-frames, and where `isOwnPage` says that the document is somebody else's.
 */
export function openBridgePort(isOwnPage: (url: string) => boolean): BridgePort | null {
  const globals = window as unknown as Record<string, unknown>;
  const post = globals[POST_FUNCTION] as ((text: string) => void) | undefined;
  delete globals[POST_FUNCTION];
  if (!post || window.top !== window || !isOwnPage(location.href)) return null;

  const tell = (message: FromPage) => post(JSON.stringify(message));
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<Listener>>();
  const files = new Map<number, File>();
  let lastId = 0;

  function ask<Answer>(toMessage: (id: number) => FromPage): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      waiting.set(id, { resolve: resolve as (value: unknown) => void, reject });
      tell(toMessage(id));
    });
  }

  function receive(message: ToPage): void {
    if (message.kind === 'message') {
      const args = unpackList(message.args);
      for (const listener of [...(listeners.get(message.channel) ?? [])]) callListener(listener, args);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'answer') request?.resolve(message.value);
    else request?.reject(Object.assign(new Error(message.message), { name: message.name }));
  }

  Object.defineProperty(window, DELIVER_FUNCTION, {
    value: (batch: string) => (JSON.parse(batch) as ToPage[]).forEach(receive),
  });
  Object.defineProperty(window, FILE_FUNCTION, { value: (id: number) => files.get(id) });
  tell({ kind: 'hello' });

  return {
    invoke: (channel, ...args) => ask((id) => ({ kind: 'request', id, channel, args: packList(args) })),
    send: (channel, ...args) => tell({ kind: 'message', channel, args: packList(args) }),
    on(channel, listener) {
      const own: Listener = (...args) => listener(...args);
      const ofChannel = listeners.get(channel) ?? new Set();
      tell({ kind: 'listen', channel, isHeard: true });
      listeners.set(channel, ofChannel.add(own));
      return () => {
        if (!ofChannel.delete(own) || ofChannel.size > 0) return;
        listeners.delete(channel);
        tell({ kind: 'listen', channel, isHeard: false });
      };
    },
    pathOf(file) {
      const path = ask<string>((id) => {
        files.set(id, file);
        return { kind: 'filePath', id };
      });
      return path.finally(() => files.clear());
    },
    expose(name, value) {
      Object.defineProperty(window, name, { value: freezeAll(value), enumerable: true });
    },
  };
}

/** One listener's fault reaches the page's error handler, and no other listener. */
function callListener(listener: Listener, args: unknown[]): void {
  try {
    listener(...args);
  } catch (error) {
    reportError(error);
  }
}

function freezeAll<Value extends object>(value: Value): Value {
  for (const member of Object.values(value)) if (member && typeof member === 'object') freezeAll(member);
  return Object.freeze(value);
}
