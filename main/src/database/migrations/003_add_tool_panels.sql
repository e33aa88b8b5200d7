-- Sessions get tabs. Each tab is a panel, and the session remembers which one is active.
CREATE TABLE IF NOT EXISTS tool_panels (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  type TEXT NOT NULL,
  title TEXT NOT NULL,
  state TEXT,
  metadata TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

ALTER TABLE sessions ADD COLUMN active_panel_id TEXT;

CREATE INDEX idx_tool_panels_session_id ON tool_panels(session_id);
CREATE INDEX idx_tool_panels_type ON tool_panels(type);
