-- The newest event of the run when a question was answered. An agent that has said nothing since has not heard the answer.
ALTER TABLE questions ADD COLUMN after_event INTEGER;
