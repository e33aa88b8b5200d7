-- Takes comments on prototypes too. Their batches go to a live design session, which may be away or
-- lost, so a batch keeps its place on the way there: queued, dispatching, dispatched, then applied,
-- failed or blocked. Documents keep their shorter way from pending to applied or failed.
-- These columns come first, so that the copy below also keeps their values in a second run.
ALTER TABLE feedback_batches ADD COLUMN session_id TEXT;
ALTER TABLE feedback_batches ADD COLUMN current_attempt_id TEXT;
ALTER TABLE feedback_batches ADD COLUMN attempt_count INTEGER NOT NULL DEFAULT 0;
ALTER TABLE feedback_batches ADD COLUMN blocked_reason TEXT;
ALTER TABLE feedback_batches ADD COLUMN dispatched_at DATETIME;
ALTER TABLE feedback_batches ADD COLUMN applied_prototype_revision INTEGER;

PRAGMA foreign_keys=OFF;

CREATE TABLE feedback_batches_new (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  run_id TEXT NOT NULL,
  atype TEXT NOT NULL
    CHECK (atype IN ('idea-spec', 'arch-design', 'ui-prototype', 'interactive-prototype')),
  source_ref TEXT NOT NULL,
  round INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN (
    'pending', 'applied', 'failed', 'queued', 'dispatching', 'dispatched', 'blocked'
  )),
  error TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  applied_at DATETIME,
  session_id TEXT,
  current_attempt_id TEXT,
  attempt_count INTEGER NOT NULL DEFAULT 0,
  blocked_reason TEXT,
  dispatched_at DATETIME,
  applied_prototype_revision INTEGER,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

INSERT INTO feedback_batches_new (
  id, project_id, run_id, atype, source_ref, round, status, error, created_at, applied_at,
  session_id, current_attempt_id, attempt_count, blocked_reason, dispatched_at,
  applied_prototype_revision
)
SELECT
  id, project_id, run_id, atype, source_ref, round, status, error, created_at, applied_at,
  session_id, current_attempt_id, attempt_count, blocked_reason, dispatched_at,
  applied_prototype_revision
FROM feedback_batches;

DROP TABLE feedback_batches;
ALTER TABLE feedback_batches_new RENAME TO feedback_batches;

CREATE INDEX IF NOT EXISTS idx_feedback_batches_doc
  ON feedback_batches (run_id, atype, source_ref);
-- What a start has to look at: batches that a crash left on their way.
CREATE INDEX IF NOT EXISTS idx_feedback_batches_inflight
  ON feedback_batches (status) WHERE status IN ('queued', 'dispatching', 'dispatched');

CREATE TABLE feedback_comments_new (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  run_id TEXT NOT NULL,
  atype TEXT NOT NULL
    CHECK (atype IN ('idea-spec', 'arch-design', 'ui-prototype', 'interactive-prototype')),
  source_ref TEXT NOT NULL,
  batch_id TEXT,
  anchor_json TEXT NOT NULL,
  body TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'sent', 'addressed')),
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  sent_at DATETIME,
  addressed_at DATETIME,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE,
  FOREIGN KEY (batch_id) REFERENCES feedback_batches(id) ON DELETE SET NULL
);

INSERT INTO feedback_comments_new (
  id, project_id, run_id, atype, source_ref, batch_id, anchor_json, body, status,
  created_at, updated_at, sent_at, addressed_at
)
SELECT
  id, project_id, run_id, atype, source_ref, batch_id, anchor_json, body, status,
  created_at, updated_at, sent_at, addressed_at
FROM feedback_comments;

DROP TABLE feedback_comments;
ALTER TABLE feedback_comments_new RENAME TO feedback_comments;

CREATE INDEX IF NOT EXISTS idx_feedback_comments_doc
  ON feedback_comments (run_id, atype, source_ref, status);

PRAGMA foreign_keys=ON;
