-- The rolling summary of a session and its history. They have tables of their own because writing
-- a summary must not move sessions.updated_at, which tells when the session was last active.
-- last_turn_id is the last conversation message that the summary covers.
CREATE TABLE IF NOT EXISTS session_summaries (
  session_id TEXT PRIMARY KEY,
  summary TEXT NOT NULL DEFAULT '',
  last_turn_id INTEGER NOT NULL DEFAULT 0,
  calls_count INTEGER NOT NULL DEFAULT 0,
  cost_usd_total REAL NOT NULL DEFAULT 0,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (session_id) REFERENCES sessions(id) ON DELETE CASCADE
);

CREATE TABLE IF NOT EXISTS session_summary_entries (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL,
  entry TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (session_id) REFERENCES sessions(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_session_summary_entries_session
  ON session_summary_entries (session_id, id);

-- Reads the messages after last_turn_id.
CREATE INDEX IF NOT EXISTS idx_conversation_messages_session_id_id
  ON conversation_messages (session_id, id);
