-- Remembers the agent's conversation, so that a run nudged after a rest goes on where it was.
ALTER TABLE workflow_runs ADD COLUMN claude_session_id TEXT;
