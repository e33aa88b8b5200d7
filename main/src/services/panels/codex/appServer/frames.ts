/*
 * Turns one line from Codex into a typed notification, request or response, or throws an
 * `AppServerProtocolError`. The keys present decide the kind: a `method` with an `id` is a
 * request, one without is a notification, and an `id` alone marks a response. Ids are only checked
 * here; matching a response to its request is left to the caller.
 */
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { AppServerProtocolError } from './errors';

/** Codex counts its own requests from 0, so an id may be falsy. */
export type RequestId = string | number;

export interface ServerNotification {
  method: string;
  params?: unknown;
}

/** One line from Codex. A response holds exactly one of `result` and `error`. */
export type IncomingFrame =
  | { kind: 'notification'; notification: ServerNotification }
  | { kind: 'request'; id: RequestId; method: string; params: unknown }
  | { kind: 'response'; id: RequestId; result?: unknown; error?: unknown };

export function parseFrame(line: string): IncomingFrame {
  if (!line) throw new AppServerProtocolError('Codex app-server emitted an empty protocol frame');
  const frame = parseJson(line);
  if (!isRecord(frame)) throw new AppServerProtocolError('Codex app-server frame must be an object');
  const { id, method, params } = frame;
  // Tested by key and not by value, as with `id` below: an id of 0 would otherwise pass for a
  // missing one.
  if ('method' in frame) {
    if (typeof method !== 'string' || !method) {
      throw new AppServerProtocolError('Codex app-server frame has an invalid method');
    }
    if (!('id' in frame)) {
      // `params` is copied only if it was sent, so an absent key stays absent.
      return { kind: 'notification', notification: 'params' in frame ? { method, params } : { method } };
    }
    if (isRequestId(id)) return { kind: 'request', id, method, params };
    throw new AppServerProtocolError('Codex app-server request has an invalid id');
  }
  if (!('id' in frame)) {
    throw new AppServerProtocolError('Codex app-server frame is not a request, response, or notification');
  }
  if (!isRequestId(id)) throw new AppServerProtocolError('Codex app-server response has an invalid id');
  // Equal answers mean both keys or neither. A `result` of null counts as present, so it is a
  // valid response.
  if ('result' in frame === 'error' in frame) {
    throw new AppServerProtocolError('Codex app-server response must contain exactly one of result or error');
  }
  return 'error' in frame
    ? { kind: 'response', id, error: frame['error'] }
    : { kind: 'response', id, result: frame['result'] };
}

function parseJson(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch (cause) {
    throw new AppServerProtocolError('Codex app-server emitted invalid JSON', { cause });
  }
}

const isRequestId = (id: unknown): id is RequestId => typeof id === 'string' || typeof id === 'number';
