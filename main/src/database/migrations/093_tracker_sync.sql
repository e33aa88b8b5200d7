-- Keeps backlog entities in step with outside issue trackers. task_external_links was never used.
DROP TABLE IF EXISTS task_external_links;

-- secret_ciphertext holds what the system's keychain made of the credential, never the credential.
CREATE TABLE IF NOT EXISTS tracker_connections (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  provider TEXT NOT NULL CHECK (provider IN ('linear', 'plane')),
  status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused', 'disconnected')),
  workspace_id TEXT,
  workspace_name TEXT,
  actor_label TEXT,
  base_url TEXT,
  secret_ciphertext BLOB,
  source_json TEXT,
  selection_mode TEXT NOT NULL DEFAULT 'all' CHECK (selection_mode IN ('all', 'assignee', 'manual')),
  selection_json TEXT,
  state_mapping_json TEXT NOT NULL DEFAULT '{}',
  two_way INTEGER NOT NULL DEFAULT 1,
  mirror_subissues INTEGER NOT NULL DEFAULT 1,
  conflict_mode TEXT NOT NULL DEFAULT 'auto' CHECK (conflict_mode IN ('auto', 'manual')),
  cursor_updated_at TEXT,
  cursor_external_id TEXT,
  last_sync_at TEXT,
  last_sync_log_json TEXT,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now')),
  FOREIGN KEY (project_id) REFERENCES projects(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_tracker_connections_project ON tracker_connections (project_id);

-- An entity has one issue per provider at most, and an issue one entity per connection.
-- baseline_json holds the fields as last synced, which a merge compares both sides with.
CREATE TABLE IF NOT EXISTS entity_external_links (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  connection_id TEXT NOT NULL,
  entity_type TEXT NOT NULL CHECK (entity_type IN ('idea', 'epic', 'task')),
  entity_id TEXT NOT NULL,
  provider TEXT NOT NULL CHECK (provider IN ('linear', 'plane')),
  external_id TEXT NOT NULL,
  external_identifier TEXT,
  external_url TEXT,
  external_parent_id TEXT,
  baseline_json TEXT,
  orphaned_at TEXT,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now')),
  UNIQUE (entity_type, entity_id, provider),
  UNIQUE (connection_id, external_id),
  FOREIGN KEY (connection_id) REFERENCES tracker_connections(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_entity_external_links_conn ON entity_external_links (connection_id);

-- Writes on their way to a tracker, stored before the first attempt.
CREATE TABLE IF NOT EXISTS tracker_outbox (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  connection_id TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN ('create_sub_issue', 'update_state', 'close_parent')),
  entity_type TEXT,
  entity_id TEXT,
  external_id TEXT,
  client_key TEXT,
  payload_json TEXT NOT NULL DEFAULT '{}',
  state TEXT NOT NULL DEFAULT 'pending'
    CHECK (state IN ('pending', 'in_flight', 'done', 'failed', 'ambiguous')),
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  next_attempt_at TEXT,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now')),
  FOREIGN KEY (connection_id) REFERENCES tracker_connections(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_tracker_outbox_conn_state ON tracker_outbox (connection_id, state);

-- Differences that wait for the user. A conflict outlives its link.
CREATE TABLE IF NOT EXISTS tracker_conflicts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  connection_id TEXT NOT NULL,
  link_id INTEGER,
  kind TEXT NOT NULL CHECK (kind IN ('field_conflict', 'remote_deleted')),
  field TEXT,
  local_value TEXT,
  remote_value TEXT,
  payload_json TEXT,
  state TEXT NOT NULL DEFAULT 'open' CHECK (state IN ('open', 'resolved')),
  resolution TEXT,
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  resolved_at TEXT,
  FOREIGN KEY (connection_id) REFERENCES tracker_connections(id) ON DELETE CASCADE,
  FOREIGN KEY (link_id) REFERENCES entity_external_links(id) ON DELETE SET NULL
);

CREATE INDEX IF NOT EXISTS idx_tracker_conflicts_conn_state
  ON tracker_conflicts (connection_id, state);
