-- replay: never
-- Rebuilds artifacts with "arch-design", the architecture section of an idea, among its types.
-- A second run would refuse the types that later files add.
PRAGMA foreign_keys=OFF;

CREATE TABLE artifacts_new (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  session_id TEXT,
  atype TEXT NOT NULL CHECK (atype IN (
    'idea-spec', 'decomposed-stories', 'screenshots', 'ui-prototype', 'generic', 'arch-design'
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
  UNIQUE (run_id, atype)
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

PRAGMA foreign_keys=ON;
