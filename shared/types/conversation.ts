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
