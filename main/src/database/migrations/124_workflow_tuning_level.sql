-- replay: never
-- How much effort a workflow's runs take: 'efficient', 'standard', 'thorough', or 'custom' where the
-- workflow carries a definition of its own. A run keeps the level it was created with, null for none.
ALTER TABLE workflows ADD COLUMN tuning_level TEXT NOT NULL DEFAULT 'standard';
ALTER TABLE workflow_runs ADD COLUMN tuning_level TEXT;

UPDATE workflows SET tuning_level = 'custom'
WHERE trim(spec_json, char(9, 10, 13, 32)) NOT IN ('', '{}');
