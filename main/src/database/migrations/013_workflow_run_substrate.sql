-- How a run's agents are driven. Written once, at launch.
ALTER TABLE workflow_runs ADD COLUMN substrate TEXT NOT NULL DEFAULT 'sdk'
  CHECK (substrate IN ('sdk', 'interactive'));
