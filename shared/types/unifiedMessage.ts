import type { TaskKind } from '../streamParser/backgroundTasks';

/** One message of a chat as every transcript of the system shows it, whichever agent wrote it. */
export interface UnifiedMessage {
  id: string;
  role: 'user' | 'assistant' | 'system';
  /** ISO 8601 in UTC. */
  timestamp: string;
  segments: MessageSegment[];
  metadata?: MessageMetadata;
}

export type MessageSegment =
  | { type: 'text'; content: string }
  | { type: 'thinking'; content: string }
  | { type: 'tool_call'; tool: ToolCall };

export interface ToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  status: 'pending' | 'success' | 'error';
  result?: ToolResult;
  /** What a sub-agent did that this call started. */
  childToolCalls?: ToolCall[];
}

export interface ToolResult {
  content: string;
  isError: boolean;
}

/** A background task of an agent that has not ended yet, and of which no message tells. */
export interface OpenTask {
  id: string;
  type?: string;
  subagentType?: string;
  description?: string;
}

/** What the messages of a stretch leave to those who read on from it, in either direction. */
export interface Unfinished {
  /** Began in it, and had not ended at its end. */
  openTasks: OpenTask[];
  /** What sub-agents did in it that were started before it, by the id of the call that started them. */
  strayCalls: [id: string, calls: ToolCall[]][];
  /** What tools answered in it that were called before it, by the id of the call. */
  strayResults: [id: string, result: ToolResult][];
}

/** What a system line is about. Producers of other messages may add fields of their own. */
export interface MessageMetadata {
  systemSubtype?: 'task_complete' | 'error' | 'interrupted';

  /** Of a background task that has ended. */
  taskId?: string;
  taskStatus?: string;
  taskKind?: TaskKind;
  subagentType?: string;
  taskDescription?: string;

  /** The supervisor of a run would do something, and waits for the person to agree. */
  proposalId?: string;
  /** Its agent could not answer before somebody signs in. */
  needsSignIn?: boolean;

  /** Of a failed turn: milliseconds and dollars. */
  duration?: number;
  cost?: number;

  [field: string]: unknown;
}
