-- How far each part of an idea's plan has come. A part without a row is judged by what exists of it.
-- The idea is named without a foreign key, so whoever deletes an idea deletes its rows here.
CREATE TABLE IF NOT EXISTS idea_components (
  idea_id TEXT NOT NULL,
  project_id INTEGER NOT NULL,
  component TEXT NOT NULL
    CHECK (component IN ('idea-spec', 'prototype', 'architecture', 'epics', 'stories')),
  state TEXT NOT NULL CHECK (state IN ('complete', 'incomplete', 'skipped')),
  source TEXT NOT NULL,
  source_run_id TEXT,
  source_session_id TEXT,
  built_against_version INTEGER,
  stale_at TEXT,
  stale_reason TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (idea_id, component)
);
