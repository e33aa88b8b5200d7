-- Links a run to the session that hosts it. One session hosts many runs over its life, so the link
-- sits on the run. The session may go while the run stays, hence no foreign key.
ALTER TABLE workflow_runs ADD COLUMN session_id TEXT;
CREATE INDEX IF NOT EXISTS idx_workflow_runs_session_id ON workflow_runs (session_id);

-- Until now only the session named its run.
UPDATE workflow_runs SET session_id = sessions.id
FROM sessions
WHERE sessions.run_id = workflow_runs.id AND workflow_runs.session_id IS NULL;
