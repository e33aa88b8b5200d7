-- When the run of an experiment first reached its final review by a person.
ALTER TABLE workflow_runs ADD COLUMN gate_reached_at DATETIME;
