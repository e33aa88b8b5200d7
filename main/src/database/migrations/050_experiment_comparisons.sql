-- Keeps the verdict between the two arms of an experiment. The row holds both diffs, so that judging can
-- wait until the worktrees are gone. An error beside the status "complete" only says that judges dropped out.
CREATE TABLE IF NOT EXISTS experiment_comparisons (
  id TEXT PRIMARY KEY,
  experiment_id TEXT NOT NULL REFERENCES experiments(id) ON DELETE CASCADE,
  run_id_a TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  run_id_b TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  eval_status TEXT NOT NULL DEFAULT 'pending' CHECK (eval_status IN (
    'pending', 'running', 'complete', 'failed', 'skipped'
  )),
  base_sha TEXT,
  diff_a_text TEXT,
  diff_b_text TEXT,
  diff_a_stats_json TEXT,
  diff_b_stats_json TEXT,
  seed_context TEXT,
  sample_count INTEGER,
  per_sample_json TEXT,
  preference TEXT CHECK (preference IN ('A', 'B', 'tie')),
  confidence REAL,
  rationale TEXT,
  a_count INTEGER NOT NULL DEFAULT 0,
  b_count INTEGER NOT NULL DEFAULT 0,
  tie_count INTEGER NOT NULL DEFAULT 0,
  judge_model TEXT,
  judge_build_id TEXT,
  prompt_hash TEXT,
  error TEXT,
  decision_review_item_id TEXT,
  snapshot_at TEXT,
  completed_at TEXT,
  created_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  updated_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')),
  UNIQUE (experiment_id)
);
CREATE INDEX IF NOT EXISTS idx_experiment_comparisons_experiment ON experiment_comparisons (experiment_id);
CREATE INDEX IF NOT EXISTS idx_experiment_comparisons_status ON experiment_comparisons (eval_status);
