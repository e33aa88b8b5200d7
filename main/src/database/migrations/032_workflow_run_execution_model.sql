-- Records who walks a run's steps: an orchestrating agent or the application itself.
ALTER TABLE workflow_runs ADD COLUMN execution_model TEXT NOT NULL DEFAULT 'orchestrated'
  CHECK (execution_model IN ('orchestrated', 'programmatic'));
