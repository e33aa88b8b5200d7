-- Grants an agent the tools of MCP servers: a JSON list of their names.
ALTER TABLE agent_overrides ADD COLUMN enabled_mcps_json TEXT NOT NULL DEFAULT '[]';
