-- Records the model chosen at launch. NULL and "auto" leave the choice to the agent's own default.
ALTER TABLE workflow_runs ADD COLUMN model TEXT;
