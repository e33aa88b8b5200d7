-- The model an agent is pinned to, for any provider but Claude. codex_model, which it succeeds, is
-- still written with the same value, and read where this one is null.
ALTER TABLE agent_overrides ADD COLUMN provider_model TEXT;
