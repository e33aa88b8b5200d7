-- How an evaluation came about: NULL for the automatic one before the human review, 'adhoc' for one
-- that an agent asked for and may ask for again.
ALTER TABLE run_evals ADD COLUMN origin TEXT;
