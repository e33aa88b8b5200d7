import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { LIKE_SERVICES } from '../likeServices';
import { answerDart } from './dart';
import { answerLinear } from './linear';
import { TrackerModel } from './model';
import { answerPlane } from './plane';

export interface TrackerRequest {
  method: string;
  /** Without the tracker's own first segment. */
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: unknown;
}

export interface TrackerAnswer {
  status: number;
  /** Sent as JSON; nothing for undefined. */
  body?: unknown;
  headers?: Record<string, string>;
}

/** What goes wrong with one request. */
export type Mishap =
  /** The request is carried out, but its answer never arrives. */
  | 'answer lost'
  /** The same, only that the connection stays open. */
  | 'answer held'
  | { status: number; retryAfterSeconds?: number; location?: string };

type Answer = (request: TrackerRequest, trackers: ScriptedTrackers) => Promise<TrackerAnswer>;

/** Each tracker answers below a path of its own. */
const TRACKERS: Record<string, Answer> = { linear: answerLinear, plane: answerPlane, dart: answerDart };

/** Plays the services of all trackers on this computer, over one set of issues. */
export class ScriptedTrackers {
  readonly model = new TrackerModel();
  /** The only key that is let in. */
  apiKey = 'tracker-key';
  /** Containers that the key may not see. */
  readonly hidden = new Set<string>();
  readonly requests: TrackerRequest[] = [];
  /** For the next requests, one each. */
  readonly mishaps: (Mishap | null)[] = [];
  /** More requests than this in the time answer 429. */
  limit: { requests: number; inMs: number } | null = null;
  /** How an older or newer server of Plane differs. */
  readonly plane = { knowsOnlyIssues: false, listsMembersAsLinks: false };
  /** Runs before a request is answered, e.g. to change an issue between two pages. */
  beforeAnswer: (request: TrackerRequest) => void = () => {};
  private readonly server = createServer(
    LIKE_SERVICES,
    (request, response) => void this.answer(request, response),
  );
  private allowed: number[] = [];

  /** `port` 0 takes a free one. */
  async listen(port = 0): Promise<void> {
    await new Promise<void>((resolve) => this.server.listen(port, '127.0.0.1', resolve));
  }

  close(): void {
    this.server.closeAllConnections();
    this.server.close();
  }

  /** The address under which a tracker's client finds its service. */
  addressOf(tracker: string): string {
    return `${this.origin}/${tracker}`;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  private async answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk);
    const text = Buffer.concat(chunks).toString();
    const { pathname, searchParams } = new URL(incoming.url ?? '/', this.origin);
    const [, tracker = '', ...path] = pathname.split('/');
    const request: TrackerRequest = {
      method: incoming.method ?? 'GET',
      path: `/${path.join('/')}`,
      query: searchParams,
      headers: incoming.headers,
      body: text ? JSON.parse(text) : undefined,
    };
    this.requests.push(request);
    this.beforeAnswer(request);

    const mishap = this.mishaps.shift() ?? this.overLimit();
    if (mishap && typeof mishap === 'object') {
      const { status, retryAfterSeconds, location } = mishap;
      const headers = {
        ...(retryAfterSeconds !== undefined && { 'Retry-After': String(retryAfterSeconds) }),
        ...(location && { Location: location }),
      };
      return void response.writeHead(status, headers).end('{}');
    }
    const { status, body, headers } = (await TRACKERS[tracker]?.(request, this)) ?? { status: 404 };
    if (mishap === 'answer held') return;
    if (mishap === 'answer lost') return void incoming.socket.destroy();
    response.writeHead(status, { 'Content-Type': 'application/json', ...headers });
    response.end(body === undefined ? undefined : JSON.stringify(body));
  }

  private overLimit(): Mishap | null {
    if (!this.limit) return null;
    const { requests, inMs } = this.limit;
    const now = Date.now();
    this.allowed = this.allowed.filter((at) => at > now - inMs);
    if (this.allowed.length < requests) {
      this.allowed.push(now);
      return null;
    }
    return { status: 429, retryAfterSeconds: Math.ceil((this.allowed[0]! + inMs - now) / 1000) };
  }
}
