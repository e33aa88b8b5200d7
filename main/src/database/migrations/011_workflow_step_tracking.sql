-- The step that a live run is working on. Null while it works on none.
ALTER TABLE workflow_runs ADD COLUMN current_step_id TEXT;
