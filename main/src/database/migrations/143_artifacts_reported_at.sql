-- When an artifact was last reported. For older ones the best answer is when they were made.
ALTER TABLE artifacts ADD COLUMN reported_at TEXT;

UPDATE artifacts SET reported_at = created_at WHERE reported_at IS NULL;
