-- replay: never
-- Replaces the single switch two_way by a mode for each direction of a tracker connection, and lets
-- the outbox create issues of their own. two_way stays in the table but is no longer read.
PRAGMA foreign_keys=OFF;

-- Where the modes exist already, the user may have chosen them, and they are not set again.
DROP TABLE IF EXISTS temp._mig094_replay;
CREATE TEMP TABLE _mig094_replay AS
SELECT EXISTS (
  SELECT 1 FROM pragma_table_info('tracker_connections') WHERE name = 'status_sync_mode'
) AS columns_pre_existed;

ALTER TABLE tracker_connections ADD COLUMN status_sync_mode TEXT NOT NULL DEFAULT 'auto'
  CHECK (status_sync_mode IN ('auto', 'manual'));
ALTER TABLE tracker_connections ADD COLUMN pull_mode TEXT NOT NULL DEFAULT 'auto'
  CHECK (pull_mode IN ('auto', 'manual'));
ALTER TABLE tracker_connections ADD COLUMN push_mode TEXT NOT NULL DEFAULT 'auto'
  CHECK (push_mode IN ('auto', 'manual'));

-- Pushing is new, so an existing connection holds it back until its user asks for it.
UPDATE tracker_connections SET
  status_sync_mode = CASE two_way WHEN 1 THEN 'auto' ELSE 'manual' END,
  pull_mode = 'auto',
  push_mode = 'manual'
WHERE (SELECT columns_pre_existed FROM _mig094_replay) = 0;

DROP TABLE temp._mig094_replay;

CREATE TABLE tracker_outbox_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  connection_id TEXT NOT NULL,
  kind TEXT NOT NULL
    CHECK (kind IN ('create_sub_issue', 'create_issue', 'update_state', 'close_parent')),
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
