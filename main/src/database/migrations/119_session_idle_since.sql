-- Since when a session has been at rest. Null while it is busy.
ALTER TABLE sessions ADD COLUMN idle_since DATETIME;
