-- The workflow run that a session belongs to. Quick sessions have none.
ALTER TABLE sessions ADD COLUMN run_id TEXT;
