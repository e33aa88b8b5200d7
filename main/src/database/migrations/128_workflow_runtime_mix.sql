-- Which provider runs which steps: 'claude', 'codex', 'claude-primary' or 'codex-primary'. Only the
-- workflows that ship with the application have a mix, and one that never chose runs as 'claude'.
ALTER TABLE workflows ADD COLUMN runtime_mix TEXT;
ALTER TABLE workflow_runs ADD COLUMN runtime_mix TEXT;
