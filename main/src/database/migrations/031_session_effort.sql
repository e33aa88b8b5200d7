-- Remembers the reasoning effort chosen when a session was started. NULL means none was.
ALTER TABLE sessions ADD COLUMN effort TEXT;
