-- The chat panel that an agent turn belongs to. The panels of a session share one run, and without
-- this a second panel would carry on the conversation of the first.
ALTER TABLE agent_invocations ADD COLUMN panel_id TEXT;
CREATE INDEX IF NOT EXISTS idx_agent_invocations_run_panel_latest
  ON agent_invocations (run_id, panel_id, id DESC);
