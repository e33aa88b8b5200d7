-- Links a run to the idea it was launched with. The idea may go while the run stays, hence no foreign key.
ALTER TABLE workflow_runs ADD COLUMN seed_idea_id TEXT;
