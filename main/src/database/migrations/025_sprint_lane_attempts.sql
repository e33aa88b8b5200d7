-- Counts how often a lane's task was implemented. 0 is the first pass.
ALTER TABLE sprint_batch_tasks ADD COLUMN attempts INTEGER NOT NULL DEFAULT 0;
