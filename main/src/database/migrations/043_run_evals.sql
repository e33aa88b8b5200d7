-- Keeps the graded review of a run. The row holds the diff and all else a judge needs, so that grading
-- can wait until the run's worktree is gone. The verdict columns stay NULL until eval_status is "complete".
CREATE TABLE IF NOT EXISTS run_evals (
  run_id TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  rubric_version TEXT NOT NULL,
  eval_status TEXT NOT NULL DEFAULT 'pending' CHECK (eval_status IN (
    'pending', 'running', 'complete', 'failed'
  )),
  base_sha TEXT,
  diff_text TEXT,
  diff_stats_json TEXT,
  gate_results_json TEXT,
  human_influenced INTEGER NOT NULL DEFAULT 0,
  snapshot_at TEXT NOT NULL,
  overall_score INTEGER,
  band TEXT,
  ci_low REAL,
  ci_high REAL,
  gated INTEGER NOT NULL DEFAULT 0,
  security_flag INTEGER NOT NULL DEFAULT 0,
  requirements_unmet INTEGER NOT NULL DEFAULT 0,
  cap_triggers_json TEXT,
  dimensions_json TEXT,
  per_sample_json TEXT,
  judge_model TEXT,
  sample_count INTEGER,
  prompt_hash TEXT,
  judge_build_id TEXT,
  workflow_id TEXT NOT NULL,
  workflow_name TEXT NOT NULL,
  spec_hash TEXT,
  run_model TEXT,
  subagent_models_json TEXT,
  difficulty_proxy_prerun REAL,
  error TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (run_id, rubric_version)
);
