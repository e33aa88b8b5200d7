-- replay: never
-- Admits the tracker Dart.
PRAGMA foreign_keys=OFF;

CREATE TABLE tracker_connections_new (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  provider TEXT NOT NULL CHECK (provider IN ('linear', 'plane', 'dart')),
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
  status_sync_mode TEXT NOT NULL DEFAULT 'auto' CHECK (status_sync_mode IN ('auto', 'manual')),
  pull_mode TEXT NOT NULL DEFAULT 'auto' CHECK (pull_mode IN ('auto', 'manual')),
  push_mode TEXT NOT NULL DEFAULT 'auto' CHECK (push_mode IN ('auto', 'manual')),
  FOREIGN KEY (project_id) REFERENCES projects(id) ON DELETE CASCADE
);

INSERT INTO tracker_connections_new (
  id, project_id, provider, status, workspace_id, workspace_name, actor_label, base_url,
  secret_ciphertext, source_json, selection_mode, selection_json, state_mapping_json, two_way,
  mirror_subissues, conflict_mode, cursor_updated_at, cursor_external_id, last_sync_at,
  last_sync_log_json, created_at, updated_at, status_sync_mode, pull_mode, push_mode
)
SELECT
  id, project_id, provider, status, workspace_id, workspace_name, actor_label, base_url,
  secret_ciphertext, source_json, selection_mode, selection_json, state_mapping_json, two_way,
  mirror_subissues, conflict_mode, cursor_updated_at, cursor_external_id, last_sync_at,
  last_sync_log_json, created_at, updated_at, status_sync_mode, pull_mode, push_mode
FROM tracker_connections;

DROP TABLE tracker_connections;
ALTER TABLE tracker_connections_new RENAME TO tracker_connections;

CREATE INDEX IF NOT EXISTS idx_tracker_connections_project ON tracker_connections (project_id);

CREATE TABLE entity_external_links_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  connection_id TEXT NOT NULL,
  entity_type TEXT NOT NULL CHECK (entity_type IN ('idea', 'epic', 'task')),
  entity_id TEXT NOT NULL,
  provider TEXT NOT NULL CHECK (provider IN ('linear', 'plane', 'dart')),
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

-- Conflicts name links by id, so the id of a deleted link must not come back.
INSERT INTO sqlite_sequence (name, seq)
SELECT 'entity_external_links_new', seq FROM sqlite_sequence WHERE name = 'entity_external_links';

INSERT INTO entity_external_links_new (
  id, connection_id, entity_type, entity_id, provider, external_id, external_identifier,
  external_url, external_parent_id, baseline_json, orphaned_at, created_at, updated_at
)
SELECT
  id, connection_id, entity_type, entity_id, provider, external_id, external_identifier,
  external_url, external_parent_id, baseline_json, orphaned_at, created_at, updated_at
FROM entity_external_links;

DROP TABLE entity_external_links;
ALTER TABLE entity_external_links_new RENAME TO entity_external_links;

CREATE INDEX IF NOT EXISTS idx_entity_external_links_conn ON entity_external_links (connection_id);

PRAGMA foreign_keys=ON;
