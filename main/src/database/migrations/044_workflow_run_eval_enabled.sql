-- Lets one run be graded (1) or left out (0) whatever the settings say. NULL follows the settings.
ALTER TABLE workflow_runs ADD COLUMN eval_enabled INTEGER;
