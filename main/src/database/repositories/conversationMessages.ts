import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';
import { sessionOfPanel } from './panels';
import { clearSessionAsk } from './sessionSummaries';

export type MessageType = 'user' | 'assistant';

/** A row of `conversation_messages`. */
export interface ConversationMessage {
  /** Grows with every row; session summaries remember how far they have read. */
  id: number;
  session_id: string;
  panel_id: string | null;
  message_type: MessageType;
  content: string;
  /** UTC, "YYYY-MM-DD HH:MM:SS"; ISO-8601 for a turn that came from an agent's transcript. */
  timestamp: string;
  /** The transcript entry that a turn came from. */
  source_uuid: string | null;
}

const insertMessage = statement<[sessionId: string, panelId: string | null, type: string, content: string]>(
  'INSERT INTO conversation_messages (session_id, panel_id, message_type, content) VALUES (?, ?, ?, ?)',
);

export function addConversationMessage(
  db: DatabaseLike,
  sessionId: string,
  type: MessageType,
  content: string,
): void {
  addMessage(db, sessionId, null, type, content);
}

export function addPanelConversationMessage(
  db: DatabaseLike,
  panelId: string,
  type: MessageType,
  content: string,
): void {
  addMessage(db, sessionOfPanel(db, panelId), panelId, type, content);
}

function addMessage(
  db: DatabaseLike,
  sessionId: string,
  panelId: string | null,
  type: MessageType,
  content: string,
): void {
  db.transaction(() => {
    insertMessage(db).run(sessionId, panelId, type, content);
    if (type === 'user') clearSessionAsk(db, sessionId); // the user is answering it
  })();
}

export interface TranscriptMessage {
  sessionId: string;
  panelId?: string | null;
  messageType: MessageType;
  content: string;
  timestamp: string;
  sourceUuid: string;
}

const insertTranscript = statement<[TranscriptMessage]>(`
  INSERT INTO conversation_messages (session_id, panel_id, message_type, content, timestamp, source_uuid)
  VALUES (@sessionId, @panelId, @messageType, @content, @timestamp, @sourceUuid)
  ON CONFLICT DO NOTHING`);

const removeNoted = statement<[Omit<TranscriptMessage, 'timestamp' | 'sourceUuid'>]>(`
  DELETE FROM conversation_messages WHERE id = (
    SELECT id FROM conversation_messages
    WHERE session_id = @sessionId AND panel_id IS @panelId AND source_uuid IS NULL
      AND message_type = @messageType
      AND trim(content, char(9, 10, 13, 32)) = trim(@content, char(9, 10, 13, 32))
    ORDER BY id LIMIT 1
  )`);

/**
 * For turns read from an agent's own transcript, in its order. One that was noted already when it was said moves to
 * its place there. False when the session has the entry already.
 */
export function insertTranscriptConversationMessage(db: DatabaseLike, message: TranscriptMessage): boolean {
  return db.transaction(() => {
    const { sessionId, panelId = null, messageType, content } = message;
    const isNew = insertTranscript(db).run({ ...message, panelId }).changes === 1;
    if (isNew) removeNoted(db).run({ sessionId, panelId, messageType, content });
    return isNew;
  })();
}

const selectAfter = statement<[sessionId: string, afterId: number], ConversationMessage>(
  'SELECT * FROM conversation_messages WHERE session_id = ? AND id > ? ORDER BY id',
);

/** Oldest first. */
export function getConversationMessages(db: DatabaseLike, sessionId: string): ConversationMessage[] {
  return selectAfter(db).all(sessionId, 0);
}

export function getConversationMessagesAfter(
  db: DatabaseLike,
  sessionId: string,
  afterId: number,
): ConversationMessage[] {
  return selectAfter(db).all(sessionId, afterId);
}

const selectPanelMessages = statement<[panelId: string], ConversationMessage>(
  'SELECT * FROM conversation_messages WHERE panel_id = ? ORDER BY id',
);

export function getPanelConversationMessages(db: DatabaseLike, panelId: string): ConversationMessage[] {
  return selectPanelMessages(db).all(panelId);
}
