/**
 * What Codex 0.159.2 says of its threads and turns (`codex app-server generate-ts --experimental`), as far as anybody
 * here reads it. Each schema keeps the fields that it names and drops the others.
 */
import { z } from 'zod';

const text = z.string();
const number = z.number();
const textOrNull = text.nullable().catch(null);
/** Whatever it is, with null for nothing. */
const anything = z.unknown().default(null);

export const commandAction = z.discriminatedUnion('type', [
  z.object({ type: z.literal('read'), command: text, name: text, path: text }),
  z.object({ type: z.literal('listFiles'), command: text, path: text.nullable() }),
  z.object({ type: z.literal('search'), command: text, query: text.nullable(), path: text.nullable() }),
  z.object({ type: z.literal('unknown'), command: text }),
]);

const detail = text.optional().catch(undefined);
const userInput = z.union([
  z.object({ type: z.literal('text'), text, text_elements: z.array(z.unknown()) }),
  z.object({ type: z.literal('image'), url: text, detail }),
  z.object({ type: z.literal('image'), fileId: text, detail }),
  z.object({ type: z.literal('localImage'), path: text, detail }),
  z.object({ type: z.literal('audio'), url: text }),
  z.object({ type: z.literal('localAudio'), path: text }),
  z.object({ type: z.enum(['skill', 'mention']), name: text, path: text }),
]);
export type UserInput = z.infer<typeof userInput>;

const question = z.object({
  title: text,
  options: z
    .array(text)
    .nullish()
    .transform((list) => list ?? null),
});
export type AgentMessageQuestion = z.infer<typeof question>;

const patchKind = z.discriminatedUnion('type', [
  z.object({ type: z.enum(['add', 'delete']) }),
  z.object({ type: z.literal('update'), move_path: text.nullable() }),
]);

const knownItem = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('agentMessage'),
    id: text,
    text,
    questions: z.array(question).nullable().catch(null),
  }),
  z.object({ type: z.literal('reasoning'), id: text, summary: z.array(text), content: z.array(text) }),
  z.object({ type: z.literal('plan'), id: text, text }),
  z.object({
    type: z.literal('userMessage'),
    id: text,
    clientId: z.unknown().optional(),
    content: z.array(userInput),
  }),
  z.object({
    type: z.literal('commandExecution'),
    id: text,
    command: text,
    cwd: text,
    processId: textOrNull,
    source: text,
    commandActions: z.array(commandAction).catch([]),
    status: text,
    aggregatedOutput: text.nullable(),
    exitCode: number.nullable(),
    durationMs: number.nullable(),
  }),
  z.object({
    type: z.literal('fileChange'),
    id: text,
    status: text,
    changes: z.array(z.object({ path: text, kind: patchKind, diff: text })),
  }),
  z.object({
    type: z.literal('mcpToolCall'),
    id: text,
    server: text,
    tool: text,
    status: text,
    arguments: z.record(text, z.unknown()).catch({}),
    result: z.object({ content: z.array(z.unknown()) }).nullable(),
    error: z.object({ message: text }).nullable(),
  }),
  z.object({
    type: z.literal('collabAgentToolCall'),
    id: text,
    tool: z.literal('spawnAgent'), // the others only steer an agent that is already at work
    status: text,
    prompt: text.nullable(),
  }),
  z.object({ type: z.literal('webSearch'), id: text, query: text }),
]);

export interface RawItem {
  type: 'raw';
  itemType: string;
  /** Exactly as it came. */
  item: unknown;
}
export type ThreadItem = z.infer<typeof knownItem> | RawItem;

/** An item of another kind, or one that looks otherwise than its kind does here, is passed on as it came. */
const threadItem = z.looseObject({ type: text }).transform((item): ThreadItem => {
  const known = knownItem.safeParse(item);
  return known.success ? known.data : { type: 'raw', itemType: item.type, item };
});

const turnError = z.object({
  message: text,
  /** Tells a used-up limit from a missing sign-in; a name, or a record under one. */
  codexErrorInfo: anything,
  additionalDetails: textOrNull,
  misalignment: z
    .object({ errorType: textOrNull, detailedExplanation: textOrNull, steer: anything })
    .nullable()
    .catch(null),
});
export type TurnError = z.infer<typeof turnError>;

const tokenUsageBreakdown = z.object({
  totalTokens: number,
  /** The whole prompt, with what was read from the cache or written to it. */
  inputTokens: number,
  cachedInputTokens: number,
  cacheWriteInputTokens: number.catch(0), // older servers do not tell
  outputTokens: number,
  reasoningOutputTokens: number,
});
export type TokenUsageBreakdown = z.infer<typeof tokenUsageBreakdown>;

const ofTurn = { threadId: text, turnId: text };

const threadTokenUsageUpdated = z.object({
  ...ofTurn,
  tokenUsage: z.object({
    total: tokenUsageBreakdown,
    last: tokenUsageBreakdown,
    modelContextWindow: number.nullable(),
  }),
});
export type ThreadTokenUsageUpdated = z.infer<typeof threadTokenUsageUpdated>;

/** The parameters of the notifications that a turn is followed by. */
export const notifications = {
  threadStarted: z.object({ thread: z.object({ id: text }) }),
  turn: z.object({ threadId: text, turn: z.object({ id: text }) }),
  turnEnd: z.object({
    turn: z.discriminatedUnion('status', [
      z.object({ status: z.enum(['completed', 'interrupted']) }),
      z.object({ status: z.literal('failed'), error: turnError }),
    ]),
  }),
  itemStarted: z.object({ ...ofTurn, startedAtMs: number, item: threadItem }),
  itemCompleted: z.object({ ...ofTurn, completedAtMs: number, item: threadItem }),
  agentMessageDelta: z.object({ ...ofTurn, itemId: text, delta: text }),
  error: z.object({ ...ofTurn, willRetry: z.boolean(), error: turnError }),
};

/** Null for anything else, like its neighbour below. */
export function parseTokenUsageBreakdown(value: unknown): TokenUsageBreakdown | null {
  return tokenUsageBreakdown.safeParse(value).data ?? null;
}

export function parseThreadTokenUsageUpdated(params: unknown): ThreadTokenUsageUpdated | null {
  return threadTokenUsageUpdated.safeParse(params).data ?? null;
}
