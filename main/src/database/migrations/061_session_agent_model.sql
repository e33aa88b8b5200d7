-- The model of a session in its provider's own terms. NULL leaves the choice to the runtime.
ALTER TABLE sessions ADD COLUMN agent_model TEXT;
