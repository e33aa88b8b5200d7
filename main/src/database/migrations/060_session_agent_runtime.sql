-- The agent runtime of a session. The list is wider than that of a workflow run, since a session
-- may also talk to Codex in its terminal.
ALTER TABLE sessions ADD COLUMN agent_runtime TEXT NOT NULL DEFAULT 'claude-sdk'
  CHECK (agent_runtime IN ('claude-sdk', 'claude-interactive', 'codex-sdk', 'codex-pty'));
