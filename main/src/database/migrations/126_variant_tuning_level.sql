-- replay: never
-- Variants compete only within one tuning level of their workflow, and so do the rotations over them.
ALTER TABLE workflow_variants ADD COLUMN tuning_level TEXT;
ALTER TABLE experiments ADD COLUMN tuning_level TEXT;

-- Only the workflows that ship with the application have levels. A variant of any other one would leave
-- its rotation if it were given a level.
UPDATE workflow_variants SET tuning_level = (
  SELECT workflows.tuning_level FROM workflows
  WHERE workflows.id = workflow_variants.workflow_id
    AND workflows.name IN ('planner', 'sprint', 'compound', 'ship', 'verify-setup', 'launch')
);
