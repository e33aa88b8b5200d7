-- Changed texts and removed items can be carried over to the tracker. A connection that exists already
-- does neither until its user asks for it.
PRAGMA foreign_keys=OFF;

ALTER TABLE tracker_connections ADD COLUMN content_sync_mode TEXT NOT NULL DEFAULT 'off'
  CHECK (content_sync_mode IN ('off', 'auto', 'manual'));
ALTER TABLE tracker_connections ADD COLUMN archive_sync_mode TEXT NOT NULL DEFAULT 'off'
  CHECK (archive_sync_mode IN ('off', 'auto', 'manual'));
ALTER TABLE tracker_connections ADD COLUMN priority_mapping_json TEXT NOT NULL DEFAULT '{}';
ALTER TABLE tracker_connections ADD COLUMN category_mapping_json TEXT NOT NULL DEFAULT '{}';

CREATE TABLE tracker_outbox_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  connection_id TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN (
    'create_sub_issue', 'create_issue', 'update_state', 'close_parent', 'update_content', 'archive_issue'
  )),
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

INSERT INTO tracker_outbox_new (
  id, connection_id, kind, entity_type, entity_id, external_id, client_key, payload_json,
  state, attempts, last_error, next_attempt_at, created_at, updated_at
)
SELECT
  id, connection_id, kind, entity_type, entity_id, external_id, client_key, payload_json,
  state, attempts, last_error, next_attempt_at, created_at, updated_at
FROM tracker_outbox;

DROP TABLE tracker_outbox;
ALTER TABLE tracker_outbox_new RENAME TO tracker_outbox;

CREATE INDEX IF NOT EXISTS idx_tracker_outbox_conn_state ON tracker_outbox (connection_id, state);

PRAGMA foreign_keys=ON;
