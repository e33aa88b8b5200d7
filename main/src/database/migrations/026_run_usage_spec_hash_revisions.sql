-- Keeps what a run cost, and which text of its workflow it ran.
-- Older runs have no hash: nobody knows the text they started from.
ALTER TABLE workflow_runs ADD COLUMN spec_hash TEXT;

CREATE TABLE IF NOT EXISTS run_usage (
  run_id TEXT PRIMARY KEY REFERENCES workflow_runs(id) ON DELETE CASCADE,
  input_tokens INTEGER NOT NULL DEFAULT 0,
  output_tokens INTEGER NOT NULL DEFAULT 0,
  cache_read_tokens INTEGER NOT NULL DEFAULT 0,
  cache_creation_tokens INTEGER NOT NULL DEFAULT 0,
  -- Input and output only.
  total_tokens INTEGER NOT NULL DEFAULT 0,
  cost_usd REAL,
  num_turns INTEGER,
  assistant_message_count INTEGER NOT NULL DEFAULT 0,
  computed_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

-- Every text a workflow ever had, so that the hash of a run can be read back.
CREATE TABLE IF NOT EXISTS workflow_revisions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  workflow_id TEXT NOT NULL REFERENCES workflows(id) ON DELETE CASCADE,
  spec_hash TEXT NOT NULL,
  spec_json TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (workflow_id, spec_hash)
);

CREATE INDEX IF NOT EXISTS idx_workflow_runs_project_workflow ON workflow_runs (project_id, workflow_id);
