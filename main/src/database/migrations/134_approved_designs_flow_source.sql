-- A design can also be approved within a run. It then has neither a hand-off nor a design session.
-- The two columns come first, so that a second run of this file copies what they hold by then.
ALTER TABLE approved_designs ADD COLUMN source TEXT NOT NULL DEFAULT 'design-mode';
ALTER TABLE approved_designs ADD COLUMN source_run_id TEXT;

PRAGMA foreign_keys=OFF;

CREATE TABLE approved_designs_new (
  id TEXT PRIMARY KEY,
  idea_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  handoff_id TEXT,
  session_id TEXT,
  draft_revision INTEGER NOT NULL,
  prototype_artifact_id TEXT NOT NULL,
  prototype_revision INTEGER NOT NULL,
  snapshot_path TEXT NOT NULL,
  approved_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  superseded_at DATETIME,
  source TEXT NOT NULL DEFAULT 'design-mode',
  source_run_id TEXT
);

INSERT INTO approved_designs_new (
  id, idea_id, project_id, handoff_id, session_id, draft_revision, prototype_artifact_id,
  prototype_revision, snapshot_path, approved_at, superseded_at, source, source_run_id
)
SELECT
  id, idea_id, project_id, handoff_id, session_id, draft_revision, prototype_artifact_id,
  prototype_revision, snapshot_path, approved_at, superseded_at, source, source_run_id
FROM approved_designs ORDER BY rowid;

DROP TABLE approved_designs;
ALTER TABLE approved_designs_new RENAME TO approved_designs;

CREATE INDEX IF NOT EXISTS idx_approved_designs_idea ON approved_designs (idea_id);

-- An idea has one current design. Where there are several, the newest stays. The times come in two
-- forms, which only compare as dates.
UPDATE approved_designs SET superseded_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now')
WHERE superseded_at IS NULL AND id <> (
  SELECT newest.id FROM approved_designs AS newest
  WHERE newest.idea_id = approved_designs.idea_id AND newest.superseded_at IS NULL
  ORDER BY julianday(newest.approved_at) DESC, newest.rowid DESC
  LIMIT 1
);

CREATE UNIQUE INDEX IF NOT EXISTS idx_approved_designs_current
  ON approved_designs (idea_id) WHERE superseded_at IS NULL;

PRAGMA foreign_keys=ON;
