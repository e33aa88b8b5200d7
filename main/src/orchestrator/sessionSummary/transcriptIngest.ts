import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { DbSession } from '../../database';
import { insertTranscriptConversationMessage } from '../../database/repositories/conversationMessages';
import { conversationFolderOf } from '../../utils/conversationFolder';

/** As much is parsed in one go, in some 20 ms. What is new stands at the end. */
export const MAX_TOTAL_BYTES = 4 * 1024 * 1024;

/** An entry without id or time could be stored neither once nor in its place. */
const spokenEntry = z.object({
  type: z.enum(['user', 'assistant']),
  uuid: z.string().min(1),
  timestamp: z.string().min(1),
  message: z.object({ content: z.unknown() }),
  /** The agent tool's own words to the model. */
  isMeta: z.literal(false).optional(),
  /** The talk between an agent and its helpers. */
  isSidechain: z.literal(false).optional(),
});

export interface TerminalConversation {
  session: Pick<DbSession, 'id' | 'substrate' | 'worktree_path' | 'claude_session_id'>;
  /** The session's first chat, whose conversation it is. */
  panelId?: string;
  /** Where Claude keeps its transcripts, if not at their usual place. */
  projectsRoot?: string;
}

/**
 * Stores what was said in Claude's terminal as the session's messages. People type there without asking the program,
 * but Claude keeps a transcript. Does nothing for other sessions.
 */
export async function ingestTranscript(db: DatabaseLike, conversation: TerminalConversation): Promise<void> {
  const { session, panelId, projectsRoot } = conversation;
  const { id: sessionId, substrate, worktree_path, claude_session_id } = session;
  if (substrate !== 'interactive' || !claude_session_id) return;
  const file = join(conversationFolderOf(worktree_path, projectsRoot), `${claude_session_id}.jsonl`);
  const transcript = await readTranscriptTail(file).catch(() => ''); // the agent clears old ones away
  db.transaction(() => {
    for (const line of transcript.split('\n')) {
      const entry = spokenEntry.safeParse(parsedJson(line)).data;
      const content = entry && extractPlainText(entry.message.content);
      if (!content) continue;
      const { type: messageType, timestamp, uuid: sourceUuid } = entry;
      const message = { sessionId, panelId, messageType, content, timestamp, sourceUuid };
      insertTranscriptConversationMessage(db, message);
    }
  })();
}

/** The end of the file, in whole lines. */
export async function readTranscriptTail(filePath: string): Promise<string> {
  const file = await open(filePath);
  try {
    const { size } = await file.stat();
    const length = Math.min(size, MAX_TOTAL_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    const text = buffer.toString('utf8', 0, bytesRead);
    if (length === size) return text;
    const firstBreak = text.indexOf('\n');
    return firstBreak < 0 ? '' : text.slice(firstBreak + 1);
  } finally {
    await file.close();
  }
}

/** What Claude Code notes of commands that it carries out by itself, and of what it tells the model. */
const SYNTHETIC = /^\s*(<(command|local-command|bash|task|system)-[a-z]+>|\[Request interrupted by user)/;

/** Null for an entry in which nobody says anything, such as the call of a tool. */
export function extractPlainText(content: unknown): string | null {
  const text = typeof content === 'string' ? content : joinedTexts(content);
  return text.trim() === '' || SYNTHETIC.test(text) ? null : text;
}

function joinedTexts(blocks: unknown): string {
  if (!Array.isArray(blocks)) return '';
  const texts = blocks.filter(isRecord).map(({ type, text }) => (type === 'text' ? text : null));
  return texts
    .filter((text) => typeof text === 'string')
    .join('\n')
    .trim();
}
