-- Lets a writer replace an event that it first stored in part: one key keeps one row.
-- Events without a key are never replaced.
ALTER TABLE raw_events ADD COLUMN dedup_key TEXT;
CREATE UNIQUE INDEX idx_raw_events_dedup ON raw_events (dedup_key) WHERE dedup_key IS NOT NULL;
