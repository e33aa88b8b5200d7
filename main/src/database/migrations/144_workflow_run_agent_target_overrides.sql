-- What the user changed about the agents of this one run: their provider, runtime or model.
ALTER TABLE workflow_runs ADD COLUMN agent_target_overrides_json TEXT;
