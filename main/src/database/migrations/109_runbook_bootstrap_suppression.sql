-- Projects for which no runbook can be worked out, with the reason. The verdict holds only for the
-- inputs and the machine that it was reached with.
CREATE TABLE IF NOT EXISTS verify_runbook_bootstrap_suppression (
  project_id INTEGER NOT NULL,
  modality TEXT NOT NULL,
  input_hash TEXT,
  host_fingerprint_json TEXT,
  reason TEXT NOT NULL,
  updated_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  PRIMARY KEY (project_id, modality)
);

-- The configuration file that had to change for the runbook to work, and the commit that changed it.
ALTER TABLE verify_runbook_bootstrap ADD COLUMN rung1_path TEXT;
ALTER TABLE verify_runbook_bootstrap ADD COLUMN rung1_commit_sha TEXT;
