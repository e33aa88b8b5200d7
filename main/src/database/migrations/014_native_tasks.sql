-- replay: never
-- Gives every project a backlog: a board with ordered stages, and the items that move across it.
-- Later files remove some of these stages and tables again, so a second run would bring them back.

CREATE TABLE IF NOT EXISTS boards (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  kind TEXT NOT NULL DEFAULT 'default' CHECK (kind IN ('default', 'custom')),
  is_default BOOLEAN NOT NULL DEFAULT 0,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (project_id, name)
);
CREATE INDEX IF NOT EXISTS idx_boards_project_id ON boards (project_id);

-- Users and agents put items into asserted stages. Derived ones follow from the state of runs.
CREATE TABLE IF NOT EXISTS board_stages (
  id TEXT PRIMARY KEY,
  board_id TEXT NOT NULL REFERENCES boards(id) ON DELETE CASCADE,
  label TEXT NOT NULL,
  color_oklch TEXT NOT NULL,
  hint TEXT,
  position INTEGER NOT NULL,
  write_policy TEXT NOT NULL CHECK (write_policy IN ('asserted', 'derived')),
  is_terminal BOOLEAN NOT NULL DEFAULT 0,
  hidden_by_default BOOLEAN NOT NULL DEFAULT 0,
  UNIQUE (board_id, position)
);
CREATE INDEX IF NOT EXISTS idx_board_stages_board_id ON board_stages (board_id);

CREATE TABLE IF NOT EXISTS tasks (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  type TEXT NOT NULL CHECK (type IN ('idea', 'epic', 'task')),
  ref TEXT NOT NULL,
  parent_epic_id TEXT REFERENCES tasks(id) ON DELETE SET NULL,
  board_id TEXT NOT NULL REFERENCES boards(id) ON DELETE RESTRICT,
  stage_id TEXT NOT NULL REFERENCES board_stages(id) ON DELETE RESTRICT,
  -- The planning stage an item returns to when its execution is reverted.
  entry_stage_id TEXT,
  title TEXT NOT NULL,
  summary TEXT,
  priority TEXT NOT NULL DEFAULT 'P2' CHECK (priority IN ('P0', 'P1', 'P2')),
  repo TEXT,
  version INTEGER NOT NULL DEFAULT 1,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (project_id, ref)
);
CREATE INDEX IF NOT EXISTS idx_tasks_project_id ON tasks (project_id);
CREATE INDEX IF NOT EXISTS idx_tasks_board_stage ON tasks (board_id, stage_id);
CREATE INDEX IF NOT EXISTS idx_tasks_parent_epic_id ON tasks (parent_epic_id);

-- next_seq is the last number handed out, so that references such as IDEA-001 are never used twice.
CREATE TABLE IF NOT EXISTS task_ref_counters (
  project_id INTEGER NOT NULL,
  type TEXT NOT NULL,
  next_seq INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (project_id, type)
);

CREATE TABLE IF NOT EXISTS task_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  seq INTEGER NOT NULL,
  kind TEXT NOT NULL,
  actor TEXT NOT NULL,
  run_id TEXT REFERENCES workflow_runs(id) ON DELETE SET NULL,
  changes_json TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (task_id, seq)
);
CREATE INDEX IF NOT EXISTS idx_task_events_task_seq ON task_events (task_id, seq);
CREATE INDEX IF NOT EXISTS idx_task_events_run_id ON task_events (run_id);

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

-- The item a run works on, how the run closed, and what it started from.
ALTER TABLE workflow_runs ADD COLUMN task_id TEXT;
ALTER TABLE workflow_runs ADD COLUMN outcome TEXT;
ALTER TABLE workflow_runs ADD COLUMN base_branch TEXT;
ALTER TABLE workflow_runs ADD COLUMN base_sha TEXT;
ALTER TABLE workflow_runs ADD COLUMN steps_snapshot_json TEXT;
CREATE INDEX IF NOT EXISTS idx_workflow_runs_task_id ON workflow_runs (task_id);

INSERT OR IGNORE INTO boards (id, project_id, name, kind, is_default)
SELECT 'board-' || id || '-default', id, 'Default board', 'default', 1 FROM projects;

WITH stages (position, label, color_oklch, hint, write_policy, is_terminal, hidden_by_default) AS (
  VALUES
    (1, 'Idea', 'oklch(0.58 0.15 262)', 'Raw input captured', 'asserted', 0, 0),
    (2, 'Research', 'oklch(0.58 0.15 284)', 'Optional · prior art', 'asserted', 0, 0),
    (3, 'Idea spec', 'oklch(0.58 0.15 306)', 'Spec drafted', 'asserted', 0, 0),
    (4, 'Epics extracted', 'oklch(0.58 0.16 330)', 'Grouped into epics', 'asserted', 0, 0),
    (5, 'Tasks extracted', 'oklch(0.59 0.16 354)', 'Tasks written', 'asserted', 0, 0),
    (6, 'Ready for development', 'oklch(0.64 0.15 28)', 'Approved · queued', 'asserted', 0, 0),
    (7, 'In development', 'oklch(0.63 0.16 45)', 'Executor verifier loop', 'derived', 0, 0),
    (8, 'Ready to merge', 'oklch(0.64 0.13 120)', 'Checks green · awaiting merge', 'derived', 0, 0),
    (9, 'Done', 'oklch(0.56 0.13 152)', 'Merged & archived', 'asserted', 1, 0),
    (10, 'Won''t do', 'oklch(0.55 0.02 30)', 'Decided not to pursue', 'asserted', 1, 1),
    (11, 'Archived', 'oklch(0.50 0.01 0)', 'Parked / cleaned up', 'asserted', 1, 1)
)
INSERT OR IGNORE INTO board_stages
  (id, board_id, position, label, color_oklch, hint, write_policy, is_terminal, hidden_by_default)
SELECT 'stage-' || boards.id || '-' || stages.position, boards.id, stages.* FROM boards, stages;
