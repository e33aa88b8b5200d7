-- How finished a project's work should be. Null until somebody has said so.
ALTER TABLE projects ADD COLUMN solution_thoroughness TEXT
  CHECK (solution_thoroughness IN ('prototype', 'v1', 'production'));
