-- When the assistant last opened with an overview by itself, in epoch milliseconds. Kept here so
-- that a restart does not bring the next one forward.
ALTER TABLE agent_threads ADD COLUMN last_digest_at INTEGER;
