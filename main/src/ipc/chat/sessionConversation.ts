/** What a chat holds, in the forms in which the page asks for it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ChatMessage, ChatPrompt, InteractiveResumeState } from '../../../../shared/types/conversation';
import type { ToolPanel } from '../../../../shared/types/panels';
import type { DbSession } from '../../database';
import { conversationFolderOf } from '../../utils/conversationFolder';

export function toChatMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.map((message) => ({ ...message, timestamp: inUtc(message.timestamp) }));
}

/** SQLite writes UTC without saying so, and next to ISO times that would sort as local time. */
function inUtc(timestamp: string): string {
  return /[TZ]/.test(timestamp) ? timestamp : `${timestamp}Z`;
}

export function toChatPrompts(messages: readonly ChatMessage[]): ChatPrompt[] {
  return messages.flatMap((message, index) => {
    if (message.message_type !== 'user') return [];
    const { id, session_id, panel_id, content, timestamp } = message;
    const answer = messages.slice(index + 1).find(({ message_type }) => message_type === 'assistant');
    return {
      id,
      session_id,
      panel_id,
      prompt_text: content,
      output_index: index,
      timestamp,
      ...(answer && { completion_timestamp: answer.timestamp }),
    };
  });
}

/**
 * Only the session's first chat has a conversation to go on with: two terminals must not write into one. A transcript
 * that is gone is not offered either, since the agent would leave at once, and the first message with it.
 */
export function readInteractiveResumeState(
  session: DbSession,
  panels: readonly ToolPanel[],
  panelId: string | undefined,
  isPanelRunning: (panelId: string) => boolean,
): InteractiveResumeState {
  const { claude_session_id: conversation, worktree_path: worktreePath } = session;
  const firstChat = panels.find(({ type }) => type === 'claude')?.id;
  const target = panelId ?? firstChat;
  const isFirstChat = firstChat === undefined || target === firstChat;
  const isOffered = isFirstChat && conversation && interactiveTranscriptExists(worktreePath, conversation);
  return {
    replRunning: target !== undefined && isPanelRunning(target),
    claudeSessionId: isOffered ? conversation : null,
    worktreeExists: worktreePath !== '' && existsSync(worktreePath),
  };
}

function interactiveTranscriptExists(worktreePath: string, conversation: string): boolean {
  return (
    existsSync(worktreePath) && existsSync(join(conversationFolderOf(worktreePath), `${conversation}.jsonl`))
  );
}
