/**
 * What OMP says over its RPC connection, parsed where it arrives. Behind `normalizeOmpEvent` every value has the
 * type that it names. Whatever is not known here is carried whole under `OMP_UNKNOWN`, so that newer versions of OMP
 * show what they added instead of losing it.
 */
import { z } from 'zod';

/** OMP asks nobody in this mode: what needs an approval fails. */
export const OMP_RPC_MODE_ARGS = ['--mode', 'rpc'] as const;
/** OMP's own dialogs arrive as events, and each waits for an answer. */
export const OMP_RPC_UI_MODE_ARGS = ['--mode', 'rpc-ui'] as const;

export const OMP_RPC_PROTOCOL_VERSION = 1;
/** Large frames arrive in chunks instead of being shortened. */
export const OMP_RPC_PROTOCOL_VERSION_V2 = 2;

export const OMP_UNKNOWN = '__unknown__';

const text = z.string();
const optionalText = text.optional();
const number = z.number();

const blockSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text }),
  z.object({ type: z.literal('thinking'), thinking: text }),
  z.object({ type: z.literal('toolCall'), id: text, name: text, arguments: z.record(text, z.unknown()) }),
  z.object({ type: z.literal('redactedThinking') }),
  z.object({ type: z.literal('image'), mimeType: text }),
]);

export type OmpBlock = z.infer<typeof blockSchema> | { type: typeof OMP_UNKNOWN; block: unknown };

function normalizeBlock(raw: unknown): OmpBlock {
  return blockSchema.safeParse(raw).data ?? { type: OMP_UNKNOWN, block: raw };
}

const content = z.array(z.unknown().transform(normalizeBlock));
/** The buckets do not overlap; the cost is in dollars. */
const usageSchema = z.object({
  input: number,
  output: number,
  cacheRead: number,
  cacheWrite: number,
  cost: z.object({ total: number }),
});

const messageSchema = z.discriminatedUnion('role', [
  z.object({
    role: z.literal('assistant'),
    content,
    /** The provider's own id of the message. */
    responseId: optionalText,
    timestamp: z.union([number, text]).optional(),
    model: optionalText,
    usage: usageSchema.optional(),
    stopReason: optionalText,
    errorMessage: optionalText,
  }),
  z.object({ role: z.literal('user'), content }),
  z.object({ role: z.literal('toolResult'), toolCallId: text, content, isError: z.boolean() }),
]);

type KnownMessage = z.infer<typeof messageSchema>;
export type OmpMessage = KnownMessage | { role: typeof OMP_UNKNOWN; message: unknown };
export type OmpAssistantMessage = Extract<KnownMessage, { role: 'assistant' }>;
export type OmpUsage = z.infer<typeof usageSchema>;

/** Never throws. */
export function normalizeOmpMessage(raw: unknown): OmpMessage {
  return messageSchema.safeParse(raw).data ?? { role: OMP_UNKNOWN, message: raw };
}

const message = z.unknown().transform(normalizeOmpMessage);

const eventSchema = z.discriminatedUnion('type', [
  /** Bookkeeping, and pieces of what "message_end" brings whole. */
  z.object({
    type: z.enum([
      'agent_start',
      'turn_start',
      'turn_end',
      'message_start',
      'tool_execution_start',
      'tool_execution_update',
      'tool_execution_end',
      'available_commands_update',
      'advisor_cost_changed',
    ]),
  }),
  z.object({
    type: z.literal('message_update'),
    assistantMessageEvent: z.object({ type: text, delta: z.unknown().optional() }).optional(),
  }),
  z.object({ type: z.literal('message_end'), message }),
  z.object({
    type: z.literal('extension_ui_request'),
    id: text,
    method: text,
    title: optionalText,
    message: optionalText,
    options: z.array(text).optional(),
  }),
  z.object({ type: z.literal('prompt_result'), id: text, agentInvoked: z.boolean() }),
  /** What a slash command answers that OMP carries out by itself. */
  z.object({ type: z.literal('command_output'), text }),
  z.object({
    type: z.literal('agent_end'),
    messages: z.array(message).default([]),
    /** False when OMP goes on by itself, for instance after it made room in the conversation. */
    isTerminal: z.boolean().optional(),
    /** True when the model could not be reached and is tried again. */
    willRetry: z.boolean().optional(),
  }),
  z.object({ type: z.literal('auto_retry_start'), delayMs: number }),
  z.object({ type: z.literal('extension_error'), extensionPath: text, error: text }),
]);

type KnownEvent = z.infer<typeof eventSchema>;
export type OmpEvent = KnownEvent | { type: typeof OMP_UNKNOWN; frame: unknown };
export type OmpAgentEnd = Extract<KnownEvent, { type: 'agent_end' }>;
export type OmpUiRequest = Extract<KnownEvent, { type: 'extension_ui_request' }>;

/** Never throws. */
export function normalizeOmpEvent(frame: unknown): OmpEvent {
  return eventSchema.safeParse(frame).data ?? { type: OMP_UNKNOWN, frame };
}

/** What another event brings whole, so that nobody stores it. */
export function isOmpPiece({ type }: OmpEvent): boolean {
  return type === 'message_update' || type === 'tool_execution_update';
}

/** Whether the turn is over. Otherwise the agent goes on without another prompt. */
export function isTerminalAgentEnd({ isTerminal, willRetry }: OmpAgentEnd): boolean {
  return isTerminal !== false && willRetry !== true;
}

/** The answer to an "extension_ui_request" of the same id. */
export type OmpUiResponse = { type: 'extension_ui_response'; id: string } & (
  | { value: string }
  | { confirmed: boolean }
  | { cancelled: true }
);

const readySchema = z.object({
  type: z.literal('ready'),
  supportedProtocolVersions: z.array(z.number().int()),
});

const responseSchema = z.object({
  type: z.literal('response'),
  command: text,
  success: z.boolean(),
  /** Absent when OMP does not know the command. */
  id: optionalText,
  data: z.unknown().optional(),
  error: optionalText,
  code: z.union([text, number]).optional(),
});

export type OmpReadyFrame = z.infer<typeof readySchema>;
export type OmpRpcResponse = z.infer<typeof responseSchema>;

export const isOmpReadyFrame = (frame: unknown): frame is OmpReadyFrame =>
  readySchema.safeParse(frame).success;
export const isOmpRpcResponse = (frame: unknown): frame is OmpRpcResponse =>
  responseSchema.safeParse(frame).success;
