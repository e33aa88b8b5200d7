-- Dashboard views that users and agents build. A view belongs to one page of the application.
CREATE TABLE IF NOT EXISTS custom_views (
  id TEXT PRIMARY KEY,
  surface TEXT NOT NULL,
  name TEXT NOT NULL,
  layout_json TEXT NOT NULL,
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE UNIQUE INDEX IF NOT EXISTS idx_custom_views_surface_name
  ON custom_views (surface, name COLLATE NOCASE);

-- A widget shows its published half. The draft belongs to the session that writes it.
CREATE TABLE IF NOT EXISTS custom_widgets (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  description TEXT,
  published_spec_json TEXT,
  draft_spec_json TEXT,
  authoring_session_id TEXT,
  revision INTEGER NOT NULL DEFAULT 1,
  thread_id TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

-- The assistant's proposals that came from a click in a widget. operation_id is the same for every
-- retry of one click.
CREATE TABLE IF NOT EXISTS widget_action_log (
  proposal_id TEXT PRIMARY KEY,
  operation_id TEXT NOT NULL UNIQUE,
  view_id TEXT NOT NULL,
  view_revision INTEGER NOT NULL,
  instance_id TEXT NOT NULL,
  action_id TEXT NOT NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (proposal_id) REFERENCES agent_proposals(id) ON DELETE CASCADE
);
