import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserHost } from './browserHost';
import { type DevToolsSession, whileItLasts } from './devToolsPipe';
import { type EventSource, Events } from './events';

export interface FetchOptions extends RequestInit {
  /** The answer fails once it grows beyond this many bytes. */
  maxBytes?: number;
}

export type NetEvents = {
  /** The process behind the requests ended by itself. The next request starts another one. */
  crashed: [exitCode: number];
};

/** Requests that honour the system's proxy and certificates. Transport errors name a "net::ERR_" code. */
export interface Net extends EventSource<NetEvents> {
  fetch(url: string, options?: FetchOptions): Promise<Response>;
  /** The same without anything that earlier requests left behind: connections, cookies, caches. */
  fetchOnFreshSession(url: string, options?: FetchOptions): Promise<Response>;
}

/** These requests come from the program, so the rules that protect one site from another have no place here. */
const SWITCHES = [
  '--disable-web-security',
  '--disable-features=LocalNetworkAccessChecks,BlockInsecurePrivateNetworkRequests',
];

/**
 * Lets a browser of its own do the requests: it knows the system's proxy, whatever configures that, and the
 * certificates the user trusts. It starts with the first request.
 */
export class BrowserNet extends Events<NetEvents> implements Net {
  private client: Promise<NetClient> | null = null;
  private lastProfile = 0;

  /** `folder` holds what the browsers keep while they run. */
  constructor(private readonly folder: string) {
    super();
  }

  async fetch(url: string, options: FetchOptions = {}): Promise<Response> {
    this.client ??= this.start();
    return (await this.client).fetch(url, options);
  }

  async fetchOnFreshSession(url: string, options: FetchOptions = {}): Promise<Response> {
    const used = this.client;
    this.client = this.start();
    used?.then((client) => client.closeWhenIdle()).catch(() => {}); // one that never started needs no end
    return this.fetch(url, options);
  }

  async close(): Promise<void> {
    const client = await this.client?.catch(() => null);
    this.client = null;
    await client?.close();
  }

  private async start(): Promise<NetClient> {
    const profile = join(this.folder, String(++this.lastProfile));
    rmSync(profile, { recursive: true, force: true }); // nothing of an earlier run
    const host = new BrowserHost({ profile, headless: true, switches: SWITCHES });
    try {
      const browser = await host.start();
      const session = browser.pipe.session(browser.firstPage.sessionId);
      const client = new NetClient(session, () => host.close());
      browser.on('exit', (code) => {
        if (client.isClosing) return;
        this.client = null;
        this.emit('crashed', code ?? 1);
      });
      await client.prepare();
      return client;
    } catch (error) {
      this.client = null;
      throw error;
    }
  }
}

interface AnswerHead {
  /** Where redirects led. */
  url: string;
  status: number;
  statusText: string;
  headers: [string, string][];
}

/** Statuses whose answers have no body, not even an empty one. */
const WITHOUT_BODY = [101, 204, 205, 304];

/** One page that does the requests, each under a number of its own. */
class NetClient {
  isClosing = false;
  private isRetired = false;
  private lastId = 0;
  /** The requests under way, each with what to undo at its end. */
  private readonly open = new Map<number, () => void>();
  /** Why the browser gave up on an address; the page itself only learns that it did. */
  private readonly failures = new Map<string, string>();

  constructor(
    private readonly session: DevToolsSession,
    private readonly closeBrowser: () => Promise<void>,
  ) {}

  async prepare(): Promise<void> {
    const addresses = new Map<string, string>();
    this.session.on('Network.requestWillBeSent', ({ requestId, request }) =>
      addresses.set(requestId, request.url),
    );
    this.session.on('Network.loadingFinished', ({ requestId }) => addresses.delete(requestId));
    this.session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      this.failures.set(addresses.get(requestId) ?? '', errorText);
      addresses.delete(requestId);
    });
    await this.session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    await this.call(`globalThis.requests = new Map()`);
  }

  async fetch(url: string, { maxBytes, ...options }: FetchOptions): Promise<Response> {
    const { signal } = options;
    signal?.throwIfAborted();
    const request = new Request(url, options);
    const body = Buffer.from(await request.arrayBuffer()).toString('base64');
    const id = ++this.lastId;
    const cancel = () => {
      whileItLasts(this.call(`requests.get(${id})?.abort.abort()`));
      this.end(id);
    };
    signal?.addEventListener('abort', cancel, { once: true });
    this.open.set(id, () => signal?.removeEventListener('abort', cancel));

    const start = {
      id,
      url: request.url,
      method: request.method,
      headers: [...request.headers],
      redirect: request.redirect,
      body,
    };
    const head = await this.attempt(id, `(${startRequest})(${JSON.stringify(start)})`, request.url, signal);
    const { url: finalUrl, status, statusText, headers } = head as AnswerHead;
    const respond = (body: ReadableStream | null) =>
      // A response that is made by hand knows no address, and callers judge by it.
      Object.defineProperty(new Response(body, { status, statusText, headers }), 'url', { value: finalUrl });
    if (WITHOUT_BODY.includes(status)) {
      this.end(id);
      return respond(null);
    }

    let received = 0;
    const stream = new ReadableStream<Uint8Array>({
      pull: async (controller) => {
        const chunk = await this.attempt(id, `(${readChunk})(${id})`, request.url, signal);
        if (typeof chunk !== 'string') {
          this.end(id);
          return controller.close();
        }
        const bytes = Buffer.from(chunk, 'base64');
        received += bytes.length;
        if (maxBytes !== undefined && received > maxBytes) {
          cancel();
          throw new Error(`The answer of ${new URL(url).origin} is larger than ${maxBytes} bytes.`);
        }
        controller.enqueue(bytes);
      },
      cancel,
    });
    return respond(stream);
  }

  closeWhenIdle(): void {
    this.isRetired = true;
    if (this.open.size === 0) whileItLasts(this.close());
  }

  async close(): Promise<void> {
    this.isClosing = true;
    await this.closeBrowser();
  }

  private end(id: number): void {
    this.open.get(id)?.();
    this.open.delete(id);
    if (this.isRetired) this.closeWhenIdle();
  }

  private async attempt(
    id: number,
    script: string,
    url: string,
    signal?: AbortSignal | null,
  ): Promise<unknown> {
    this.failures.delete(url);
    try {
      return await this.call(script);
    } catch (error) {
      this.end(id);
      signal?.throwIfAborted();
      const reason = this.failures.get(url) ?? 'net::ERR_FAILED';
      throw new TypeError(`${reason} at ${new URL(url).origin}`, { cause: error });
    }
  }

  private async call(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
}

// The two functions below run in the page and use nothing but what they find there.

interface PageRequest {
  abort: AbortController;
  reader?: ReadableStreamDefaultReader<Uint8Array>;
}
declare const requests: Map<number, PageRequest>;

async function startRequest(start: {
  id: number;
  url: string;
  method: string;
  headers: [string, string][];
  redirect: RequestRedirect;
  body: string;
}): Promise<AnswerHead> {
  const abort = new AbortController();
  requests.set(start.id, { abort });
  const { url, method, headers, redirect } = start;
  const body = start.body ? Uint8Array.from(atob(start.body), (letter) => letter.charCodeAt(0)) : undefined;
  const answer = await fetch(url, {
    method,
    headers,
    redirect,
    body,
    signal: abort.signal,
    cache: 'no-store',
  });
  requests.set(start.id, { abort, reader: answer.body?.getReader() });
  const { status, statusText } = answer;
  return { url: answer.url, status, statusText, headers: [...answer.headers] };
}

async function readChunk(id: number): Promise<string | null> {
  const { value, done = true } = (await requests.get(id)?.reader?.read()) ?? {};
  if (done || !value) {
    requests.delete(id);
    return null;
  }
  let letters = '';
  for (let start = 0; start < value.length; start += 32_768) {
    letters += String.fromCharCode(...value.subarray(start, start + 32_768));
  }
  return btoa(letters);
}
