-- replay: never
-- Gives a session's chat a run of its own, apart from run_id, which names the latest workflow run.
-- So far a quick session kept its chat run in run_id. A session without one gets it with its next turn.
ALTER TABLE sessions ADD COLUMN chat_run_id TEXT;

UPDATE sessions SET chat_run_id = run_id
WHERE run_id IN (
  SELECT workflow_runs.id FROM workflow_runs
  JOIN workflows ON workflows.id = workflow_runs.workflow_id
  WHERE workflows.name = '__quick__'
);
