-- The tables that the numbered migrations build on. Every start runs this file, on old databases too,
-- so a statement here must do nothing where its table already stands: no new columns, no data.
-- It is cut at every semicolon, in comments and texts as well.
CREATE TABLE IF NOT EXISTS projects (
  -- Runs, counters and verification records keep project ids without a foreign key. A reused id would inherit them.
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  path TEXT NOT NULL UNIQUE,
  system_prompt TEXT,
  run_script TEXT,
  build_script TEXT,
  default_permission_mode TEXT,
  open_ide_command TEXT,
  worktree_folder TEXT,
  display_order INTEGER,
  active BOOLEAN NOT NULL DEFAULT 0,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS folders (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  parent_folder_id TEXT REFERENCES folders(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  display_order INTEGER NOT NULL DEFAULT 0,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE INDEX IF NOT EXISTS idx_folders_project_id ON folders(project_id);

CREATE TABLE IF NOT EXISTS sessions (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  initial_prompt TEXT NOT NULL,
  worktree_name TEXT NOT NULL,
  worktree_path TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  status_message TEXT,
  project_id INTEGER REFERENCES projects(id) ON DELETE CASCADE,
  folder_id TEXT REFERENCES folders(id) ON DELETE SET NULL,
  permission_mode TEXT,
  is_main_repo BOOLEAN DEFAULT 0,
  archived BOOLEAN DEFAULT 0,
  is_favorite BOOLEAN DEFAULT 0,
  display_order INTEGER,
  tool_type TEXT,
  base_commit TEXT,
  base_branch TEXT,
  claude_session_id TEXT,
  skip_continue_next BOOLEAN,
  exit_code INTEGER,
  last_viewed_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS session_outputs (
  -- Readers remember the last id they saw, so an id is never given twice.
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  type TEXT NOT NULL,
  data TEXT NOT NULL,
  timestamp DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE INDEX IF NOT EXISTS idx_session_outputs_session_time ON session_outputs(session_id, timestamp, id);

CREATE INDEX IF NOT EXISTS idx_session_outputs_session_type ON session_outputs(session_id, type, id);

CREATE TABLE IF NOT EXISTS conversation_messages (
  -- Summaries remember the last id they cover.
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  message_type TEXT NOT NULL,
  content TEXT NOT NULL,
  timestamp DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS prompt_markers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  prompt_text TEXT NOT NULL,
  output_index INTEGER NOT NULL,
  output_line INTEGER,
  timestamp DATETIME DEFAULT CURRENT_TIMESTAMP,
  completion_timestamp DATETIME
);

CREATE INDEX IF NOT EXISTS idx_prompt_markers_session_id ON prompt_markers(session_id);

CREATE TABLE IF NOT EXISTS execution_diffs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  prompt_marker_id INTEGER,
  execution_sequence INTEGER NOT NULL,
  git_diff TEXT,
  files_changed TEXT,
  stats_additions INTEGER DEFAULT 0,
  stats_deletions INTEGER DEFAULT 0,
  stats_files_changed INTEGER DEFAULT 0,
  before_commit_hash TEXT,
  after_commit_hash TEXT,
  commit_message TEXT,
  timestamp DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE INDEX IF NOT EXISTS idx_execution_diffs_session_id ON execution_diffs(session_id, execution_sequence);

CREATE TABLE IF NOT EXISTS user_preferences (
  key TEXT PRIMARY KEY NOT NULL,
  value TEXT,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS ui_state (
  key TEXT PRIMARY KEY NOT NULL,
  value TEXT NOT NULL,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS workflows (
  id TEXT PRIMARY KEY,
  -- Null for a workflow that belongs to every project.
  project_id INTEGER REFERENCES projects(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  spec_json TEXT NOT NULL DEFAULT '{}',
  workflow_path TEXT,
  permission_mode TEXT NOT NULL DEFAULT 'default',
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS workflow_runs (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES workflows(id) ON DELETE CASCADE,
  project_id INTEGER NOT NULL,
  status TEXT NOT NULL DEFAULT 'queued' CHECK (status IN (
    'queued', 'starting', 'running', 'awaiting_review', 'stuck', 'completed', 'failed', 'canceled'
  )),
  permission_mode_snapshot TEXT NOT NULL DEFAULT 'default',
  worktree_path TEXT,
  branch_name TEXT,
  policy_json TEXT,
  stuck_at DATETIME,
  stuck_reason TEXT,
  error_message TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  started_at DATETIME,
  ended_at DATETIME
);
