-- Visual verification: what a run resolved at its launch, and the queue of requested checks.
ALTER TABLE workflow_runs ADD COLUMN verify_enabled INTEGER NOT NULL DEFAULT 0;
ALTER TABLE workflow_runs ADD COLUMN verify_type TEXT;
ALTER TABLE workflow_runs ADD COLUMN verify_chain TEXT;

CREATE TABLE IF NOT EXISTS verification_requests (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'queued' CHECK (status IN (
    'queued', 'leased', 'running', 'passed', 'failed', 'low_confidence', 'skipped', 'timeout'
  )),
  verify_type TEXT NOT NULL,
  deliverable_json TEXT NOT NULL,
  chain_json TEXT,
  current_backend TEXT,
  attempt INTEGER NOT NULL DEFAULT 0,
  verdict_json TEXT,
  error_message TEXT,
  enqueued_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  leased_at DATETIME,
  ended_at DATETIME,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_verification_requests_status
  ON verification_requests (status, enqueued_at);
CREATE INDEX IF NOT EXISTS idx_verification_requests_run ON verification_requests (run_id);
