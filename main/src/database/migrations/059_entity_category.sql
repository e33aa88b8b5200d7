-- Sorts backlog entities into features, bugs and chores.
ALTER TABLE ideas ADD COLUMN category TEXT NOT NULL DEFAULT 'feature'
  CHECK (category IN ('feature', 'bug', 'chore'));
ALTER TABLE epics ADD COLUMN category TEXT NOT NULL DEFAULT 'feature'
  CHECK (category IN ('feature', 'bug', 'chore'));
ALTER TABLE tasks ADD COLUMN category TEXT NOT NULL DEFAULT 'feature'
  CHECK (category IN ('feature', 'bug', 'chore'));
