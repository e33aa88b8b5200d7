import { makeDeadline, raceAbort } from './deadline';
import { errorMessage } from './errorMessage';

/** What a request goes out on: this process's own `fetch`, or the desktop's network. */
export type FetchLike = (url: string, options?: RequestInit) => Promise<Response>;

export interface HttpRequest {
  url: string;
  /** "GET" unless said otherwise. */
  method?: string;
  headers?: Record<string, string>;
  /** Sent as JSON. */
  body?: unknown;
  timeoutMs: number;
  /** The request fails once its answer grows beyond this. */
  maxBytes: number;
  signal?: AbortSignal;
  /**
   * Nobody follows a redirect: it would take credentials along to another host. "error" fails the request.
   * "manual" answers the redirect itself, which only this process's own `fetch` can.
   */
  redirect?: 'error' | 'manual';
}

/** Whatever the server said, a refusal included. */
export interface HttpAnswer {
  status: number;
  headers: Headers;
  text: string;
  /** How long the server asks to be left alone. */
  retryAfterMs?: number;
}

export type HttpFailureCode = 'network' | 'aborted' | 'timeout' | 'response_too_large';

/** The request brought no answer that can be read. */
export class HttpRequestError extends Error {
  override name = 'HttpRequestError';

  constructor(
    readonly code: HttpFailureCode,
    message: string,
    /** The status of an answer that was too large, otherwise 0. */
    readonly status = 0,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** One request, never repeated. Fails only with an `HttpRequestError`; a status is for the caller to judge. */
export async function httpRequest(fetch: FetchLike, request: HttpRequest): Promise<HttpAnswer> {
  const { url, method = 'GET', headers = {}, body, timeoutMs, maxBytes, redirect = 'error' } = request;
  requireSendable(headers);
  const deadline = makeDeadline(timeoutMs, request.signal);
  const { signal } = deadline.controller;
  try {
    const sent: RequestInit = { method, headers, redirect, signal };
    if (body !== undefined) {
      sent.headers = { 'Content-Type': 'application/json', ...headers };
      sent.body = JSON.stringify(body);
    }
    const answer = await raceAbort(fetch(url, sent), signal);
    const text = await raceAbort(readText(answer, maxBytes), signal);
    return {
      status: answer.status,
      headers: answer.headers,
      text,
      retryAfterMs: retryAfterMs(answer.headers),
    };
  } catch (error) {
    if (error instanceof HttpRequestError) throw error;
    const cause = { cause: error };
    if (deadline.didTimeOut())
      throw new HttpRequestError('timeout', `timed out after ${timeoutMs}ms`, 0, cause);
    if (signal.aborted) throw new HttpRequestError('aborted', 'the request was given up', 0, cause);
    throw new HttpRequestError('network', transportReason(error), 0, cause);
  } finally {
    deadline.cleanup();
  }
}

/** The platform's own complaint quotes the value, which may be a secret with a line break in it. */
function requireSendable(headers: Record<string, string>): void {
  for (const [name, value] of Object.entries(headers)) {
    if (/^[\t\x20-\x7e\x80-\xff]*$/.test(value)) continue;
    throw new HttpRequestError('network', `the header ${name} holds characters that cannot be sent`);
  }
}

async function readText(answer: Response, maxBytes: number): Promise<string> {
  const tooLarge = () => {
    const message = `the answer is larger than ${maxBytes} bytes`;
    return new HttpRequestError('response_too_large', message, answer.status);
  };
  if (Number(answer.headers.get('content-length')) > maxBytes) {
    answer.body?.cancel().catch(() => {}); // nobody waits for what is not read
    throw tooLarge();
  }
  const chunks: Uint8Array[] = [];
  let received = 0;
  for await (const chunk of answer.body ?? []) {
    received += chunk.byteLength;
    if (received > maxBytes) throw tooLarge(); // leaving the loop ends the download
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

/** `Retry-After` comes in seconds or as a date. */
function retryAfterMs(headers: Headers): number | undefined {
  const value = headers.get('retry-after')?.trim();
  if (!value) return undefined;
  const wait = /^\d+(\.\d+)?$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isNaN(wait) ? undefined : Math.max(0, wait);
}

/** Node hides the reason of a failed request in its cause, and at times says it only in a code. */
function transportReason(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  if (!(cause instanceof Error)) return errorMessage(error);
  return cause.message || ('code' in cause ? String(cause.code) : errorMessage(error));
}
