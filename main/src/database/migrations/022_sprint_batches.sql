-- Creates sprints: a batch works on several tasks at once, each in a lane of its own, and collects them
-- on one integration branch. All links are plain values, so that a batch outlives what it names.

CREATE TABLE IF NOT EXISTS sprint_batches (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  substrate TEXT NOT NULL DEFAULT 'sdk' CHECK (substrate IN ('sdk', 'interactive')),
  status TEXT NOT NULL DEFAULT 'planning' CHECK (status IN (
    'planning', 'running', 'finalizing', 'completed', 'failed', 'canceled'
  )),
  integration_branch TEXT,
  base_branch TEXT,
  base_sha TEXT,
  -- The most lanes that run at once.
  concurrency INTEGER NOT NULL DEFAULT 5,
  init_run_id TEXT,
  finalize_run_id TEXT,
  error_message TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  completed_at DATETIME
);
CREATE INDEX IF NOT EXISTS idx_sprint_batches_status ON sprint_batches (status);

CREATE TABLE IF NOT EXISTS sprint_batch_tasks (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  batch_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'queued' CHECK (status IN (
    'queued', 'running', 'integrated', 'failed', 'blocked'
  )),
  run_id TEXT,
  error_message TEXT,
  integrated_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (batch_id, task_id)
);
CREATE INDEX IF NOT EXISTS idx_sprint_batch_tasks_batch ON sprint_batch_tasks (batch_id);
CREATE INDEX IF NOT EXISTS idx_sprint_batch_tasks_task ON sprint_batch_tasks (task_id);

ALTER TABLE workflow_runs ADD COLUMN batch_id TEXT;
CREATE INDEX IF NOT EXISTS idx_workflow_runs_batch_id ON workflow_runs (batch_id);
