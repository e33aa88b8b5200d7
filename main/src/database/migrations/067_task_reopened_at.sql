-- When a finished task was last opened again. Runs created before that instant no longer decide
-- its stage, or a merged run of an earlier sprint would send the task straight back to "Done".
ALTER TABLE tasks ADD COLUMN reopened_at TEXT;
