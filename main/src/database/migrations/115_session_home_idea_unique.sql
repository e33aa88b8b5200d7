-- An idea has one home at a time. Archiving the home makes room for another.
CREATE UNIQUE INDEX IF NOT EXISTS idx_sessions_home_idea
  ON sessions (home_idea_id)
  WHERE home_idea_id IS NOT NULL AND (archived = 0 OR archived IS NULL);
