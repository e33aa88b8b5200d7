-- Tells a verification that failed because of this machine from one that failed because of the work.
-- failure_class is 'env', 'deliverable' or 'ambiguous'.
ALTER TABLE verification_requests ADD COLUMN failure_class TEXT;
ALTER TABLE verification_requests ADD COLUMN failure_evidence_json TEXT;
ALTER TABLE verification_requests ADD COLUMN modality TEXT;
ALTER TABLE verification_requests ADD COLUMN preflight_json TEXT;
ALTER TABLE verification_requests ADD COLUMN setup_proof INTEGER NOT NULL DEFAULT 0;

-- What a project can be verified with here. A way that keeps failing for reasons of this machine
-- is suppressed for a while.
CREATE TABLE IF NOT EXISTS verify_capability_state (
  project_id INTEGER NOT NULL,
  modality TEXT NOT NULL,
  runbook_hash TEXT NOT NULL DEFAULT '',
  status TEXT NOT NULL CHECK (status IN ('active', 'suppressed', 'unsupported')),
  reason TEXT NOT NULL DEFAULT '',
  consecutive_env_failures INTEGER NOT NULL DEFAULT 0,
  host_generation INTEGER NOT NULL DEFAULT 0,
  suppressed_until DATETIME,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (project_id, modality, runbook_hash)
);

-- A single row about this machine. Its generation rises when the machine's tools change.
CREATE TABLE IF NOT EXISTS verify_host_state (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  capability_generation INTEGER NOT NULL DEFAULT 0,
  fingerprint_json TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);
