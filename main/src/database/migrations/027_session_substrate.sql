-- Remembers whether a quick session runs through the SDK or in a terminal. NULL means the SDK.
ALTER TABLE sessions ADD COLUMN substrate TEXT;
