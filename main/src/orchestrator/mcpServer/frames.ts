/**
 * What stands on the lines of the agents' socket, one JSON object on each. Both ends use this module, so it needs
 * nothing of either.
 */
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';

export const LIST_TOOLS_REQUEST = 'mcp-list-tools';
export const CANCEL_REQUEST = 'mcp-cancel';

/** The agents' own tool, by the name that it gives itself. It can take longer answers than the others. */
export const CLAUDE_CODE_CLIENT = 'claude-code';
/** The script that asks for each tool call of a terminal session. */
export const CLAUDE_HOOK_CLIENT = 'claude-hook';

export interface RequestFrame {
  type: string;
  requestId: string;
  /** For whom it speaks, proved by `token`. */
  runId: string;
  token: unknown;
  /** The program that the agent runs in. */
  client: string;
  /** Tells the agent from others of its run. */
  spawnKey: string;
  /** Everything else on the line. */
  fields: Record<string, unknown>;
}

export interface RefusedRequest {
  code: string;
  message: string;
}

export type RequestOutcome = { ok: true; data: unknown } | { ok: false; error: RefusedRequest };

export type AnswerFrame = { type: 'mcp-query-response'; requestId: string } & RequestOutcome;

/** Undefined for a line that is no JSON object. A field of the frame itself that is missing is empty. */
export function parseRequest(line: string): RequestFrame | undefined {
  const frame = parsedJson(line);
  if (!isRecord(frame)) return undefined;
  const { type, requestId, runId, token, client, spawnKey, ...fields } = frame;
  return {
    type: text(type),
    requestId: text(requestId),
    runId: text(runId),
    token,
    client: text(client),
    spawnKey: text(spawnKey),
    fields,
  };
}

export function parseAnswer(line: string): AnswerFrame | undefined {
  const frame = parsedJson(line);
  return isRecord(frame) && frame.type === 'mcp-query-response' ? (frame as AnswerFrame) : undefined;
}

export function toLine(frame: object): string {
  return `${JSON.stringify(frame)}\n`;
}

export function answerTo(requestId: string, outcome: RequestOutcome): AnswerFrame {
  return { type: 'mcp-query-response', requestId, ...outcome };
}

/** A tool `halvoran_create_task` is called with a request "mcp-create-task". */
export function requestTypeOf(toolName: string): string {
  return toolName.replace(/^halvoran_/, 'mcp-').replaceAll('_', '-');
}

export function toolNameOf(requestType: string): string {
  return requestType.replace(/^mcp-/, 'halvoran_').replaceAll('-', '_');
}

const KEYS_OF_THE_FRAME = new Set(['type', 'requestId', 'runId', 'token', 'client', 'spawnKey']);

/**
 * The key under which an argument travels: `task_type` as `taskType`. One that would be taken for a part of the
 * frame gets a prefix, so that no argument says who the caller is: `run_id` becomes `argRunId`.
 */
export function wireKey(argument: string): string {
  const key = argument.replaceAll(/_([a-z0-9])/g, (_, letter: string) => letter.toUpperCase());
  return KEYS_OF_THE_FRAME.has(key) ? `arg${key.charAt(0).toUpperCase()}${key.slice(1)}` : key;
}

export function toWire(args: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(args).map(([name, value]) => [wireKey(name), value]));
}

/** The arguments by the names in `known`. What is not among them keeps the key it came with. */
export function fromWire(fields: Record<string, unknown>, known: readonly string[]): Record<string, unknown> {
  const names = new Map(known.map((name) => [wireKey(name), name]));
  return Object.fromEntries(Object.entries(fields).map(([key, value]) => [names.get(key) ?? key, value]));
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
