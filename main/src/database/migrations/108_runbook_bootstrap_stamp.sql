-- How far a run has come with working out a runbook. One lane owns the attempt and alone moves it on,
-- and after a restart it goes on from here. The runbook's commit is nobody's task work.
CREATE TABLE IF NOT EXISTS verify_runbook_bootstrap (
  run_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  modality TEXT NOT NULL,
  owner_task_ref TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('claimed', 'drafted', 'proving', 'proven', 'failed')),
  commit_sha TEXT,
  round INTEGER,
  runbook_hash TEXT,
  runbook_version INTEGER,
  request_id TEXT,
  detail TEXT,
  updated_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  PRIMARY KEY (run_id, project_id, modality)
);
