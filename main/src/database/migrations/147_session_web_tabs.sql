-- The web pages open in a session, so that they are there again after a restart.
CREATE TABLE IF NOT EXISTS session_web_tabs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  initial_url TEXT NOT NULL,
  current_url TEXT,
  title TEXT,
  position INTEGER NOT NULL,
  opened_by TEXT NOT NULL,
  opened_by_run_id TEXT,
  human_touched INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  last_active_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  FOREIGN KEY (session_id) REFERENCES sessions(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_session_web_tabs_session ON session_web_tabs (session_id, position);

-- What happened in them. An event outlives its tab. It names the site, never the whole address.
CREATE TABLE IF NOT EXISTS session_web_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL,
  tab_id TEXT,
  run_id TEXT,
  kind TEXT NOT NULL,
  origin TEXT,
  detail TEXT,
  created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  FOREIGN KEY (session_id) REFERENCES sessions(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_session_web_events_session ON session_web_events (session_id, created_at);
