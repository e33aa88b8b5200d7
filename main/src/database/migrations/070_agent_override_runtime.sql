-- The runtime a reusable agent is pinned to, and its model when that is codex-sdk. NULL inherits.
ALTER TABLE agent_overrides ADD COLUMN runtime TEXT;
ALTER TABLE agent_overrides ADD COLUMN codex_model TEXT;
