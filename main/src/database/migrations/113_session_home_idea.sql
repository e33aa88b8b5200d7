-- The idea whose lasting home this session is.
ALTER TABLE sessions ADD COLUMN home_idea_id TEXT;
