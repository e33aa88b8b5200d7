-- The agent provider stamped on a run at its launch.
ALTER TABLE workflow_runs ADD COLUMN agent_provider TEXT NOT NULL DEFAULT 'claude'
  CHECK (agent_provider IN ('claude', 'codex'));
