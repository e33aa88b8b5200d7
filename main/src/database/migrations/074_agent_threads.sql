-- The chat threads of the application-wide assistant. They belong to no project and no run.
CREATE TABLE IF NOT EXISTS agent_threads (
  id TEXT PRIMARY KEY,
  scope TEXT NOT NULL DEFAULT 'global',
  model TEXT,
  claude_session_id TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS agent_thread_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  thread_id TEXT NOT NULL,
  event_type TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (thread_id) REFERENCES agent_threads(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_agent_thread_events_thread ON agent_thread_events (thread_id, id);

-- Actions the assistant offers. The preconditions are checked when the user accepts one, so that
-- an old offer cannot overwrite newer work. The idempotency key ties a repeated call to one attempt.
CREATE TABLE IF NOT EXISTS agent_proposals (
  id TEXT PRIMARY KEY,
  thread_id TEXT NOT NULL,
  kind TEXT NOT NULL
    CHECK (kind IN ('launch-run', 'reprioritize-backlog', 'edit-workflow', 'open-session')),
  payload_json TEXT NOT NULL,
  preconditions_json TEXT,
  status TEXT NOT NULL DEFAULT 'proposed' CHECK (status IN (
    'proposed', 'executing', 'executed', 'failed', 'dismissed', 'superseded'
  )),
  result_json TEXT,
  idempotency_key TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  decided_at DATETIME,
  FOREIGN KEY (thread_id) REFERENCES agent_threads(id) ON DELETE CASCADE
);
