/**
 * Keeps brotli out of the program's own HTTP requests on Node releases that decode it wrongly: requests do not
 * ask for it, and a response that comes in it all the same fails instead of delivering damaged text.
 */

/** The first mended release of each line; every line above the last is mended, and the others never were. */
const MENDED: Record<number, { minor: number; patch: number }> = {
  22: { minor: 23, patch: 4 },
  24: { minor: 22, patch: 1 },
  26: { minor: 12, patch: 1 },
};
const LAST_AFFECTED_MAJOR = 26;

/** Where Node keeps the dispatcher behind `fetch`. */
const GLOBAL_DISPATCHER = Symbol.for('undici.globalDispatcher.1');

type Method = (...args: never[]) => unknown;
type Abort = (reason: Error) => void;
type Headers = Record<string, string | string[] | undefined>;

/** Receives one response. Newer releases call `onResponseStart`, older ones `onConnect` and `onHeaders`. */
interface ResponseHandler {
  onResponseStart?: (
    controller: { abort: Abort },
    status: number,
    headers: Headers,
    text?: string,
  ) => unknown;
  onConnect?: (abort: Abort, ...more: unknown[]) => unknown;
  onHeaders?: (status: number, headers: Uint8Array[], resume: () => void, text: string) => unknown;
}

interface RequestOptions {
  origin?: string | URL;
  headers?: unknown;
}

type Dispatch = (request: RequestOptions, handler: ResponseHandler) => boolean;

interface Dispatcher {
  compose?: (interceptor: (dispatch: Dispatch) => Dispatch) => Dispatcher;
}

export class BrotliRefusedError extends Error {
  override readonly name = 'BrotliRefusedError';

  constructor(origin: string | URL = 'unknown origin') {
    super(`Refused a brotli-encoded response from ${origin}: this Node release decodes it wrongly`);
  }
}

let isInstalled = false;

/** Answers whether the guard is in place; false also on a release that needs none. */
export async function installBrotliFetchGuard(version = process.versions.node): Promise<boolean> {
  if (isInstalled) return true;
  if (!isBrotliVulnerableRuntime(version)) return false;
  const holder = globalThis as { [GLOBAL_DISPATCHER]?: Dispatcher };
  // Node creates the dispatcher for the first request; this one never reaches the network.
  if (!holder[GLOBAL_DISPATCHER]) await fetch('data:,').catch(() => {});
  const dispatcher = holder[GLOBAL_DISPATCHER];
  if (!dispatcher?.compose) return false;
  holder[GLOBAL_DISPATCHER] = dispatcher.compose(withoutBrotli);
  isInstalled = true;
  return true;
}

export function isBrotliVulnerableRuntime(version = process.versions.node): boolean {
  const [major, minor, patch] = version.split('.').map((part) => Number.parseInt(part, 10));
  if (!isWhole(major) || !isWhole(minor) || !isWhole(patch)) return true;
  if (major > LAST_AFFECTED_MAJOR) return false;
  const mended = MENDED[major];
  return !mended || minor < mended.minor || (minor === mended.minor && patch < mended.patch);
}

/** Whether a content-encoding header, perhaps a repeated one, names brotli. */
export function declaresBrotli(value: string | string[] | undefined): boolean {
  const codings = [value ?? []].flat().flatMap((line) => line.split(','));
  return codings.some((coding) => coding.trim().toLowerCase() === 'br');
}

/** An accept-encoding value that no longer asks for brotli. */
export function stripBrotli(value: string): string {
  const codings = value.split(',').map((coding) => coding.trim());
  const others = codings.filter((coding) => coding && !/^br\s*(;|$)/i.test(coding));
  return others.join(', ') || 'gzip, deflate';
}

/** Takes headers as a flat list of names and values or as a record; answers a copy. */
export function rewriteAcceptEncoding(headers: unknown): unknown {
  if (Array.isArray(headers)) {
    return headers.map((entry, index) =>
      index % 2 === 1 && isAcceptEncoding(headers[index - 1]) ? stripBrotli(String(entry)) : entry,
    );
  }
  if (!headers || typeof headers !== 'object' || Symbol.iterator in headers) return headers;
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      isAcceptEncoding(name) && typeof value === 'string' ? stripBrotli(value) : value,
    ]),
  );
}

/** The interceptor that stands before every request. */
export function withoutBrotli(dispatch: Dispatch): Dispatch {
  return (request, handler) => {
    const guarded = refuseBrotli(handler, request.origin);
    // A handler of some other form cannot be guarded; its request had better stay as it is.
    if (!guarded) return dispatch(request, handler);
    return dispatch({ ...request, headers: rewriteAcceptEncoding(request.headers) }, guarded);
  };
}

function refuseBrotli(handler: ResponseHandler, origin: string | URL | undefined): ResponseHandler | null {
  const { onResponseStart, onConnect, onHeaders } = handler;
  if (onResponseStart) {
    return overlay(handler, {
      onResponseStart(controller, status, headers, text) {
        if (declaresBrotli(headers['content-encoding'])) {
          return controller.abort(new BrotliRefusedError(origin));
        }
        return onResponseStart.call(handler, controller, status, headers, text);
      },
    });
  }
  if (!onConnect || !onHeaders) return null;
  let abort: Abort | undefined;
  return overlay(handler, {
    onConnect(abortRequest, ...more) {
      abort = abortRequest;
      return onConnect.call(handler, abortRequest, ...more);
    },
    onHeaders(status, headers, resume, text) {
      if (declaresBrotli(contentEncodings(headers))) {
        abort?.(new BrotliRefusedError(origin));
        return false;
      }
      return onHeaders.call(handler, status, headers, resume, text);
    },
  });
}

/** `handler` with some methods replaced. The others run on the handler itself, which may have private state. */
function overlay(handler: ResponseHandler, replaced: ResponseHandler): ResponseHandler {
  return new Proxy(handler, {
    get(target, name) {
      if (name in replaced) return Reflect.get(replaced, name);
      const member: unknown = Reflect.get(target, name);
      return typeof member === 'function' ? (member as Method).bind(target) : member;
    },
  });
}

/** Raw headers come as names and values in turn. */
function contentEncodings(headers: Uint8Array[]): string[] {
  const texts = headers.map((part) => Buffer.from(part).toString('latin1'));
  return texts.filter(
    (_, index) => index % 2 === 1 && texts[index - 1]?.toLowerCase() === 'content-encoding',
  );
}

function isAcceptEncoding(name: unknown): boolean {
  return String(name).toLowerCase() === 'accept-encoding';
}

function isWhole(part: number | undefined): part is number {
  return Number.isInteger(part);
}
