-- The agent runtime stamped on a run at its launch. A terminal cannot supply the structured events
-- that a run needs, so a Codex run always uses codex-sdk.
ALTER TABLE workflow_runs ADD COLUMN agent_runtime TEXT NOT NULL DEFAULT 'claude-sdk'
  CHECK (agent_runtime IN ('claude-sdk', 'claude-interactive', 'codex-sdk'));
