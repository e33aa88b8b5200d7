-- From the opening of a gate until its run has acted on the answer. Whatever ends in between, nobody is asked twice.
ALTER TABLE review_items ADD COLUMN is_unheard INTEGER NOT NULL DEFAULT 0;

UPDATE review_items SET is_unheard = 1
WHERE source LIKE 'gate:human-step:%' AND (status = 'pending' OR (status = 'resolved' AND EXISTS (
  SELECT 1 FROM step_results step
  WHERE step.run_id = review_items.run_id AND step.outcome = 'canceled'
    AND 'gate:human-step:' || step.step_id = review_items.source)));
