import type { Unfinished, UnifiedMessage } from './unifiedMessage';

/** What was said in a chat, as the page reads it. */
export interface ChatMessage {
  id: number;
  session_id: string;
  panel_id: string | null;
  message_type: 'user' | 'assistant';
  content: string;
  /** ISO-8601, or SQLite's form with a "Z" behind it: both sort and parse as UTC. */
  timestamp: string;
}

/** A message of the user, and when the agent answered it. */
export interface ChatPrompt {
  id: number;
  session_id: string;
  panel_id: string | null;
  prompt_text: string;
  /** Its place among all messages of the chat. */
  output_index: number;
  timestamp: string;
  /** Absent while nothing has answered it. */
  completion_timestamp?: string;
}

/** Whether an agent's terminal can go on where it was. */
export interface InteractiveResumeState {
  replRunning: boolean;
  /** The conversation to offer, or null to begin a new one. */
  claudeSessionId: string | null;
  worktreeExists: boolean;
}

/** What became of a message: the agent has it, or it waits until the turn is over. */
export interface MessageDelivery {
  queued: boolean;
}

export interface QueuedInput {
  /** The page's own id of the message. */
  id: string;
  text: string;
}

/** Whether Claude answers in its fast mode. */
export interface FastModeStateNotice {
  panelId: string;
  sessionId: string;
  state: 'off' | 'cooldown' | 'on';
  /** True when this spawn asked for it. */
  requestedFast: boolean;
}

/** How long an agent waited for a person. Milliseconds since 1970. */
export interface WaitForPerson {
  since: number;
  until: number;
}

/** The latest place of a chat where some words were said. */
export interface ChatMention {
  sessionId: string;
  panelId: string;
  /** The words with what stands around them. */
  excerpt: string;
}

/** A message of a chat, with its place in the whole of it. */
export interface TranscriptEntry extends UnifiedMessage {
  /** How many pieces of the agent's output stood before it. */
  position: number;
}

/** What an agent has set itself to do. */
export interface PlanStep {
  id: string;
  text: string;
  state: 'open' | 'current' | 'done';
}

/** A stretch of a chat, oldest first. It holds whole turns, unless one has no end. */
export interface TranscriptPage {
  entries: TranscriptEntry[];
  unfinished: Unfinished;
  /** The agent's plan as it stood before the page. Agents in a run have steps of another kind. */
  earlierPlan?: PlanStep[];
  /** Asks for the page before this one. Null where the chat begins. */
  before: number | null;
  /** The position of what comes after the page. */
  end: number;
}
