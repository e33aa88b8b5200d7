-- Lets a project edit the built-in agents and add its own. A row without a base is an own agent.
CREATE TABLE IF NOT EXISTS agent_overrides (
  id TEXT PRIMARY KEY,
  project_id INTEGER NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  agent_key TEXT NOT NULL,
  base_agent_key TEXT,
  name TEXT NOT NULL,
  role TEXT,
  description TEXT NOT NULL,
  system_prompt TEXT NOT NULL,
  tools_json TEXT NOT NULL,
  is_custom INTEGER NOT NULL DEFAULT 0,
  version INTEGER NOT NULL DEFAULT 1,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (project_id, agent_key)
);
CREATE INDEX IF NOT EXISTS idx_agent_overrides_project ON agent_overrides (project_id);
