-- Brings back findings that were dismissed only because their session was archived, although the run
-- had delivered its work. They are what a later run should be offered.
UPDATE review_items SET status = 'pending', resolved_by = NULL, resolution = NULL
WHERE kind = 'finding'
  AND status = 'dismissed'
  AND resolved_by = 'user'
  AND resolution = 'session dismissed'
  AND run_id IN (SELECT id FROM workflow_runs WHERE outcome IN ('merged', 'pr_open', 'completed'));
