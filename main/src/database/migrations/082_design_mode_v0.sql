-- Design sessions: the idea a session designs, its drafts, and the approval of a design.
ALTER TABLE sessions ADD COLUMN design_idea_id TEXT;

-- Counts the changes to an artifact's content, so that an approval can tell what it approves.
ALTER TABLE artifacts ADD COLUMN revision INTEGER NOT NULL DEFAULT 1;

-- None of these tables has a foreign key: an approved design outlives the run that made it.
CREATE TABLE design_spec_drafts (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  idea_id TEXT NOT NULL,
  draft_revision INTEGER NOT NULL,
  spec_markdown TEXT NOT NULL,
  bound_artifact_id TEXT,
  bound_artifact_revision INTEGER,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (session_id, draft_revision)
);

-- The state is written before each step of an approval, so that a restart can carry on from it.
CREATE TABLE design_handoffs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  idea_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  draft_revision INTEGER NOT NULL,
  prototype_artifact_id TEXT NOT NULL,
  prototype_revision INTEGER NOT NULL,
  expected_idea_version INTEGER NOT NULL,
  state TEXT NOT NULL DEFAULT 'intent' CHECK (state IN (
    'intent', 'snapshotted', 'folded', 'complete', 'superseded', 'failed'
  )),
  error TEXT,
  snapshot_path TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE INDEX idx_design_handoffs_session ON design_handoffs (session_id);
CREATE INDEX idx_design_handoffs_state ON design_handoffs (state);

-- An idea's current design is its row without superseded_at.
CREATE TABLE approved_designs (
  id TEXT PRIMARY KEY,
  idea_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  handoff_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  draft_revision INTEGER NOT NULL,
  prototype_artifact_id TEXT NOT NULL,
  prototype_revision INTEGER NOT NULL,
  snapshot_path TEXT NOT NULL,
  approved_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  superseded_at DATETIME
);

CREATE INDEX idx_approved_designs_idea ON approved_designs (idea_id);
