-- replay: never
-- Agents can ask the user questions, and a run can wait for the answer. A second run of the rebuild would
-- drop the columns that later files gave workflow_runs.
CREATE TABLE IF NOT EXISTS questions (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  tool_use_id TEXT NOT NULL,
  questions_json TEXT NOT NULL,
  answer_json TEXT,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'answered', 'timed_out')),
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  answered_at DATETIME
);

CREATE INDEX IF NOT EXISTS idx_questions_status_created ON questions(status, created_at);

PRAGMA foreign_keys=OFF;

CREATE TABLE workflow_runs_new (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES workflows(id) ON DELETE CASCADE,
  project_id INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'queued' CHECK (status IN (
    'queued', 'starting', 'running', 'awaiting_review', 'stuck', 'completed', 'failed', 'canceled',
    'awaiting_input'
  )),
  permission_mode_snapshot TEXT NOT NULL DEFAULT 'default',
  worktree_path TEXT,
  branch_name TEXT,
  policy_json TEXT,
  stuck_at DATETIME,
  stuck_reason TEXT,
  stuck_detected_at INTEGER,
  error_message TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  started_at DATETIME,
  ended_at DATETIME
);

INSERT INTO workflow_runs_new (
  id, workflow_id, project_id, status, permission_mode_snapshot, worktree_path, branch_name, policy_json,
  stuck_at, stuck_reason, stuck_detected_at, error_message, created_at, updated_at, started_at, ended_at
)
SELECT
  id, workflow_id, project_id, status, permission_mode_snapshot, worktree_path, branch_name, policy_json,
  stuck_at, stuck_reason, stuck_detected_at, error_message, created_at, updated_at, started_at, ended_at
FROM workflow_runs;

DROP TABLE workflow_runs;
ALTER TABLE workflow_runs_new RENAME TO workflow_runs;

CREATE INDEX IF NOT EXISTS idx_workflow_runs_status_created ON workflow_runs(status, created_at);
CREATE INDEX IF NOT EXISTS idx_workflow_runs_workflow_id ON workflow_runs(workflow_id);
CREATE INDEX IF NOT EXISTS idx_workflow_runs_status_stuck_at ON workflow_runs(status, stuck_detected_at);

PRAGMA foreign_keys=ON;
