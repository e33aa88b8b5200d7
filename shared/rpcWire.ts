/** What the page and the main process say to each other about the typed RPC tree. */
import superjson, { type SuperJSONResult } from 'superjson';

export type RpcKind = 'query' | 'mutation' | 'subscription';

export type RpcFromPage =
  /** `id` is the page's own choice and new for each call of one document. */
  { type: 'call'; id: number; kind: RpcKind; path: string; input: RpcValue } | { type: 'stop'; id: number };

export type RpcToPage =
  | { type: 'answer'; id: number; value: RpcValue }
  | { type: 'error'; id: number; error: RpcError }
  /** The subscription listens: whatever happens from now on arrives as an event. */
  | { type: 'started'; id: number }
  | { type: 'event'; id: number; value: RpcValue }
  | { type: 'end'; id: number };

export interface RpcError {
  code: number;
  message: string;
  /** `reason` is the kind of refusal, for errors that have one. */
  data: { code: string; httpStatus: number; path?: string; reason?: string };
}

/** A value on its way: as it is, with notes on what JSON cannot carry, or as a text of its own. */
export type RpcValue =
  | { form: 'plain'; value?: unknown }
  | { form: 'noted'; value: SuperJSONResult }
  | { form: 'text'; value: string };

export const rpcTransformer = {
  serialize(value: unknown): RpcValue {
    if (value === undefined || isPlain(value)) return { form: 'plain', value };
    try {
      return { form: 'noted', value: superjson.serialize(value) };
    } catch {
      // It refuses keys such as "constructor", which agents' tool calls may well have.
      return { form: 'text', value: JSON.stringify(value) };
    }
  },
  deserialize(sent: RpcValue): unknown {
    if (sent.form === 'plain') return sent.value;
    return sent.form === 'text' ? JSON.parse(sent.value) : superjson.deserialize(sent.value);
  },
};

/**
 * Whether JSON carries the value unchanged. Most answers are like that, and a long history of them is copied
 * and annotated for nothing otherwise.
 */
function isPlain(value: unknown): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  if (typeof value !== 'object') return false;
  if (Array.isArray(value)) return value.every(isPlain);
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return false;
  for (const key in value) if (!isPlain((value as Record<string, unknown>)[key])) return false;
  return true;
}
