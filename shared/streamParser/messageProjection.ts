import type {
  MessageMetadata,
  MessageSegment,
  OpenTask,
  ToolCall,
  ToolResult,
  Unfinished,
  UnifiedMessage,
} from '../types/unifiedMessage';
import { withoutAbsent } from '../utils/withoutAbsent';
import { isFailedTaskStatus, isTerminalTaskStatus, resolveTaskKind } from './backgroundTasks';
import {
  type AssistantEvent,
  type ClaudeStreamEvent,
  type ContentBlock,
  isUnknownStreamEvent,
  type ResultEvent,
  type ToolResultBlock,
  type UnknownStreamEvent,
  type UserEvent,
} from './claudeStreamEvent';
import { reasonOfFailure } from './reasonOfFailure';

type SystemEvent = Extract<ClaudeStreamEvent, { type: 'system' }>;

const NOTHING: Unfinished = { openTasks: [], strayCalls: [], strayResults: [] };

interface BackgroundTask extends Omit<OpenTask, 'id'> {
  /** The line that told of the task's end. */
  line?: { text: { content: string }; metadata: MessageMetadata };
}

/** What Claude Code writes into the conversation when somebody stops it. */
const INTERRUPTED_TEXT = /^\[Request interrupted by user.*\]$/;

/**
 * Turns the events of one transcript, in order, into the messages of a chat.
 *
 * A returned message stays alive: later events add segments to it and settle its tool calls. Keep these
 * very records, and copy them only after the last event that should show.
 */
export class MessageProjection {
  private readonly toolCalls = new Map<string, ToolCall>();
  /** Results that came before their call. */
  private readonly waitingResults = new Map<string, ToolResult>();
  private readonly assistantMessages = new Map<string, UnifiedMessage>();
  private readonly tasks = new Map<string, BackgroundTask>();
  /** What sub-agents did that an unknown call had started, by its id. */
  private readonly strays = new Map<string, ToolCall[]>();
  private newest: UnifiedMessage | null = null;
  private lastNumber = 0;

  constructor(
    private readonly runId: string,
    private readonly logger?: { warn(message: string): void },
  ) {}

  /**
   * Goes on after messages that were projected elsewhere: what comes now settles their calls and tasks. Those before
   * them may follow, and get what their sub-agents did since.
   */
  resume(
    messages: readonly UnifiedMessage[],
    { openTasks, strayCalls, strayResults }: Unfinished = NOTHING,
  ): void {
    for (const { segments, metadata } of messages) {
      const [text] = segments;
      if (metadata?.taskId && text?.type === 'text') {
        this.tasks.set(metadata.taskId, { line: { text, metadata } });
      }
      for (const segment of segments) if (segment.type === 'tool_call') this.addToolCall(segment.tool);
    }
    for (const { id, ...task } of openTasks) if (!this.tasks.has(id)) this.tasks.set(id, task);
    for (const [id, calls] of strayCalls) {
      for (const call of calls) this.addToolCall(call);
      this.strays.set(id, [...calls, ...(this.strays.get(id) ?? [])]);
    }
    for (const [id, result] of strayResults) this.takeResult(id, result);
    this.newest ??= messages.at(-1) ?? null;
  }

  /** For whoever goes on after these messages, or reads those before them. */
  unfinished(): Unfinished {
    return {
      openTasks: [...this.tasks].flatMap(([id, { line, ...task }]) => (line ? [] : { id, ...task })),
      strayCalls: [...this.strays],
      strayResults: [...this.waitingResults],
    };
  }

  private addToolCall(call: ToolCall): void {
    this.toolCalls.set(call.id, call);
    const result = this.waitingResults.get(call.id);
    if (result) settleToolCall(call, result);
    this.waitingResults.delete(call.id);
    for (const child of call.childToolCalls ?? []) this.addToolCall(child);
    const strays = this.strays.get(call.id);
    if (strays) call.childToolCalls = [...(call.childToolCalls ?? []), ...strays];
    this.strays.delete(call.id);
  }

  /** The message that begins with this event, or null when none does. */
  project(event: ClaudeStreamEvent | UnknownStreamEvent): UnifiedMessage | null {
    try {
      const message = this.messageFor(event);
      this.newest = message ?? this.newest;
      return message;
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      this.logger?.warn(
        `[MessageProjection] runId=${this.runId} unexpected error projecting event: ${reason}`,
      );
      return null;
    }
  }

  private messageFor(event: ClaudeStreamEvent | UnknownStreamEvent): UnifiedMessage | null {
    if (isUnknownStreamEvent(event)) return null;
    switch (event.type) {
      case 'assistant':
        return event.parent_tool_use_id
          ? this.followSubagent(event, event.parent_tool_use_id)
          : this.projectAssistant(event);
      case 'user':
        return this.projectUser(event);
      case 'system':
        return this.projectSystem(event);
      case 'result':
        return this.projectResult(event);
      default:
        return null; // the pieces of a "stream_event" arrive again whole
    }
  }

  /** Claude Code sends each finished block of a message in a frame of its own, all with the message's id. */
  private projectAssistant(event: AssistantEvent): UnifiedMessage | null {
    const { message, halvoran_proposal: proposal, halvoran_login_required: needsSignIn } = event;
    const segments = message.content.map((block) => this.segmentFor(block));
    const begun = message.id === undefined ? undefined : this.assistantMessages.get(message.id);
    if (begun) {
      begun.segments.push(...segments);
      return null;
    }
    if (segments.length === 0) return null;
    const metadata = withoutAbsent<MessageMetadata>({ proposalId: proposal?.id, needsSignIn });
    const id = message.id ?? this.nextId('assistant_msg');
    const hasMetadata = Object.keys(metadata).length > 0;
    const created = createMessage(id, 'assistant', segments, hasMetadata ? metadata : undefined);
    this.assistantMessages.set(created.id, created);
    return created;
  }

  private segmentFor(block: ContentBlock): MessageSegment {
    switch (block.type) {
      case 'text':
        return { type: 'text', content: block.text };
      case 'thinking':
        return { type: 'thinking', content: block.thinking };
      case 'tool_use':
        return { type: 'tool_call', tool: this.openToolCall(block) };
    }
  }

  /** A sub-agent's words stay out of the chat; what it does shows below the call that started it. */
  private followSubagent({ message }: AssistantEvent, parentId: string): null {
    const calls = message.content.flatMap((block) =>
      block.type === 'tool_use' ? this.openToolCall(block) : [],
    );
    const parent = this.toolCalls.get(parentId);
    if (parent) (parent.childToolCalls ??= []).push(...calls);
    else if (calls.length > 0) this.strays.set(parentId, [...(this.strays.get(parentId) ?? []), ...calls]);
    return null;
  }

  private openToolCall({ id, name, input }: Extract<ContentBlock, { type: 'tool_use' }>): ToolCall {
    const call: ToolCall = { id, name, input, status: 'pending' };
    this.addToolCall(call);
    return call;
  }

  private projectUser(event: UserEvent): UnifiedMessage | null {
    const segments: MessageSegment[] = [];
    for (const block of event.message.content) {
      if (block.type === 'tool_result') this.takeToolResult(block);
      else if (block.text) segments.push({ type: 'text', content: block.text });
    }
    const [first] = segments;
    if (!first || event.parent_tool_use_id || event.isSynthetic) return null;
    if (first.type === 'text' && INTERRUPTED_TEXT.test(first.content)) return this.interruption();
    return createMessage(event.uuid ?? this.nextId('user_msg'), 'user', segments);
  }

  private takeToolResult({ tool_use_id, content = '', is_error = false }: ToolResultBlock): void {
    this.takeResult(tool_use_id, {
      content: typeof content === 'string' ? content : JSON.stringify(content),
      isError: is_error,
    });
  }

  private takeResult(callId: string, result: ToolResult): void {
    const call = this.toolCalls.get(callId);
    if (call) settleToolCall(call, result);
    else this.waitingResults.set(callId, result);
  }

  private projectSystem(event: SystemEvent): UnifiedMessage | null {
    switch (event.subtype) {
      case 'task_started':
        this.tasks.set(event.task_id, {
          type: event.task_type,
          subagentType: event.subagent_type,
          description: event.description,
        });
        return null;
      case 'task_notification':
        return this.settleTask(event.task_id, event.status, event.summary);
      case 'task_updated': {
        const { status } = event.patch;
        return status && isTerminalTaskStatus(status) ? this.settleTask(event.task_id, status) : null;
      }
      case 'assistant_interrupted':
        return this.interruption();
      default:
        return null;
    }
  }

  /** A task may report its end twice, first bare and then with a summary. Both make one line. */
  private settleTask(taskId: string, status: string, summary?: string): UnifiedMessage | null {
    const task = this.tasks.get(taskId) ?? {};
    if (task.line) {
      if (summary) task.line.text.content = summary;
      task.line.metadata.taskStatus = status;
      return null;
    }
    const content = summary || (isFailedTaskStatus(status) && describeFailure(status, task.description));
    if (!content) return null;
    const text = { type: 'text' as const, content };
    const metadata: MessageMetadata = withoutAbsent({
      systemSubtype: 'task_complete',
      taskId,
      taskStatus: status,
      taskKind: resolveTaskKind(task.type, task.subagentType),
      subagentType: task.subagentType,
      taskDescription: task.description,
    });
    this.tasks.set(taskId, { ...task, line: { text, metadata } });
    return createMessage(this.nextId('task_notification_msg'), 'system', [text], metadata);
  }

  private projectResult(event: ResultEvent): UnifiedMessage | null {
    if (!event.is_error) return null;
    if (event.terminal_reason?.startsWith('aborted')) return this.interruption();
    const reason = reasonOfFailure(event.result, event.errors);
    if (!reason) return null;
    return this.systemLine('error_msg', `Error: ${reason}`, {
      systemSubtype: 'error',
      duration: event.duration_ms,
      cost: event.total_cost_usd,
    });
  }

  /** The agent tool and the system both report that a turn was stopped, in any order. */
  private interruption(): UnifiedMessage | null {
    if (this.newest?.metadata?.systemSubtype === 'interrupted') return null;
    return this.systemLine('interrupted_msg', 'Interrupted', { systemSubtype: 'interrupted' });
  }

  private systemLine(idPrefix: string, content: string, metadata: MessageMetadata): UnifiedMessage {
    const text = { type: 'text' as const, content };
    return createMessage(this.nextId(idPrefix), 'system', [text], withoutAbsent(metadata));
  }

  private nextId(prefix: string): string {
    this.lastNumber += 1;
    return `${prefix}_${this.lastNumber}`;
  }
}

function createMessage(
  id: string,
  role: UnifiedMessage['role'],
  segments: MessageSegment[],
  metadata?: MessageMetadata,
): UnifiedMessage {
  return withoutAbsent({ id, role, timestamp: new Date().toISOString(), segments, metadata });
}

/** On the record itself, so that every message that holds the call shows it. */
function settleToolCall(call: ToolCall, result: ToolResult): void {
  call.result = result;
  call.status = result.isError ? 'error' : 'success';
}

function describeFailure(status: string, description?: string): string {
  return description ? `Task ${status}. ${description}` : `Task ${status}.`;
}
