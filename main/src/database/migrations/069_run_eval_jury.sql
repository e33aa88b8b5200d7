-- Which judge filled each seat of an evaluation's jury, as a JSON array. NULL marks an evaluation
-- from the time of the single judge, not a jury with absent members.
ALTER TABLE run_evals ADD COLUMN jury_json TEXT;
