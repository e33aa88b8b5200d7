-- When the user closed a finished run from its summary. The left rail then no longer lists it.
ALTER TABLE workflow_runs ADD COLUMN rail_dismissed_at DATETIME;
