-- The tasks a sprint experiment is seeded with. Each arm works on clones of its own, and one row
-- here says which task a clone was made from, so that the winner's outcome finds its way back.
CREATE TABLE IF NOT EXISTS experiment_seed_tasks (
  experiment_id TEXT NOT NULL,
  arm TEXT NOT NULL CHECK (arm IN ('A', 'B')),
  original_task_id TEXT NOT NULL,
  clone_task_id TEXT NOT NULL,
  created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  UNIQUE (experiment_id, arm, original_task_id),
  UNIQUE (clone_task_id)
);

CREATE INDEX IF NOT EXISTS idx_experiment_seed_tasks_experiment
  ON experiment_seed_tasks (experiment_id);
