/*
 * Turns session events of Codex into the provider-neutral events of the transcript, and separately
 * into live text frames. Both paths are pure functions: what an event lacks, such as the model or
 * the duration, the caller passes in as the context. A completed item is first offered to
 * `toolCallOf`; if that finds a call, it becomes a pair of call and result, otherwise the item's
 * type decides. The end of a turn becomes a result event, and what has no form here is passed on
 * raw as unknown, so it is not lost.
 */
import type {
  AgentAssistantBlock,
  AgentMessageEvent,
  AgentResultEvent,
  AgentStreamEvent,
  AgentTokenUsage,
  AgentUnknownEvent,
} from '../../../../../../shared/streamParser/agentStreamEvent';
import { withoutAbsent } from '../../../../../../shared/utils/withoutAbsent';
import type { AgentMessageQuestion, TurnError, UserInput } from './protocol';
import { type ToolCall, toolCallOf } from './toolCalls';
import type { TurnSessionEvent } from './turnSession';

export const CODEX_EVENT_SOURCE = { provider: 'codex', runtime: 'codex-sdk' } as const;

/** What the events of Codex do not tell about the turn that they belong to. */
export interface TurnContext {
  model: string;
  /** Since the turn began. */
  durationMs: number;
  usage?: AgentTokenUsage;
  context?: AgentResultEvent['context'];
  /** What the agent has said last, which is what a turn that ended well has come to. */
  result?: string;
}

type ItemCompleted = Extract<TurnSessionEvent, { type: 'item.completed' }>;

/** What a turn looks like to everybody who reads what agents say. */
export function projectTurnSessionEvent(event: TurnSessionEvent, context: TurnContext): AgentStreamEvent[] {
  // There is no default on purpose of the types: each event type has its case, and under strict
  // checks a new one without a case fails to compile.
  switch (event.type) {
    case 'thread.started':
    case 'turn.started':
    case 'thread.tokenUsage.updated':
    case 'item.started':
    case 'agentMessage.delta':
      // Nothing is lost by silence here: the finished item carries the full text, and the deltas
      // reach the page through `projectLiveText`.
      return [];
    case 'item.completed':
      return projectCompletedItem(event, context);
    case 'turn.error': {
      const told = buildUnknownEvent(event);
      // A fault that will be retried must not produce a result, because the turn is still running.
      // A final one gives both the raw event and the failed result.
      return event.willRetry ? [told] : [told, failedTurn(event, context)];
    }
    case 'turn.completed': {
      // Any status other than "completed" is told as an interruption. `result` stands after the
      // spread, so it replaces what the agent said last; a turn that ended well keeps that text
      // from the context.
      const { threadId, status } = event;
      return status === 'completed'
        ? [buildResultEvent({ ...context, threadId, isError: false })]
        : [buildResultEvent({ ...context, threadId, isError: true, result: 'Codex turn interrupted' })];
    }
    case 'turn.failed':
      return [failedTurn(event, context)];
    case 'raw':
      return [buildUnknownEvent({ ...event.notification })];
  }
}

/** An agent's message while it is being written, in the frames that the page knows. Nobody keeps them. */
export interface LiveTextFrame {
  type: 'stream_event';
  event: { type: 'content_block_start' } | { type: 'content_block_delta'; delta: { text: string } };
}

export function projectLiveText(event: TurnSessionEvent): LiveTextFrame | null {
  // The start frame carries no text; the deltas that follow bring it piece by piece. Starts of
  // other items give null.
  if (event.type === 'item.started' && event.item.type === 'agentMessage') {
    return { type: 'stream_event', event: { type: 'content_block_start' } };
  }
  if (event.type !== 'agentMessage.delta') return null;
  return { type: 'stream_event', event: { type: 'content_block_delta', delta: { text: event.delta } } };
}

function buildResultEvent(turn: {
  threadId?: string;
  durationMs: number;
  isError: boolean;
  result?: string;
  usage?: AgentTokenUsage;
  context?: AgentResultEvent['context'];
}): AgentResultEvent {
  // `num_turns` is fixed at 1, since one result stands for one turn.
  return withoutAbsent({
    type: 'agent_result',
    ...CODEX_EVENT_SOURCE,
    subtype: turn.isError ? 'error_during_execution' : 'success',
    is_error: turn.isError,
    duration_ms: turn.durationMs,
    num_turns: 1,
    result: turn.result,
    usage: turn.usage,
    context: turn.context,
    external_session_id: turn.threadId,
  });
}

export function buildUnknownEvent(raw: unknown): AgentUnknownEvent {
  return { type: 'agent_unknown', ...CODEX_EVENT_SOURCE, raw };
}

/** The message is often a general one. What tells a used-up limit from a missing sign-in stands below it. */
export function formatTurnError({
  message,
  codexErrorInfo,
  additionalDetails,
  misalignment,
}: TurnError): string {
  const lines = [message];
  if (codexErrorInfo !== null) lines.push(`Codex provider error: ${JSON.stringify(codexErrorInfo)}`);
  // Details that merely repeat the message are left out, so the same sentence does not appear
  // twice.
  if (additionalDetails !== null && additionalDetails !== message) {
    lines.push(`Codex provider details: ${additionalDetails}`);
  }
  // Covers a missing misalignment as well as a null or empty explanation; without an explanation,
  // the error type alone is not told.
  if (misalignment?.detailedExplanation) {
    const { errorType, detailedExplanation } = misalignment;
    lines.push(`Codex misalignment (${errorType ?? 'unknown'}): ${detailedExplanation}`);
  }
  return lines.join('\n');
}

function failedTurn(
  { threadId, error }: { threadId: string; error: TurnError },
  context: TurnContext,
): AgentResultEvent {
  // The error text follows the spread and so wins over the agent's last words in the context.
  return buildResultEvent({ ...context, threadId, isError: true, result: formatTurnError(error) });
}

export function projectCompletedItem(event: ItemCompleted, { model }: TurnContext): AgentStreamEvent[] {
  const { threadId, item } = event;
  // Asked before the switch, so commands, patches and tool calls never reach its default and end
  // up as unknown.
  const call = toolCallOf(item);
  if (call) return buildToolProjection({ ...call, model, threadId });
  const say = (id: string, block: AgentAssistantBlock): AgentMessageEvent[] => [
    { ...messageOf(threadId), role: 'assistant', id, model, content: [block] },
  ];
  switch (item.type) {
    case 'agentMessage': {
      // Questions are added before the check for blanks, so a message with questions but no text
      // is still told.
      const text = appendAgentMessageQuestions(item.text, item.questions);
      return text.trim() ? say(item.id, { type: 'text', text }) : [];
    }
    case 'reasoning': {
      // Summary lines come before content lines: `['One.']` and `['Two.']` give "One.\nTwo.".
      const text = [...item.summary, ...item.content].join('\n');
      return text.trim() ? say(item.id, { type: 'thinking', text }) : [];
    }
    case 'plan':
      return say(item.id, { type: 'thinking', text: item.text });
    case 'userMessage':
      return [
        { ...messageOf(threadId), role: 'user', content: [{ type: 'text', text: userMessageText(item) }] },
      ];
    default:
      // The order of the spreads matters. For an item `{ type: 'raw', itemType: 'sleep', item: {
      // ms: 1 } }` the inner `item` replaces the event's, and the last `type` puts
      // "item.completed" back where the item's "raw" would stand.
      return [buildUnknownEvent({ ...event, ...item, type: event.type })];
  }
}

/** The call and what came of it, together once it is over. */
export function buildToolProjection(
  call: ToolCall & { model: string; threadId: string },
): AgentMessageEvent[] {
  // For the id "i" the message is called "i:call", while the block's `id` and the result's
  // `tool_call_id` are both plain "i". Readers pair the two by that id, so they have to change
  // together.
  const { id, name, input, result, isError, model, threadId } = call;
  return [
    {
      ...messageOf(threadId),
      role: 'assistant',
      id: `${id}:call`,
      model,
      content: [{ type: 'tool_call', id, name, input }],
    },
    {
      ...messageOf(threadId),
      role: 'user',
      content: [{ type: 'tool_result', tool_call_id: id, content: result, is_error: isError }],
    },
  ];
}

export function appendAgentMessageQuestions(
  text: string,
  questions: readonly AgentMessageQuestion[] | null,
): string {
  if (!questions?.length) return text;
  const lines = questions.map(({ title, options }) =>
    options?.length ? `- ${title} (options: ${options.join(' / ')})` : `- ${title}`,
  );
  const block = ['Questions:', ...lines].join('\n');
  // Without text the block stands alone, with no blank lines before it.
  return text.trim() ? `${text}\n\n${block}` : block;
}

export function userMessageText({ content }: { content: readonly UserInput[] }): string {
  return content.map(inputInWords).join('\n');
}

function inputInWords(input: UserInput): string {
  switch (input.type) {
    case 'text':
      return input.text;
    case 'image':
      // Both forms of an image share the type "image", so the presence of the `url` key tells them
      // apart.
      return 'url' in input ? `[image: ${input.url}]` : `[image file: ${input.fileId}]`;
    case 'localImage':
      return `[local image: ${input.path}]`;
    case 'audio':
      return `[audio: ${input.url}]`;
    case 'localAudio':
      return `[local audio: ${input.path}]`;
    case 'skill':
    case 'mention':
      return `[${input.type}: ${input.name} (${input.path})]`;
  }
}

/**
 * `as const` keeps the literal type; the callers add the role and the content.
 */
function messageOf(threadId: string) {
  return { type: 'agent_message', ...CODEX_EVENT_SOURCE, external_session_id: threadId } as const;
}
