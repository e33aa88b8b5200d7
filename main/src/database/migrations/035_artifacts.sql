-- Creates the artifacts of a run (specifications, prototypes, screenshots) and rebuilds entity_events, so
-- that their changes are logged there too. A second run copies the same rows once more.
PRAGMA foreign_keys=OFF;

CREATE TABLE entity_events_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entity_type TEXT NOT NULL CHECK (entity_type IN ('idea', 'epic', 'task', 'review_item', 'artifact')),
  entity_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  kind TEXT NOT NULL,
  actor TEXT NOT NULL,
  run_id TEXT REFERENCES workflow_runs(id) ON DELETE SET NULL,
  changes_json TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (entity_type, entity_id, seq)
);

INSERT INTO entity_events_new
  (id, entity_type, entity_id, seq, kind, actor, run_id, changes_json, created_at)
SELECT id, entity_type, entity_id, seq, kind, actor, run_id, changes_json, created_at FROM entity_events;

DROP TABLE entity_events;
ALTER TABLE entity_events_new RENAME TO entity_events;

CREATE INDEX IF NOT EXISTS idx_entity_events_entity ON entity_events (entity_type, entity_id);
CREATE INDEX IF NOT EXISTS idx_entity_events_run_id ON entity_events (run_id);

CREATE TABLE IF NOT EXISTS artifacts (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  session_id TEXT,
  atype TEXT NOT NULL CHECK (atype IN (
    'idea-spec', 'decomposed-stories', 'screenshots', 'ui-prototype', 'generic'
  )),
  label TEXT NOT NULL,
  step_origin TEXT,
  -- A template is derived from its source on every read. A canvas lives in its payload.
  mode TEXT NOT NULL DEFAULT 'canvas' CHECK (mode IN ('template', 'canvas')),
  committed INTEGER NOT NULL DEFAULT 0,
  session_only INTEGER NOT NULL DEFAULT 1,
  is_new INTEGER NOT NULL DEFAULT 1,
  payload_json TEXT,
  source_ref TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  committed_at DATETIME,
  UNIQUE (run_id, atype)
);
CREATE INDEX IF NOT EXISTS idx_artifacts_run ON artifacts (run_id);
CREATE INDEX IF NOT EXISTS idx_artifacts_run_committed ON artifacts (run_id, committed);

PRAGMA foreign_keys=ON;
