-- Creates experiments: two variants of a workflow start from one commit, side by side.
-- All links are plain values, so that the result outlives the runs, variants and ideas it names.
CREATE TABLE IF NOT EXISTS experiments (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  workflow_id TEXT NOT NULL,
  kind TEXT NOT NULL DEFAULT 'side_by_side' CHECK (kind IN ('side_by_side')),
  base_branch TEXT NOT NULL,
  base_sha TEXT NOT NULL,
  variant_a_id TEXT NOT NULL,
  variant_b_id TEXT NOT NULL,
  run_a_id TEXT,
  run_b_id TEXT,
  session_a_id TEXT,
  session_b_id TEXT,
  seed_idea_id TEXT,
  -- Each arm works on a hidden copy of the idea.
  seed_idea_clone_a_id TEXT,
  seed_idea_clone_b_id TEXT,
  status TEXT NOT NULL DEFAULT 'running' CHECK (status IN ('running', 'grading', 'decided', 'abandoned')),
  winner_run_id TEXT,
  winner_arm TEXT CHECK (winner_arm IN ('A', 'B')),
  merge_sha TEXT,
  decided_at TEXT,
  rerun_of_experiment_id TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX IF NOT EXISTS idx_experiments_project ON experiments (project_id);
CREATE INDEX IF NOT EXISTS idx_experiments_status ON experiments (status);

-- Set on the drafts of an experiment. They stay off the board until they are promoted.
ALTER TABLE ideas ADD COLUMN experiment_id TEXT;
ALTER TABLE epics ADD COLUMN experiment_id TEXT;
ALTER TABLE tasks ADD COLUMN experiment_id TEXT;

-- Traces a fault found after a merge to the run that brought it in.
ALTER TABLE ideas ADD COLUMN caused_by_run_id TEXT;
ALTER TABLE epics ADD COLUMN caused_by_run_id TEXT;
ALTER TABLE tasks ADD COLUMN caused_by_run_id TEXT;
ALTER TABLE workflow_runs ADD COLUMN merge_sha TEXT;

CREATE INDEX IF NOT EXISTS idx_ideas_experiment ON ideas (experiment_id);
CREATE INDEX IF NOT EXISTS idx_epics_experiment ON epics (experiment_id);
CREATE INDEX IF NOT EXISTS idx_tasks_experiment ON tasks (experiment_id);
