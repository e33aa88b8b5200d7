-- The agent provider that a session starts its agents on.
ALTER TABLE sessions ADD COLUMN agent_provider TEXT NOT NULL DEFAULT 'claude'
  CHECK (agent_provider IN ('claude', 'codex'));
