/** Requests to trackers that are reached over the net. Headers, paths and what a status means are each client's own. */
import { setTimeout as wait } from 'node:timers/promises';
import type { z } from 'zod';
import type { TrackerProvider } from '../../../../shared/types/trackerSync';
import { errorMessage } from '../../utils/errorMessage';
import { type FetchLike, type HttpAnswer, type HttpRequest, httpRequest } from '../../utils/httpRequest';
import { TRACKER_REQUEST_TIMEOUT_MS } from './adapterTypes';
import { describeTransportFailure, TrackerApiError, TrackerAuthError } from './errors';

export interface TrackerHttpOptions {
  fetchImpl?: FetchLike;
  requestTimeoutMs?: number;
}

/** A page of a hundred issues with long texts stays far below it. */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;

export type TrackerRequest = Pick<HttpRequest, 'url' | 'method' | 'headers' | 'body'>;

/** Fails only without an answer. A redirect is none: following it would take the key to another host. */
export async function sendToTracker(
  provider: TrackerProvider,
  request: TrackerRequest,
  { fetchImpl = fetch, requestTimeoutMs: timeoutMs = TRACKER_REQUEST_TIMEOUT_MS }: TrackerHttpOptions = {},
): Promise<HttpAnswer> {
  const bounds = { timeoutMs, maxBytes: MAX_ANSWER_BYTES, redirect: 'manual' } as const;
  let answer: HttpAnswer;
  try {
    answer = await httpRequest(fetchImpl, { ...request, ...bounds });
  } catch (error) {
    const reason = describeTransportFailure(error, timeoutMs);
    throw new TrackerApiError(provider, null, reason, undefined, { cause: error });
  }
  const { status, headers } = answer;
  const location = status >= 300 && status < 400 ? headers.get('location') : null;
  if (location === null) return answer;
  const moved = URL.canParse(location, request.url) ? new URL(location, request.url).origin : location;
  throw new TrackerApiError(provider, status, `this address has moved. Enter ${moved} instead`);
}

export function isOk({ status }: Pick<HttpAnswer, 'status'>): boolean {
  return status >= 200 && status < 300;
}

/** For trackers that say with the status whether a request has succeeded. */
export function assertOk(provider: TrackerProvider, answer: HttpAnswer): void {
  if (isOk(answer)) return;
  const { status, retryAfterMs } = answer;
  const message = `request failed (${status})`;
  if (status === 401 || status === 403) throw new TrackerAuthError(provider, status, message);
  throw new TrackerApiError(provider, status, message, retryAfterMs);
}

/** What such a tracker answers to a request that has succeeded. */
export function contentOf<Content>(
  provider: TrackerProvider,
  answer: HttpAnswer,
  schema: z.ZodType<Content>,
): Content {
  assertOk(provider, answer);
  return checked(provider, answer.status, jsonIn(provider, answer), schema);
}

export function checked<Content>(
  provider: TrackerProvider,
  status: number,
  value: unknown,
  schema: z.ZodType<Content>,
): Content {
  const parsed = schema.safeParse(value);
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  throw new TrackerApiError(provider, status, `unexpected answer at ${issue?.path.join('.')}`);
}

export function jsonIn(provider: TrackerProvider, { status, text }: HttpAnswer): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new TrackerApiError(provider, status, `invalid JSON response: ${errorMessage(error)}`);
  }
}

/** A listing that must be complete could never get through a tracker that takes fewer requests a minute. */
const LONGEST_WAIT_MS = 120_000;

/** Asks for one page after another. Only "too many requests" makes it wait, two minutes for all pages together. */
export class PatientListing {
  private leftMs = LONGEST_WAIT_MS;
  /** One for all requests that are under way at the same time. */
  private pause: Promise<void> | undefined;

  async page<Page>(request: () => Promise<Page>): Promise<Page> {
    for (;;) {
      await this.pause;
      try {
        return await request();
      } catch (error) {
        if (!(error instanceof TrackerApiError) || error.status !== 429) throw error;
        if (error.retryAfterMs === undefined) throw error;
        this.pause ??= this.startPause(error);
      }
    }
  }

  private async startPause(error: TrackerApiError): Promise<void> {
    const pauseMs = Math.max(error.retryAfterMs ?? 0, 1_000);
    if (pauseMs > this.leftMs) throw error;
    this.leftMs -= pauseMs;
    await wait(pauseMs);
    this.pause = undefined;
  }
}
