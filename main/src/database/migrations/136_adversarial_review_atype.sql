-- replay: never
-- Admits the review that looks for reasons against a plan. A run has one at most.
PRAGMA foreign_keys=OFF;

CREATE TABLE artifacts_new (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL,
  session_id TEXT,
  atype TEXT NOT NULL CHECK (atype IN (
    'idea-spec', 'decomposed-stories', 'screenshots', 'ui-prototype', 'generic',
    'interactive-prototype', 'arch-design', 'compound-recommendations', 'approve-ideas',
    'approve-designs', 'eval-report', 'verify-runbook', 'project-brief', 'idea-summary',
    'adversarial-review'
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
  revision INTEGER NOT NULL DEFAULT 1,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

INSERT INTO artifacts_new (
  id, run_id, session_id, atype, label, step_origin, mode, committed, session_only, is_new,
  payload_json, source_ref, created_at, committed_at, revision
)
SELECT
  id, run_id, session_id, atype, label, step_origin, mode, committed, session_only, is_new,
  payload_json, source_ref, created_at, committed_at, revision
FROM artifacts;

DROP TABLE artifacts;
ALTER TABLE artifacts_new RENAME TO artifacts;

CREATE INDEX IF NOT EXISTS idx_artifacts_run ON artifacts (run_id);
CREATE INDEX IF NOT EXISTS idx_artifacts_run_committed ON artifacts (run_id, committed);

CREATE UNIQUE INDEX idx_artifacts_one_per_atype
  ON artifacts (run_id, atype) WHERE atype NOT IN ('idea-spec', 'arch-design');
CREATE UNIQUE INDEX idx_artifacts_per_source
  ON artifacts (run_id, atype, COALESCE(source_ref, '')) WHERE atype IN ('idea-spec', 'arch-design');

PRAGMA foreign_keys=ON;
