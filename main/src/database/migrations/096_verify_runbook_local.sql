-- The runbook that a request was queued with.
ALTER TABLE verification_requests ADD COLUMN runbook_hash TEXT;
ALTER TABLE verification_requests ADD COLUMN runbook_local_version INTEGER;

-- What this machine knows about a project's runbook: a copy of the portable half, and the bindings
-- and the proof that hold only here. A writer names the version it read.
CREATE TABLE IF NOT EXISTS verify_runbook_local (
  project_id INTEGER NOT NULL,
  modality TEXT NOT NULL,
  portable_hash TEXT NOT NULL,
  portable_json TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL CHECK (status IN ('proven', 'unproven-draft')),
  bindings_json TEXT,
  proof_json TEXT,
  input_hash TEXT,
  host_fingerprint_json TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (project_id, modality)
);
