-- The provider and runtime that a variant pins. NULL leaves them to the launch.
ALTER TABLE workflow_variants ADD COLUMN agent_provider TEXT
  CHECK (agent_provider IN ('claude', 'codex'));
ALTER TABLE workflow_variants ADD COLUMN agent_runtime TEXT
  CHECK (agent_runtime IN ('claude-sdk', 'claude-interactive', 'codex-sdk'));
