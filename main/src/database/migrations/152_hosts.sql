-- The machines that work can run on: this one, and those the user reaches over SSH.
CREATE TABLE IF NOT EXISTS hosts (
  id TEXT PRIMARY KEY,
  label TEXT NOT NULL,
  kind TEXT NOT NULL,
  config_json TEXT NOT NULL DEFAULT '{}',
  arch TEXT,
  os_version TEXT,
  toolchain_hash TEXT,
  detected_tier TEXT,
  user_cap_tier TEXT,
  preflight_json TEXT,
  preflight_at TEXT,
  preflight_app_version TEXT,
  lifecycle_state TEXT,
  last_seen_at TEXT,
  archived_at TEXT,
  created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  updated_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now'))
);

CREATE UNIQUE INDEX IF NOT EXISTS idx_hosts_live_label ON hosts (label) WHERE archived_at IS NULL;

INSERT OR IGNORE INTO hosts (id, label, kind) VALUES ('local', 'This Mac', 'local');

-- Where a project's new work goes, and where a session or run works. Null and 'local' both mean here.
ALTER TABLE projects ADD COLUMN default_host_id TEXT;
ALTER TABLE sessions ADD COLUMN host_id TEXT;
ALTER TABLE workflow_runs ADD COLUMN host_id TEXT;

-- How far the work of a run elsewhere has been brought back, and its commit.
ALTER TABLE workflow_runs ADD COLUMN merge_back_state TEXT;
ALTER TABLE workflow_runs ADD COLUMN merge_back_sha TEXT;
