-- The entry of Claude's own transcript that a message was read from, so that reading the transcript
-- again adds nothing. Messages that the application wrote itself have none.
ALTER TABLE conversation_messages ADD COLUMN source_uuid TEXT;
CREATE UNIQUE INDEX IF NOT EXISTS idx_conversation_messages_session_source_uuid
  ON conversation_messages (session_id, source_uuid) WHERE source_uuid IS NOT NULL;
