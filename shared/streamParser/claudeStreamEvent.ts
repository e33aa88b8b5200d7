/**
 * The frames in which Claude Code reports a turn, one schema for each.
 *
 * The schema decides what arrives: a top-level field that a frame's schema does not list is dropped, while
 * nested objects keep everything. A field that some reader needs has to be listed here.
 */
import { z } from 'zod';
import { isRecord } from '../utils/isRecord';

const text = z.string();
const number = z.number();

const origin = {
  session_id: text.optional(),
  uuid: text.optional(),
  /** Which agent process said it. Our own stamp: the token counters in results grow per process. */
  halvoran_process_instance_id: text.optional(),
  /** For which step of a run it was said, and under which spawn key, "<run id>:<task id>" in a lane. Our stamps. */
  halvoran_step_id: text.optional(),
  halvoran_spawn_key: text.optional(),
};

/** Set on what a dispatched sub-agent says: the id of the tool call that started it. */
const parentToolUseId = { parent_tool_use_id: text.nullish() };

const tokenUsageSchema = z.looseObject({
  input_tokens: number.nullish(),
  output_tokens: number.nullish(),
  cache_creation_input_tokens: number.nullish(),
  cache_read_input_tokens: number.nullish(),
});

const textBlockSchema = z.looseObject({ type: z.literal('text'), text });

const imageBlockSchema = z.looseObject({
  type: z.literal('image'),
  source: z.discriminatedUnion('type', [
    z.looseObject({ type: z.literal('base64'), media_type: text, data: text }),
    z.looseObject({ type: z.enum(['url', 'file']) }),
  ]),
});

/** What a tool answered with beside text and images. Nobody here looks inside. */
const otherResultBlockSchema = z.looseObject({
  type: z.enum(['tool_reference', 'document', 'search_result', 'browser_state']),
});

const toolResultBlockSchema = z.looseObject({
  type: z.literal('tool_result'),
  tool_use_id: text,
  content: z
    .union([
      text,
      z.array(z.discriminatedUnion('type', [textBlockSchema, imageBlockSchema, otherResultBlockSchema])),
    ])
    .optional(),
  is_error: z.boolean().optional(),
});

/** One block of what the agent says. */
export const contentBlockSchema = z.discriminatedUnion('type', [
  textBlockSchema,
  z.looseObject({ type: z.literal('thinking'), thinking: text }),
  z.looseObject({ type: z.literal('tool_use'), id: text, name: text, input: z.record(text, z.unknown()) }),
]);

function systemFrame<Subtype extends string, Fields extends z.ZodRawShape>(subtype: Subtype, fields: Fields) {
  return z.object({ ...origin, type: z.literal('system'), subtype: z.literal(subtype), ...fields });
}

const initSchema = systemFrame('init', {
  cwd: text,
  model: text,
  tools: z.array(text),
  mcp_servers: z.array(z.looseObject({ name: text, status: text })).optional(),
  permissionMode: text.optional(), // the one name in camel case
  apiKeySource: text.optional(),
  claude_code_version: text.optional(),
}).extend({ session_id: text });

const hook = { hook_id: text.optional(), hook_name: text.optional(), hook_event: text.optional() };
const hookStartedSchema = systemFrame('hook_started', hook);
const hookResponseSchema = systemFrame('hook_response', {
  ...hook,
  output: text.optional(),
  stdout: text.optional(),
  stderr: text.optional(),
  exit_code: number.optional(),
  outcome: text.optional(),
});

const taskStartedSchema = systemFrame('task_started', {
  task_id: text,
  tool_use_id: text.optional(),
  description: text.optional(),
  task_type: text.optional(),
  subagent_type: text.optional(),
});
const taskUpdatedSchema = systemFrame('task_updated', {
  task_id: text,
  patch: z.looseObject({ status: text.optional() }),
});
const taskNotificationSchema = systemFrame('task_notification', {
  task_id: text,
  tool_use_id: text.optional(),
  status: text,
  summary: text.optional(),
  output_file: text.optional(),
  usage: z.looseObject({ total_tokens: number, tool_uses: number, duration_ms: number }).optional(),
});

const permissionDeniedSchema = systemFrame('permission_denied', {
  tool_name: text.optional(),
  tool_use_id: text.optional(),
  tool_input: z.unknown().optional(),
  decision_reason: text.optional(),
  decision_reason_type: text.optional(),
  message: text.optional(),
});

const compactBoundarySchema = systemFrame('compact_boundary', {});
const statusSchema = systemFrame('status', {});

/** Our own marker for a turn that somebody stopped. */
const interruptedSchema = systemFrame('assistant_interrupted', {});

const assistantEventSchema = z.object({
  ...origin,
  ...parentToolUseId,
  type: z.literal('assistant'),
  /** What the supervisor of a run would do, if the person agrees. */
  halvoran_proposal: z.looseObject({ id: text }).optional(),
  /** It could not answer before somebody signs in. */
  halvoran_login_required: z.boolean().optional(),
  message: z.looseObject({
    // Absent on what the system itself adds to a transcript.
    id: text.optional(),
    model: text.optional(),
    role: z.literal('assistant').optional(),
    content: z.array(contentBlockSchema),
    usage: tokenUsageSchema.optional(),
    stop_reason: text.nullish(),
    stop_sequence: text.nullish(),
  }),
});

const userEventSchema = z.object({
  ...origin,
  ...parentToolUseId,
  type: z.literal('user'),
  message: z.looseObject({
    role: z.literal('user').optional(),
    content: z.array(z.discriminatedUnion('type', [toolResultBlockSchema, textBlockSchema])),
  }),
  /** True of text that the agent tool put in, such as the instructions of a skill. */
  isSynthetic: z.boolean().optional(),
  /** The tool's own record of what it did; its shape is up to the tool. */
  tool_use_result: z.unknown().optional(),
});

const resultEventSchema = z.object({
  ...origin,
  type: z.literal('result'),
  subtype: text, // "success" or one of a growing number of errors
  is_error: z.boolean(),
  duration_ms: number,
  num_turns: number,
  /** The final answer, or what went wrong. */
  result: text.optional(),
  /** What went wrong in a turn that never came to an answer. */
  errors: z.array(text).optional(),
  /** Why the turn ended; "aborted_…" when somebody stopped it. */
  terminal_reason: text.optional(),
  total_cost_usd: number.optional(),
  usage: tokenUsageSchema.optional(),
  modelUsage: z.record(text, z.unknown()).optional(),
  permission_denials: z.array(z.unknown()).optional(),
});

const streamEventSchema = z.object({
  ...origin,
  type: z.literal('stream_event'),
  event: z.looseObject({
    type: text,
    index: number.optional(),
    delta: z
      .looseObject({
        type: text.optional(),
        text: text.optional(),
        thinking: text.optional(),
        signature: text.optional(),
      })
      .optional(),
  }),
});

/** Our own description of a turn, sent before the agent says anything. */
const sessionInfoEventSchema = z.object({
  ...origin,
  type: z.literal('session_info'),
  initial_prompt: text.optional(),
  claude_command: text.optional(),
  worktree_path: text.optional(),
  model: text.optional(),
  permission_mode: text.optional(),
  timestamp: text.optional(),
});

const rateLimitEventSchema = z.object({
  ...origin,
  type: z.literal('rate_limit_event'),
  rate_limit_info: z.looseObject({
    status: text.optional(),
    resetsAt: number.optional(), // whole seconds since 1970
    rateLimitType: text.optional(),
    utilization: number.optional(),
  }),
});

export const claudeStreamEventSchema = z.discriminatedUnion('type', [
  z.discriminatedUnion('subtype', [
    initSchema,
    hookStartedSchema,
    hookResponseSchema,
    taskStartedSchema,
    taskUpdatedSchema,
    taskNotificationSchema,
    permissionDeniedSchema,
    compactBoundarySchema,
    statusSchema,
    interruptedSchema,
  ]),
  assistantEventSchema,
  userEventSchema,
  resultEventSchema,
  streamEventSchema,
  sessionInfoEventSchema,
  rateLimitEventSchema,
]);

export type SystemInitEvent = z.infer<typeof initSchema>;
export type SystemTaskStartedEvent = z.infer<typeof taskStartedSchema>;
export type SystemTaskUpdatedEvent = z.infer<typeof taskUpdatedSchema>;
export type SystemTaskNotificationEvent = z.infer<typeof taskNotificationSchema>;
export type SystemPermissionDeniedEvent = z.infer<typeof permissionDeniedSchema>;
export type AssistantEvent = z.infer<typeof assistantEventSchema>;
export type UserEvent = z.infer<typeof userEventSchema>;
export type ResultEvent = z.infer<typeof resultEventSchema>;
export type StreamEvent = z.infer<typeof streamEventSchema>;
export type SessionInfoEvent = z.infer<typeof sessionInfoEventSchema>;
export type RateLimitEvent = z.infer<typeof rateLimitEventSchema>;

export type ContentBlock = z.infer<typeof contentBlockSchema>;
export type ToolResultBlock = z.infer<typeof toolResultBlockSchema>;
export type UserBlock = UserEvent['message']['content'][number];

/** Frames of earlier agents. The schema no longer lets them through; readers skip them. */
export interface SystemApiRetryEvent {
  type: 'system';
  subtype: 'api_retry';
}
export interface SystemCompactEvent {
  type: 'system';
  subtype: 'compact';
}

export type ClaudeStreamEvent =
  z.infer<typeof claudeStreamEventSchema> | SystemApiRetryEvent | SystemCompactEvent;

/** A frame that no schema knows, kept whole. It has no `type`, so look at `kind` before you switch. */
export interface UnknownStreamEvent {
  kind: '__unknown__';
  raw: unknown;
}

export function isUnknownStreamEvent(value: unknown): value is UnknownStreamEvent {
  return isRecord(value) && value['kind'] === '__unknown__';
}

/** Stands after a complete switch over `type`, which then does not compile when a variant is missing. */
export function assertNever(value: never): never {
  const { type = '<no-type>' } = (value ?? {}) as { type?: string };
  throw new Error(`Unhandled stream event variant: ${type}`);
}
