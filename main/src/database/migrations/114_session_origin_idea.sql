-- The idea that a session was started from.
ALTER TABLE sessions ADD COLUMN origin_idea_id TEXT;
