-- Lets an agent use a model of its own. NULL follows the run.
ALTER TABLE agent_overrides ADD COLUMN model TEXT;
