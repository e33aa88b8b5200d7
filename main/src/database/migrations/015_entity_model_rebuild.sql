-- replay: never
-- Replaces the single item table by one table each for ideas, epics and tasks, and starts the backlog
-- empty. A second run would drop the backlog that has grown since.

-- Foreign keys stay on here: whatever refers to tasks goes first.
DROP TABLE IF EXISTS task_external_links;
DROP TABLE IF EXISTS task_files;
DROP TABLE IF EXISTS task_dependencies;
DROP TABLE IF EXISTS task_acceptance_criteria;
DROP TABLE IF EXISTS task_events;
DROP TABLE IF EXISTS tasks;

CREATE TABLE IF NOT EXISTS ideas (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  ref TEXT NOT NULL,
  title TEXT NOT NULL,
  summary TEXT,
  body TEXT,
  scope TEXT CHECK (scope IN ('small', 'large')),
  priority TEXT NOT NULL DEFAULT 'P2' CHECK (priority IN ('P0', 'P1', 'P2')),
  repo TEXT,
  board_id TEXT NOT NULL REFERENCES boards(id) ON DELETE RESTRICT,
  stage_id TEXT NOT NULL REFERENCES board_stages(id) ON DELETE RESTRICT,
  version INTEGER NOT NULL DEFAULT 1,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (project_id, ref)
);
CREATE INDEX IF NOT EXISTS idx_ideas_project_id ON ideas (project_id);
CREATE INDEX IF NOT EXISTS idx_ideas_board_stage ON ideas (board_id, stage_id);

CREATE TABLE IF NOT EXISTS epics (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  ref TEXT NOT NULL,
  title TEXT NOT NULL,
  summary TEXT,
  body TEXT,
  priority TEXT NOT NULL DEFAULT 'P2' CHECK (priority IN ('P0', 'P1', 'P2')),
  repo TEXT,
  board_id TEXT NOT NULL REFERENCES boards(id) ON DELETE RESTRICT,
  stage_id TEXT NOT NULL REFERENCES board_stages(id) ON DELETE RESTRICT,
  originating_idea_id TEXT REFERENCES ideas(id) ON DELETE SET NULL,
  version INTEGER NOT NULL DEFAULT 1,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (project_id, ref)
);
CREATE INDEX IF NOT EXISTS idx_epics_project_id ON epics (project_id);
CREATE INDEX IF NOT EXISTS idx_epics_board_stage ON epics (board_id, stage_id);
CREATE INDEX IF NOT EXISTS idx_epics_originating_idea_id ON epics (originating_idea_id);

CREATE TABLE IF NOT EXISTS tasks (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  ref TEXT NOT NULL,
  title TEXT NOT NULL,
  summary TEXT,
  body TEXT,
  priority TEXT NOT NULL DEFAULT 'P2' CHECK (priority IN ('P0', 'P1', 'P2')),
  repo TEXT,
  board_id TEXT NOT NULL REFERENCES boards(id) ON DELETE RESTRICT,
  stage_id TEXT NOT NULL REFERENCES board_stages(id) ON DELETE RESTRICT,
  -- The planning stage a task returns to when its execution is reverted.
  entry_stage_id TEXT,
  parent_epic_id TEXT REFERENCES epics(id) ON DELETE SET NULL,
  -- Set when a small idea became tasks without an epic between them.
  originating_idea_id TEXT REFERENCES ideas(id) ON DELETE SET NULL,
  version INTEGER NOT NULL DEFAULT 1,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (project_id, ref)
);
CREATE INDEX IF NOT EXISTS idx_tasks_project_id ON tasks (project_id);
CREATE INDEX IF NOT EXISTS idx_tasks_board_stage ON tasks (board_id, stage_id);
CREATE INDEX IF NOT EXISTS idx_tasks_parent_epic_id ON tasks (parent_epic_id);
CREATE INDEX IF NOT EXISTS idx_tasks_originating_idea_id ON tasks (originating_idea_id);

-- The history outlives its entity, so entity_id is no foreign key.
CREATE TABLE IF NOT EXISTS entity_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entity_type TEXT NOT NULL CHECK (entity_type IN ('idea', 'epic', 'task', 'review_item')),
  entity_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  kind TEXT NOT NULL,
  actor TEXT NOT NULL,
  run_id TEXT REFERENCES workflow_runs(id) ON DELETE SET NULL,
  changes_json TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (entity_type, entity_id, seq)
);
CREATE INDEX IF NOT EXISTS idx_entity_events_entity ON entity_events (entity_type, entity_id);
CREATE INDEX IF NOT EXISTS idx_entity_events_run_id ON entity_events (run_id);

CREATE TABLE IF NOT EXISTS task_acceptance_criteria (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  criterion TEXT NOT NULL,
  completed BOOLEAN NOT NULL DEFAULT 0,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);
CREATE INDEX IF NOT EXISTS idx_task_acceptance_criteria_task_id ON task_acceptance_criteria (task_id);

CREATE TABLE IF NOT EXISTS task_dependencies (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  depends_on_task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  kind TEXT NOT NULL DEFAULT 'blocking' CHECK (kind IN ('blocking', 'related')),
  UNIQUE (task_id, depends_on_task_id)
);
CREATE INDEX IF NOT EXISTS idx_task_dependencies_task_id ON task_dependencies (task_id);

CREATE TABLE IF NOT EXISTS task_files (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  file_path TEXT NOT NULL,
  ownership TEXT NOT NULL DEFAULT 'readonly' CHECK (ownership IN ('owned', 'readonly'))
);
CREATE INDEX IF NOT EXISTS idx_task_files_task_id ON task_files (task_id);

CREATE TABLE IF NOT EXISTS task_external_links (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  provider TEXT NOT NULL,
  external_id TEXT,
  external_url TEXT,
  synced_cursor TEXT,
  baseline_json TEXT,
  UNIQUE (task_id, provider)
);
CREATE INDEX IF NOT EXISTS idx_task_external_links_task_id ON task_external_links (task_id);

INSERT OR IGNORE INTO boards (id, project_id, name, kind, is_default)
SELECT 'board-' || id || '-default', id, 'Default board', 'default', 1 FROM projects;

INSERT OR IGNORE INTO board_stages
  (id, board_id, position, label, color_oklch, hint, write_policy, is_terminal, hidden_by_default)
SELECT
  'stage-' || id || '-12', id, 12, 'Decomposed', 'oklch(0.52 0.04 300)',
  'Idea retired · children carry the flow', 'asserted', 1, 0
FROM boards;

-- Counters that exist keep their number, so no reference is given out again.
INSERT OR IGNORE INTO task_ref_counters (project_id, type, next_seq)
SELECT projects.id, types.column1, 0 FROM projects, (VALUES ('idea'), ('epic'), ('task')) AS types;
