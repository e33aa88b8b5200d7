-- Gives a session its own agent permission mode. NULL follows the setting of the application.
ALTER TABLE sessions ADD COLUMN agent_permission_mode TEXT;
