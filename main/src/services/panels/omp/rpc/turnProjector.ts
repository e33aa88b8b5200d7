/*
 * Turns the events of an OMP session into the events of the transcript. OmpTurnProjector holds
 * what belongs to one turn, its start time and summed usage, and passes both with its context to
 * projectOmpEvent, which keeps no state and picks the shape by event type. Usage of an assistant
 * message is added before that event is projected, so a result that follows carries the sum up to
 * then. beginTurn has to run before each further prompt, or time and usage run on from the turn
 * before. Passing output takes a separate path through liveOutputOf.
 */
import type {
  AgentAssistantBlock,
  AgentMessageEvent,
  AgentResultEvent,
  AgentStreamEvent,
  AgentTokenUsage,
} from '../../../../../../shared/streamParser/agentStreamEvent';
import { withoutAbsent } from '../../../../../../shared/utils/withoutAbsent';
import type { LiveOutput } from '../../cli/turnTranscript';
import {
  isTerminalAgentEnd,
  OMP_UNKNOWN,
  type OmpAgentEnd,
  type OmpAssistantMessage,
  type OmpBlock,
  type OmpEvent,
  type OmpMessage,
} from './contract';

export const OMP_EVENT_SOURCE = { provider: 'omp', runtime: 'omp-sdk' } as const;
type EventSource = Required<Pick<AgentMessageEvent, 'provider' | 'runtime'>>;

export interface OmpProjectionContext {
  /** For messages that name none. */
  model: string;
  /** The file in which OMP keeps the conversation. */
  externalSessionId?: string;
  /** The prompt is not to appear in the transcript. */
  hideUserMessage?: boolean;
  /** pi speaks the same language. */
  source?: EventSource;
}

/** What the turn has used up to now. */
interface TurnSoFar {
  durationMs: number;
  usage?: AgentTokenUsage;
  costUsd?: number;
}

/** What a turn of OMP looks like in the transcript, one event after the other. */
export class OmpTurnProjector {
  private readonly accumulator = new OmpTurnUsageAccumulator();
  private startedAtMs: number;

  constructor(
    private readonly context: OmpProjectionContext,
    private readonly clock: () => number = Date.now,
  ) {
    this.startedAtMs = clock();
  }

  /** Call it for each prompt: OMP keeps its process, but results are about one turn. */
  beginTurn(): void {
    this.accumulator.reset();
    this.startedAtMs = this.clock();
  }

  /**
   * One event can give none, one or several for the transcript: an assistant message with text and
   * two unknown blocks gives three.
   */
  project(event: OmpEvent): AgentStreamEvent[] {
    if (event.type === 'message_end' && event.message.role === 'assistant') {
      this.accumulator.addAssistantMessage(event.message);
    }
    // The system clock can be set back while a turn runs. A start at 5000 and a reading of 4000
    // then give a duration of 0, not -1000.
    return projectOmpEvent(event, {
      ...this.context,
      durationMs: Math.max(0, this.clock() - this.startedAtMs),
      usage: this.turnUsage(),
      costUsd: this.turnCostUsd(),
    });
  }

  turnUsage(): AgentTokenUsage | undefined {
    return this.accumulator.snapshot();
  }

  turnCostUsd(): number | undefined {
    return this.accumulator.costUsd();
  }
}

export function projectOmpEvent(
  event: OmpEvent,
  context: OmpProjectionContext & TurnSoFar,
): AgentStreamEvent[] {
  switch (event.type) {
    case 'message_end':
      return projectMessage(event.message, context);
    case 'command_output':
      // Command output is no message of the model, so it gets a fixed id and the model of the
      // context.
      return [assistantEvent([{ type: 'text', text: event.text }], 'omp-command-output', context)];
    case 'agent_end':
      // An end that isTerminalAgentEnd turns down leaves no trace here, so the turn gets no result
      // from it.
      return isTerminalAgentEnd(event) ? [turnResult(event, context)] : [];
    case 'extension_error': {
      const { type: omp, extensionPath, error } = event;
      // The type moves to the key `omp`, which also labels the unknown messages and blocks further
      // down.
      return [unknownEvent({ omp, extensionPath, error }, context)];
    }
    case OMP_UNKNOWN:
      return [unknownEvent(event.frame, context)];
    default:
      // message_update and auto_retry_start end here as well: they leave nothing in the transcript
      // and are read by liveOutputOf.
      return [];
  }
}

/** What the page shows for the moment and nobody stores: the pieces of a message, and why none comes. */
export function liveOutputOf(event: OmpEvent): LiveOutput | undefined {
  if (event.type === 'auto_retry_start') {
    return { type: 'system', subtype: 'api_retry', retry_delay_ms: event.delayMs };
  }
  if (event.type !== 'message_update') return undefined;
  const { type, delta } = event.assistantMessageEvent ?? {};
  if (type === 'text_start') return { type: 'stream_event', event: { type: 'content_block_start' } };
  // Updates of other kinds, such as thinking, show nothing live. An empty string still passes as a
  // delta, since only the type of the value is checked.
  if (type !== 'text_delta' || typeof delta !== 'string') return undefined;
  return {
    type: 'stream_event',
    event: { type: 'content_block_delta', delta: { type: 'text_delta', text: delta } },
  };
}

/**
 * What the turn ended with. Null when its last message has no text: whoever needs one asks OMP for the last of the
 * session, which may be older than the turn.
 */
export function lastAssistantTextIn({ messages }: OmpAgentEnd): string | null {
  // Looks at the last assistant message alone and does not fall back to an earlier one. Blocks "a"
  // and "b" give "a\nb"; the trimming is only for the test, so blanks around real text are kept.
  const text = textsOf(messages.findLast(isAssistant)?.content ?? []).join('\n');
  return text.trim() === '' ? null : text;
}

/** Sums up what the messages of one turn used. */
export class OmpTurnUsageAccumulator {
  /**
   * Undefined means that no message of the turn has reported usage yet, which is not the same as a
   * usage of zero.
   */
  private usage: Required<Omit<AgentTokenUsage, 'reasoning_output_tokens'>> | undefined;
  private cost = 0;

  addAssistantMessage({ usage }: OmpAssistantMessage): void {
    if (!usage) return;
    // Builds a new object instead of changing the old one, so a snapshot that went out with an
    // earlier event keeps its numbers. With an input of 100 and then 40, the first snapshot still
    // says 100 and the next says 140.
    this.usage = {
      input_tokens: (this.usage?.input_tokens ?? 0) + usage.input,
      output_tokens: (this.usage?.output_tokens ?? 0) + usage.output,
      cache_read_input_tokens: (this.usage?.cache_read_input_tokens ?? 0) + usage.cacheRead,
      cache_creation_input_tokens: (this.usage?.cache_creation_input_tokens ?? 0) + usage.cacheWrite,
    };
    this.cost += usage.cost.total;
  }

  reset(): void {
    this.usage = undefined;
    this.cost = 0;
  }

  snapshot(): AgentTokenUsage | undefined {
    return this.usage;
  }

  costUsd(): number | undefined {
    // The usage object decides, not the amount: a cost of 0 comes back as 0 once some message has
    // reported usage, and undefined before that.
    return this.usage && this.cost;
  }
}

function projectMessage(message: OmpMessage, context: OmpProjectionContext): AgentStreamEvent[] {
  switch (message.role) {
    case 'assistant':
      return projectAssistantMessage(message, context);
    case 'user': {
      const text = flatten(message.content);
      // A prompt that is only an image is not blank, because flatten puts a placeholder in its
      // place.
      if (context.hideUserMessage || text.trim() === '') return [];
      return [userEvent([{ type: 'text', text }], context)];
    }
    case 'toolResult': {
      const { toolCallId: tool_call_id, isError: is_error } = message;
      // A tool result without text still goes out with empty content, unlike a blank prompt, so
      // that its call does not stay without an answer.
      const content = flatten(message.content);
      return [userEvent([{ type: 'tool_result', tool_call_id, content, is_error }], context)];
    }
    case OMP_UNKNOWN:
      return [unknownEvent({ omp: 'message', message: message.message }, context)];
  }
}

function projectAssistantMessage(
  message: OmpAssistantMessage,
  context: OmpProjectionContext,
): AgentStreamEvent[] {
  const content = message.content.flatMap(toAgentBlock);
  // Without a response id the timestamp tells messages apart: 1700 gives `omp-assistant-1700`, and
  // a message with neither gives `omp-assistant-0`.
  const id = message.responseId ?? `omp-assistant-${message.timestamp ?? 0}`;
  const unknown = message.content.flatMap((block) =>
    block.type === OMP_UNKNOWN
      ? [unknownEvent({ omp: 'assistant_content_block', block: block.block }, context)]
      : [],
  );
  // Unknown blocks follow the message wherever they stood in it. A message with no block to show
  // gives no assistant event; if it failed, its error can still reach the transcript through the
  // turn's result.
  return content.length > 0
    ? [assistantEvent(content, id, context, message.model ?? context.model), ...unknown]
    : unknown;
}

/**
 * The empty array makes flatMap drop the block. Only an empty text is dropped; one made of blanks
 * stays.
 */
function toAgentBlock(block: OmpBlock): AgentAssistantBlock | [] {
  switch (block.type) {
    case 'text':
      return block.text ? { type: 'text', text: block.text } : [];
    case 'thinking':
      return block.thinking ? { type: 'thinking', text: block.thinking } : [];
    case 'toolCall':
      return { type: 'tool_call', id: block.id, name: block.name, input: block.arguments };
    default:
      return [];
  }
}

function turnResult(end: OmpAgentEnd, context: OmpProjectionContext & TurnSoFar): AgentResultEvent {
  const { durationMs, usage, costUsd } = context;
  const is_error = turnFailed(end);
  return withoutAbsent({
    type: 'agent_result',
    ...sourceOf(context),
    subtype: is_error ? 'error_during_execution' : 'success',
    is_error,
    duration_ms: durationMs,
    num_turns: 1,
    result: failureTextIn(end),
    cost_usd: costUsd,
    total_cost_usd: costUsd,
    usage,
    external_session_id: context.externalSessionId,
  });
}

/** An interrupted turn counts as failed. */
export function turnFailed({ messages }: OmpAgentEnd): boolean {
  // Only the last assistant message decides, so an error that a later message got over does not
  // fail the turn. Without any assistant message the turn does not count as failed.
  const last = messages.findLast(isAssistant);
  return Boolean(last?.errorMessage) || ['error', 'aborted'].includes(last?.stopReason ?? '');
}

export function failureTextIn({ messages }: OmpAgentEnd): string | undefined {
  // Searches back through all assistant messages, where turnFailed judges the last one only. An
  // aborted message without an error text thus leaves the text of an earlier one to be found.
  return messages.filter(isAssistant).findLast(({ errorMessage }) => errorMessage)?.errorMessage;
}

const isAssistant = (message: OmpMessage): message is OmpAssistantMessage => message.role === 'assistant';

const textsOf = (blocks: OmpBlock[]): string[] =>
  blocks.flatMap((block) => (block.type === 'text' ? block.text : []));

function flatten(blocks: OmpBlock[]): string {
  return blocks
    .flatMap((block) => {
      // Blocks other than text and images vanish. "Look" and a PNG become "Look\n[image:
      // image/png]".
      if (block.type === 'text') return block.text;
      return block.type === 'image' ? `[image: ${block.mimeType}]` : [];
    })
    .join('\n');
}

function assistantEvent(
  content: AgentAssistantBlock[],
  id: string,
  context: OmpProjectionContext,
  model = context.model,
): AgentMessageEvent {
  return withoutAbsent({
    type: 'agent_message',
    ...sourceOf(context),
    role: 'assistant',
    id,
    model,
    content,
    external_session_id: context.externalSessionId,
  });
}

function userEvent(
  content: Extract<AgentMessageEvent, { role: 'user' }>['content'],
  context: OmpProjectionContext,
): AgentMessageEvent {
  return withoutAbsent({
    type: 'agent_message',
    ...sourceOf(context),
    role: 'user',
    content,
    external_session_id: context.externalSessionId,
  });
}

const unknownEvent = (raw: unknown, context: OmpProjectionContext): AgentStreamEvent => ({
  type: 'agent_unknown',
  ...sourceOf(context),
  raw,
});

/**
 * The default holds only where the context names no source. The builders of events above all go
 * through here, so one session carries the same label throughout.
 */
const sourceOf = ({ source = OMP_EVENT_SOURCE }: OmpProjectionContext): EventSource => source;
