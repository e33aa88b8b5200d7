-- A session at rest has been so since its last activity. Busy ones stay null: those that a crash left
-- behind are stamped when the application next starts.
UPDATE sessions SET idle_since = updated_at
WHERE idle_since IS NULL AND status IN ('completed', 'stopped', 'failed');
