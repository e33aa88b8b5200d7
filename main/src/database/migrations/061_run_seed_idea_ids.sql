-- Every idea that a planner run was seeded with, as a JSON array. NULL when there was one at most,
-- which seed_idea_id holds. With several ideas seed_idea_id keeps the first.
ALTER TABLE workflow_runs ADD COLUMN seed_idea_ids TEXT;
