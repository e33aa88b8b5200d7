-- Shows which step a lane's agent is on. NULL until it first reports.
ALTER TABLE sprint_batch_tasks ADD COLUMN current_step_id TEXT;
