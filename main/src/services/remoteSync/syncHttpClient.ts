/*
 * Turns calls for the sync service into HTTP requests and each failing answer into a
 * `SyncHttpError`. The public methods only build a path, a method and a body; all of them end in
 * the private `call`, which fetches the token, sends the request through `cloudRequest` and sorts
 * the outcome. The conflict methods pass through `conflictCall` on the way. No state is kept
 * between calls, so the token is asked for anew each time and a client whose sign-in has ended
 * fails before it sends anything.
 */
import {
  type ChangesPage,
  type ClaimAnswer,
  type ConflictKind,
  type ConflictPayload,
  type ConflictRecord,
  type HeadAnswer,
  type PushAnswer,
  type PushBatch,
  type RemoteProject,
  SYNC_EPOCH_HEADER,
  SYNC_LIMITS,
  SYNC_PROTOCOL_HEADER,
  SYNC_PROTOCOL_VERSION,
} from '../../../../shared/types/remoteSyncWire';
import { isRecord } from '../../../../shared/utils/isRecord';
import type { FetchLike } from '../../utils/httpRequest';
import { CloudCallError, type CloudFailureKind, cloudRequest } from '../cloud';

const REQUEST_TIMEOUT_MS = 30_000;

export type SyncFailureKind = CloudFailureKind | 'rewound';

export class SyncHttpError extends CloudCallError {
  override name = 'SyncHttpError';

  /**
   * Only 409 together with the code `rewound` gets the extra kind. Another 409, such as
   * `project_exists`, keeps the kind that the base class gives it.
   */
  get kind(): SyncFailureKind {
    return this.status === 409 && this.code === 'rewound' ? 'rewound' : this.usualKind;
  }
}

/** The request belongs to a sign-in that is over. It says nothing about the present one. */
export const NO_TOKEN = 'no_token';

export interface SyncHttpClientOptions {
  origin: string;
  fetch: FetchLike;
  /** Null once the sign-in that this client was made for is over. */
  getToken: () => string | null;
  appVersion: string;
  maxResponseBytes?: number;
}

export interface SyncResponse<Body> {
  body: Body;
}

interface Call {
  path: string;
  method?: string;
  body?: unknown;
  /** The member that holds the answer; the service may leave its wrapping off. */
  unwrap?: string;
}

/** The sync service of one sign-in. It never repeats a request: whoever calls it has to see each failure. */
export class SyncHttpClient {
  constructor(private readonly options: SyncHttpClientOptions) {}

  /**
   * The epoch travels in a header and not in the body, so this is the one method that passes
   * something of the headers on. It is null when the answer lacks the header.
   */
  async head(): Promise<SyncResponse<HeadAnswer> & { epoch: string | null }> {
    const { body, headers } = await this.call<HeadAnswer>({ path: '/v1/head' });
    return { body, epoch: headers.get(SYNC_EPOCH_HEADER) };
  }

  async listProjects(): Promise<SyncResponse<{ projects: RemoteProject[] }>> {
    // `call` hands over the bare list in either form, so it is wrapped again here and callers see
    // a single shape.
    const { body } = await this.call<RemoteProject[]>({ path: '/v1/projects', unwrap: 'projects' });
    return { body: { projects: body } };
  }

  async createProject(name: string, fingerprint: string): Promise<SyncResponse<{ project: RemoteProject }>> {
    const request = { path: '/v1/projects', method: 'POST', body: { name, fingerprint }, unwrap: 'project' };
    return { body: { project: (await this.call<RemoteProject>(request)).body } };
  }

  pull(
    remoteId: string,
    { since, limit, reset }: { since: number; limit: number; reset?: boolean },
  ): Promise<SyncResponse<ChangesPage>> {
    const query = new URLSearchParams({ since: String(since), limit: String(limit) });
    // `reset=false` is never sent: leaving the parameter out says the same.
    if (reset) query.set('reset', 'true');
    return this.call({ path: `${projectPath(remoteId)}/changes?${query}` });
  }

  push(remoteId: string, batch: PushBatch): Promise<SyncResponse<PushAnswer>> {
    return this.call({ path: `${projectPath(remoteId)}/push`, method: 'POST', body: batch });
  }

  async fileConflict(
    remoteId: string,
    conflict: { id: string; kind: ConflictKind; entityId: string; payload: ConflictPayload },
  ): Promise<SyncResponse<{ conflict: ConflictRecord }>> {
    const path = `${projectPath(remoteId)}/conflicts`;
    return this.conflictCall({ path, method: 'POST', body: conflict });
  }

  async resolveConflict(
    remoteId: string,
    conflictId: string,
    resolution: string,
  ): Promise<SyncResponse<{ conflict: ConflictRecord }>> {
    const path = `${projectPath(remoteId)}/conflicts/${encodeURIComponent(conflictId)}/resolve`;
    return this.conflictCall({ path, method: 'POST', body: { resolution } });
  }

  checksum(
    remoteId: string,
    probe: { atSeq: number; hash: string },
  ): Promise<SyncResponse<{ status: string }>> {
    return this.call({ path: `${projectPath(remoteId)}/checksum`, method: 'POST', body: probe });
  }

  trackerClaim(key: string, label: string, action: 'claim' | 'release'): Promise<SyncResponse<ClaimAnswer>> {
    return this.call({ path: '/v1/tracker-claims', method: 'POST', body: { key, label, action } });
  }

  private async conflictCall(call: Call): Promise<SyncResponse<{ conflict: ConflictRecord }>> {
    const { body } = await this.call<ConflictRecord>({ ...call, unwrap: 'conflict' });
    return { body: { conflict: body } };
  }

  private async call<Body>({ unwrap, ...call }: Call): Promise<{ body: Body; headers: Headers }> {
    // `getToken` and the size limit are taken out by name; what remains in `options` is spread
    // into the request as it is.
    const { getToken, maxResponseBytes = SYNC_LIMITS.maxResponseBytes, ...options } = this.options;
    // Kept for the whole call, because the 401 case compares it with the token of that later
    // moment.
    const token = getToken();
    if (token === null) throw signInIsOver();
    const answer = await cloudRequest({
      ...options,
      ...call,
      token,
      protocol: { header: SYNC_PROTOCOL_HEADER, version: SYNC_PROTOCOL_VERSION },
      timeoutMs: REQUEST_TIMEOUT_MS,
      maxBytes: maxResponseBytes,
    });
    // The query is cut off for error texts: `/v1/projects/p/changes?since=3&limit=500` is reported
    // as `GET /v1/projects/p/changes`.
    const what = `${call.method ?? 'GET'} ${call.path.replace(/\?.*/s, '')}`;
    switch (answer.outcome) {
      case 'done': {
        const { body, headers } = answer;
        // `{ projects: [...] }` and a bare `[...]` both yield the list. An object without the
        // named member is returned whole.
        const unwrapped = unwrap && isRecord(body) && unwrap in body ? body[unwrap] : body;
        return { body: unwrapped as Body, headers };
      }
      case 'refused': {
        const { status, code, details, retryAfterMs } = answer;
        // The token changed while the request was under way, so the 401 is about the old one.
        // Passing it on as it came would blame the present sign-in.
        if (status === 401 && getToken() !== token) throw signInIsOver();
        throw new SyncHttpError(status, code, `${what}: ${status} ${code}`, details, retryAfterMs);
      }
      case 'unreadable':
        // The service may have done what it was asked for, so this counts as no answer.
        throw new SyncHttpError(0, answer.code, `${what}: ${answer.code}`);
      case 'unanswered':
        throw new SyncHttpError(0, answer.code, `${what}: ${answer.code}`);
    }
  }
}

/**
 * Has the status of a real 401; callers tell the two apart by the code `NO_TOKEN`.
 */
function signInIsOver(): SyncHttpError {
  return new SyncHttpError(401, NO_TOKEN, 'This sign-in is over.');
}

function projectPath(remoteId: string): string {
  return `/v1/projects/${encodeURIComponent(remoteId)}`;
}
