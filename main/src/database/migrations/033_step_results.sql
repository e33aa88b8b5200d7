-- Keeps how each step of a programmatic run ended. A repeated step replaces its row.
CREATE TABLE IF NOT EXISTS step_results (
  run_id TEXT NOT NULL,
  step_id TEXT NOT NULL,
  phase_id TEXT,
  outcome TEXT NOT NULL CHECK (outcome IN ('done', 'skipped', 'failed', 'rejected', 'canceled')),
  attempts INTEGER NOT NULL DEFAULT 1,
  summary TEXT,
  error TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (run_id, step_id)
);
CREATE INDEX IF NOT EXISTS idx_step_results_run ON step_results (run_id);
