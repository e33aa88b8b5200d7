-- The user's comments on a run's documents, and the batches in which they are sent for revision.
-- A document is named by its run, its type and the idea that owns it. round counts from 1 for each.
CREATE TABLE IF NOT EXISTS feedback_batches (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  run_id TEXT NOT NULL,
  atype TEXT NOT NULL CHECK (atype IN ('idea-spec', 'arch-design')),
  source_ref TEXT NOT NULL,
  round INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'applied', 'failed')),
  error TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  applied_at DATETIME,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_feedback_batches_doc
  ON feedback_batches (run_id, atype, source_ref);

-- The anchor holds a quoted excerpt, because the document is written anew in every round.
CREATE TABLE IF NOT EXISTS feedback_comments (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL,
  run_id TEXT NOT NULL,
  atype TEXT NOT NULL CHECK (atype IN ('idea-spec', 'arch-design')),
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

CREATE INDEX IF NOT EXISTS idx_feedback_comments_doc
  ON feedback_comments (run_id, atype, source_ref, status);
