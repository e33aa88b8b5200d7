-- What this computer knows about keeping a project's backlog equal on all of the user's computers.
-- The values of a column are checked where they are written, so that a new one needs no new table.

-- The device that this computer syncs as. One row at most.
CREATE TABLE IF NOT EXISTS remote_sync_device (
  singleton INTEGER PRIMARY KEY,
  account_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  device_code TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 0,
  last_hlc TEXT,
  updated_at TEXT NOT NULL
);

-- A project takes part as long as it has a row. epoch is kept just as the service reports it.
CREATE TABLE IF NOT EXISTS remote_sync_projects (
  project_id INTEGER PRIMARY KEY,
  remote_project_id TEXT,
  fingerprint TEXT,
  status TEXT NOT NULL DEFAULT 'pending',
  status_detail TEXT,
  cursor INTEGER NOT NULL DEFAULT 0,
  reset_next_pull INTEGER NOT NULL DEFAULT 0,
  epoch,
  last_sync_at TEXT,
  delete_hold_json TEXT,
  log_json TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

-- Per entity: what was last agreed on, what has changed here, and what came in and is not applied yet.
CREATE TABLE IF NOT EXISTS remote_sync_entities (
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  ref TEXT,
  version INTEGER NOT NULL DEFAULT 0,
  base_json TEXT NOT NULL DEFAULT '{}',
  dirty_json TEXT NOT NULL DEFAULT '{}',
  inbox_json TEXT NOT NULL DEFAULT '{}',
  deleted INTEGER NOT NULL DEFAULT 0,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (entity_type, entity_id)
);

CREATE INDEX IF NOT EXISTS idx_remote_sync_entities_project ON remote_sync_entities (project_id);

-- Entities deleted here that the other computers still have. Triggers on the backlog write them.
CREATE TABLE IF NOT EXISTS remote_sync_tombstones (
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  ref TEXT NOT NULL,
  deleted_at TEXT NOT NULL,
  PRIMARY KEY (entity_type, entity_id)
);

CREATE INDEX IF NOT EXISTS idx_remote_sync_tombstones_project ON remote_sync_tombstones (project_id);

-- The changes on their way out, exactly as sent. They are sent again until the service has answered.
CREATE TABLE IF NOT EXISTS remote_sync_batches (
  project_id INTEGER PRIMARY KEY,
  batch_id TEXT NOT NULL,
  ops_json TEXT NOT NULL,
  created_at TEXT NOT NULL
);

-- resolved_at counts milliseconds, as the service's own records do.
CREATE TABLE IF NOT EXISTS remote_sync_conflicts (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  entity_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  record_json TEXT NOT NULL,
  seq INTEGER,
  resolved_at INTEGER,
  pending_upload INTEGER NOT NULL DEFAULT 0,
  pending_resolution TEXT,
  entity_type TEXT
);

CREATE INDEX IF NOT EXISTS idx_remote_sync_conflicts_project
  ON remote_sync_conflicts (project_id, resolved_at);

-- Which computer runs a project's tracker connection. Two at once would file every issue twice.
CREATE TABLE IF NOT EXISTS remote_sync_tracker_claims (
  claim_key TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  state TEXT NOT NULL,
  holder_device TEXT,
  holder_label TEXT,
  checked_at TEXT NOT NULL
);

-- The refs that entities had before another computer's numbering moved them.
CREATE TABLE IF NOT EXISTS entity_ref_aliases (
  ref TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  renamed_to TEXT NOT NULL
);

CREATE INDEX IF NOT EXISTS idx_entity_ref_aliases_ref ON entity_ref_aliases (ref);
