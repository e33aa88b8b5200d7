-- Switches MCP servers off and plugins on for one session: two JSON lists, read at every turn.
ALTER TABLE sessions ADD COLUMN disabled_mcp_servers_json TEXT NOT NULL DEFAULT '[]';
ALTER TABLE sessions ADD COLUMN enabled_plugins_json TEXT NOT NULL DEFAULT '[]';
