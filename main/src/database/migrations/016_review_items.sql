-- Creates the inbox: whatever waits for a person, across all runs of a project.

-- An item outlives its run and its entity. entity_id is no foreign key, so the link stays readable.
CREATE TABLE IF NOT EXISTS review_items (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  run_id TEXT REFERENCES workflow_runs(id) ON DELETE SET NULL,
  entity_type TEXT CHECK (entity_type IN ('idea', 'epic', 'task')),
  entity_id TEXT,
  kind TEXT NOT NULL CHECK (kind IN ('finding', 'permission', 'decision', 'human_task')),
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'resolved', 'dismissed')),
  -- A run resumes only when none of its blocking items is pending.
  blocking BOOLEAN NOT NULL DEFAULT 0,
  title TEXT NOT NULL,
  body TEXT,
  severity TEXT CHECK (severity IN ('info', 'warning', 'error')),
  source TEXT,
  payload_json TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  resolved_by TEXT,
  resolution TEXT
);
CREATE INDEX IF NOT EXISTS idx_review_items_project_status ON review_items (project_id, status);
CREATE INDEX IF NOT EXISTS idx_review_items_run_kind ON review_items (run_id, kind);
CREATE INDEX IF NOT EXISTS idx_review_items_blocking_status ON review_items (blocking, status);
