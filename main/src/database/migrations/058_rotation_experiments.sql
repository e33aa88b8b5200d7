-- replay: never
-- Makes a rotation over a workflow's variants an experiment of its own kind. A rotation has no
-- fixed pair of arms, no base commit and, for a global workflow, no project, so those columns
-- become nullable. It is superseded when its set of arms changes.
PRAGMA foreign_keys=OFF;

CREATE TABLE experiments_new (
  id TEXT PRIMARY KEY,
  project_id INTEGER,
  workflow_id TEXT NOT NULL,
  kind TEXT NOT NULL DEFAULT 'side_by_side' CHECK (kind IN ('side_by_side', 'rotation')),
  base_branch TEXT,
  base_sha TEXT,
  variant_a_id TEXT,
  variant_b_id TEXT,
  run_a_id TEXT,
  run_b_id TEXT,
  session_a_id TEXT,
  session_b_id TEXT,
  seed_idea_id TEXT,
  seed_idea_clone_a_id TEXT,
  seed_idea_clone_b_id TEXT,
  status TEXT NOT NULL DEFAULT 'running'
    CHECK (status IN ('running', 'grading', 'decided', 'abandoned', 'superseded')),
  winner_run_id TEXT,
  winner_arm TEXT CHECK (winner_arm IN ('A', 'B')),
  merge_sha TEXT,
  decided_at TEXT,
  rerun_of_experiment_id TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  promoted_variant_id TEXT,
  promoted_arm TEXT CHECK (promoted_arm IN ('A', 'B')),
  promoted_at TEXT
);

INSERT INTO experiments_new (
  id, project_id, workflow_id, kind, base_branch, base_sha, variant_a_id, variant_b_id,
  run_a_id, run_b_id, session_a_id, session_b_id,
  seed_idea_id, seed_idea_clone_a_id, seed_idea_clone_b_id,
  status, winner_run_id, winner_arm, merge_sha, decided_at, rerun_of_experiment_id,
  created_at, updated_at, promoted_variant_id, promoted_arm, promoted_at
)
SELECT
  id, project_id, workflow_id, kind, base_branch, base_sha, variant_a_id, variant_b_id,
  run_a_id, run_b_id, session_a_id, session_b_id,
  seed_idea_id, seed_idea_clone_a_id, seed_idea_clone_b_id,
  status, winner_run_id, winner_arm, merge_sha, decided_at, rerun_of_experiment_id,
  created_at, updated_at, promoted_variant_id, promoted_arm, promoted_at
FROM experiments;

DROP TABLE experiments;
ALTER TABLE experiments_new RENAME TO experiments;

CREATE INDEX IF NOT EXISTS idx_experiments_project ON experiments (project_id);
CREATE INDEX IF NOT EXISTS idx_experiments_status ON experiments (status);
CREATE INDEX IF NOT EXISTS idx_experiments_workflow_kind ON experiments (workflow_id, kind, status);

-- The arms as they stood when the rotation opened. Label and weight are copies, which outlive
-- a change to the variant. '__baseline__' stands for the workflow's own definition.
CREATE TABLE IF NOT EXISTS experiment_rotation_arms (
  experiment_id TEXT NOT NULL,
  variant_id TEXT NOT NULL,
  label TEXT NOT NULL,
  weight_at_open INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (experiment_id, variant_id)
);

-- The rotation that a run counts for. The column experiment_id stays the mark of the
-- side-by-side sandbox, and a run of a rotation is an ordinary run outside of it.
ALTER TABLE workflow_runs ADD COLUMN rotation_experiment_id TEXT;
CREATE INDEX IF NOT EXISTS idx_workflow_runs_rotation_experiment
  ON workflow_runs (rotation_experiment_id);

PRAGMA foreign_keys=ON;
