-- The text that a run was launched with, so that a restart can hand it on.
ALTER TABLE workflow_runs ADD COLUMN seed_prompt TEXT;
