-- Lets a workflow's own definition, the baseline, take part in the weighted rotation of variants.
-- Unlike a variant it takes part from the start.
ALTER TABLE workflows ADD COLUMN baseline_in_rotation INTEGER NOT NULL DEFAULT 1;
ALTER TABLE workflows ADD COLUMN baseline_rotation_weight INTEGER NOT NULL DEFAULT 1;
