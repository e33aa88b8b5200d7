-- replay: never
-- Rebuilds review_items with the kind "notification": news that nobody has to act on.
-- A second run would drop every column that later files add, and turn later tasks into notifications.
PRAGMA foreign_keys=OFF;

CREATE TABLE review_items_new (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  run_id TEXT REFERENCES workflow_runs(id) ON DELETE SET NULL,
  entity_type TEXT CHECK (entity_type IN ('idea', 'epic', 'task')),
  entity_id TEXT,
  kind TEXT NOT NULL CHECK (kind IN ('finding', 'permission', 'decision', 'human_task', 'notification')),
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'resolved', 'dismissed')),
  blocking BOOLEAN NOT NULL DEFAULT 0,
  title TEXT NOT NULL,
  body TEXT,
  severity TEXT CHECK (severity IN ('info', 'warning', 'error')),
  priority TEXT CHECK (priority IN ('P0', 'P1', 'P2')),
  staged_at DATETIME,
  selected INTEGER NOT NULL DEFAULT 0 CHECK (selected IN (0, 1)),
  source TEXT,
  payload_json TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  resolved_by TEXT,
  resolution TEXT
);

INSERT INTO review_items_new (
  id, project_id, run_id, entity_type, entity_id, kind, status, blocking, title, body, severity,
  priority, staged_at, selected, source, payload_json, created_at, updated_at, resolved_by, resolution
)
SELECT
  id, project_id, run_id, entity_type, entity_id, kind, status, blocking, title, body, severity,
  priority, staged_at, selected, source, payload_json, created_at, updated_at, resolved_by, resolution
FROM review_items;

DROP TABLE review_items;
ALTER TABLE review_items_new RENAME TO review_items;

CREATE INDEX IF NOT EXISTS idx_review_items_project_status ON review_items (project_id, status);
CREATE INDEX IF NOT EXISTS idx_review_items_run_kind ON review_items (run_id, kind);
CREATE INDEX IF NOT EXISTS idx_review_items_blocking_status ON review_items (blocking, status);
CREATE INDEX IF NOT EXISTS idx_review_items_project_staged ON review_items (project_id, staged_at);
CREATE INDEX IF NOT EXISTS idx_review_items_project_selected ON review_items (project_id, selected);

-- Until now the notices of an agent's own workflows had to pose as tasks.
UPDATE review_items SET kind = 'notification' WHERE kind = 'human_task' AND source = 'dynamic_workflow';

PRAGMA foreign_keys=ON;
