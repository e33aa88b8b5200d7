-- replay: never
-- Lets a planner run hold one idea spec for each idea it plans. Every other type stays one per run.
PRAGMA foreign_keys=OFF;

CREATE TABLE artifacts_new (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL,
  session_id TEXT,
  atype TEXT NOT NULL CHECK (atype IN (
    'idea-spec', 'decomposed-stories', 'screenshots', 'ui-prototype', 'generic', 'arch-design',
    'compound-recommendations', 'approve-ideas'
  )),
  label TEXT NOT NULL,
  step_origin TEXT,
  mode TEXT NOT NULL DEFAULT 'canvas' CHECK (mode IN ('template', 'canvas')),
  committed INTEGER NOT NULL DEFAULT 0,
  session_only INTEGER NOT NULL DEFAULT 1,
  is_new INTEGER NOT NULL DEFAULT 1,
  payload_json TEXT,
  source_ref TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  committed_at DATETIME,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

INSERT INTO artifacts_new (
  id, run_id, session_id, atype, label, step_origin, mode, committed, session_only, is_new,
  payload_json, source_ref, created_at, committed_at
)
SELECT
  id, run_id, session_id, atype, label, step_origin, mode, committed, session_only, is_new,
  payload_json, source_ref, created_at, committed_at
FROM artifacts;

DROP TABLE artifacts;
ALTER TABLE artifacts_new RENAME TO artifacts;

CREATE INDEX IF NOT EXISTS idx_artifacts_run ON artifacts (run_id);
CREATE INDEX IF NOT EXISTS idx_artifacts_run_committed ON artifacts (run_id, committed);

-- An index takes every NULL for a different one, so idea specs without an idea count as the same.
CREATE UNIQUE INDEX idx_artifacts_one_per_atype
  ON artifacts (run_id, atype) WHERE atype <> 'idea-spec';
CREATE UNIQUE INDEX idx_artifacts_idea_spec_per_source
  ON artifacts (run_id, atype, COALESCE(source_ref, '')) WHERE atype = 'idea-spec';

PRAGMA foreign_keys=ON;
