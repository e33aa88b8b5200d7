import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { type FetchLike, HttpRequestError, httpRequest } from '../../utils/httpRequest';

export const CLOUD_APP_VERSION_HEADER = 'Halvoran-App-Version';

export interface CloudRequest {
  fetch: FetchLike;
  /** With or without a slash at its end. */
  origin: string;
  /** From its first slash, with everything in it encoded. */
  path: string;
  method?: string;
  /** Header and version of the protocol that this part of the cloud speaks. */
  protocol: { header: string; version: number };
  appVersion: string;
  /** Left out only by a device that has none yet. */
  token?: string;
  body?: unknown;
  timeoutMs: number;
  maxBytes: number;
  signal?: AbortSignal;
}

/** Each client of the cloud has its own error, made from a failure, which says what it means there. */
export type CloudAnswer =
  | { outcome: 'done'; status: number; headers: Headers /** Undefined without one. */; body: unknown }
  | {
      outcome: 'refused';
      status: number;
      headers: Headers;
      /** The cloud's own word for it, otherwise "http_" and the status. */
      code: string;
      details?: Record<string, unknown>;
      retryAfterMs?: number;
    }
  | { outcome: 'unreadable'; status: number; code: 'response_too_large' | 'bad_response' }
  | { outcome: 'unanswered'; code: 'network' | 'aborted' | 'timeout'; cause: unknown };

const SERVER_CODE_RE = /^[A-Za-z0-9_.-]{1,64}$/;

/** What a caller can do about a failure. "terminal" will fail the same way again. */
export type CloudFailureKind = 'network' | 'terminal' | 'revoked' | 'auth' | 'upgrade_required' | 'retryable';

/** What the errors of all clients have in common. */
export abstract class CloudCallError extends Error {
  constructor(
    /** 0 when no answer can be told of. */
    readonly status: number,
    readonly code: string,
    message: string,
    readonly details?: Record<string, unknown>,
    readonly retryAfterMs?: number,
  ) {
    super(message);
  }

  protected get usualKind(): CloudFailureKind {
    const { status, code } = this;
    if (status === 0) return 'network';
    if (status === 401) return code === 'device_revoked' ? 'revoked' : 'auth';
    if (status === 426) return 'upgrade_required';
    return status === 429 || status >= 500 ? 'retryable' : 'terminal';
  }
}

/** One call to the cloud, never repeated. It doesn't throw, and nothing it answers holds the token. */
export async function cloudRequest(request: CloudRequest): Promise<CloudAnswer> {
  const { fetch, origin, path, protocol, appVersion, token, ...rest } = request;
  const headers: Record<string, string> = {
    [protocol.header]: String(protocol.version),
    [CLOUD_APP_VERSION_HEADER]: appVersion,
  };
  if (token !== undefined) headers.Authorization = `Bearer ${token}`;
  try {
    const url = origin.replace(/\/$/, '') + path;
    const {
      status,
      headers: received,
      text,
      retryAfterMs,
    } = await httpRequest(fetch, { ...rest, url, headers });
    const body = parsedJson(text);
    if (status < 200 || status >= 300) {
      return { outcome: 'refused', status, headers: received, retryAfterMs, ...refusalIn(body, status) };
    }
    if (body === undefined && text !== '') return { outcome: 'unreadable', status, code: 'bad_response' };
    return { outcome: 'done', status, headers: received, body };
  } catch (error) {
    if (!(error instanceof HttpRequestError)) return { outcome: 'unanswered', code: 'network', cause: error };
    const { code, status } = error;
    if (code === 'response_too_large') return { outcome: 'unreadable', status, code };
    return { outcome: 'unanswered', code, cause: error };
  }
}

function refusalIn(body: unknown, status: number): { code: string; details?: Record<string, unknown> } {
  const { error, details } = isRecord(body) ? body : {};
  return {
    code: typeof error === 'string' && SERVER_CODE_RE.test(error) ? error : `http_${status}`,
    ...(isRecord(details) && { details }),
  };
}
