-- When a programmatic run was handed over to an orchestrating agent. execution_model then reads
-- 'orchestrated', and only this column still tells how the run was launched.
ALTER TABLE workflow_runs ADD COLUMN handed_over_at TEXT;
