/** The way to OMP's fleet: an endpoint on which it offers its commands as tools. */
import { randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { z } from 'zod';

export interface OmpBridgeCommandConfig {
  url: string;
  token: string;
  sessionId: string;
}

/** Absent unless all of it is set, and the token is readable to nobody else. */
export function resolveOmpBridgeCommandConfig(): OmpBridgeCommandConfig | undefined {
  const { OMP_BRIDGE_URL: url, OMP_BRIDGE_TOKEN_FILE: file, OMP_BRIDGE_SESSION_ID: sessionId } = process.env;
  if (!url || !file || !sessionId) return undefined;
  try {
    const isOpenToOthers = process.platform !== 'win32' && (statSync(file).mode & 0o077) !== 0;
    const token = isOpenToOthers ? '' : readFileSync(file, 'utf8').trim();
    return token ? { url, token, sessionId } : undefined;
  } catch {
    return undefined; // no such file
  }
}

export interface OmpBridgeAnswer {
  ok: boolean;
  isError: boolean;
  text: string;
  structuredContent?: unknown;
}

export interface OmpBridgeClientLike {
  /** Rejects when the bridge cannot be reached, or does not understand. */
  callTool(call: { name: string; arguments: Record<string, unknown> }): Promise<OmpBridgeAnswer>;
}

/** One that takes a call and never answers it would keep the caller waiting for ever. */
export const BRIDGE_TIMEOUT_MS = 30_000;

const answerSchema = z.object({
  error: z.object({ message: z.string().optional() }).optional(),
  result: z
    .object({
      content: z.array(z.looseObject({ text: z.string().optional() })).default([]),
      isError: z.boolean().default(false),
      structuredContent: z.unknown().optional(),
    })
    .optional(),
});

export class OmpBridgeHttpClient implements OmpBridgeClientLike {
  private readonly endpoint: string;

  constructor(
    url: string,
    private readonly token: string,
    sessionId: string,
  ) {
    this.endpoint = `${url.replace(/\/+$/, '')}/mcp/v1/sessions/${encodeURIComponent(sessionId)}`;
  }

  async callTool(call: { name: string; arguments: Record<string, unknown> }): Promise<OmpBridgeAnswer> {
    const response = await fetch(this.endpoint, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${this.token}`,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: randomUUID(), method: 'tools/call', params: call }),
      redirect: 'error', // the token is for this address alone
      signal: AbortSignal.timeout(BRIDGE_TIMEOUT_MS),
    });
    const body = await response.text();
    if (!response.ok) throw new Error(`The fleet's bridge answered ${response.status}`);
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream');
    const { result, error } = answerSchema.parse(isStream ? lastEventOf(body) : JSON.parse(body));
    if (!result) throw new Error(error?.message ?? "The fleet's bridge gave no result");
    const { content, isError, structuredContent } = result;
    const text = content.flatMap((part) => part.text ?? []).join('\n');
    return { ok: !isError, isError, text, structuredContent };
  }
}

/** News may come before the answer. */
function lastEventOf(stream: string): unknown {
  const events = stream.split(/\r?\n\r?\n/).map((event) =>
    event
      .split(/\r?\n/)
      .filter((line) => line.startsWith('data:'))
      .map((line) => line.slice('data:'.length))
      .join('\n'),
  );
  return JSON.parse(events.findLast((data) => data.trim()) ?? 'null');
}
