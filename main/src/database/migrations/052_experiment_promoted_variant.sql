-- The verdict on the workflow variant, which is separate from the choice of an arm's output.
-- '__baseline__' stands for the workflow's own definition. All three stay NULL without a verdict.
ALTER TABLE experiments ADD COLUMN promoted_variant_id TEXT;
ALTER TABLE experiments ADD COLUMN promoted_arm TEXT CHECK (promoted_arm IN ('A', 'B'));
ALTER TABLE experiments ADD COLUMN promoted_at TEXT;
