-- Whether a person must act on a review item. Items for the machine are records the orchestrator
-- works from. They never show in the inbox and never keep a run parked.
ALTER TABLE review_items ADD COLUMN audience TEXT NOT NULL DEFAULT 'human'
  CHECK (audience IN ('human', 'machine'));
CREATE INDEX IF NOT EXISTS idx_review_items_run_blocking_audience
  ON review_items (run_id, blocking, status, audience);
