-- How the quick session of an experiment's arm was started, so that a second run of the experiment
-- starts it the same way. An arm that is a stored variant has no row.
CREATE TABLE IF NOT EXISTS experiment_quick_configs (
  experiment_id TEXT NOT NULL,
  arm TEXT NOT NULL CHECK (arm IN ('A', 'B')),
  config_json TEXT NOT NULL,
  PRIMARY KEY (experiment_id, arm)
);
