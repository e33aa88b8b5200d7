-- What an answer decides depends on the step at which it was given, and the run may be further by the next start.
ALTER TABLE questions ADD COLUMN step_id TEXT;

UPDATE questions SET step_id = (SELECT current_step_id FROM workflow_runs WHERE id = questions.run_id)
WHERE is_under_way = 1;
