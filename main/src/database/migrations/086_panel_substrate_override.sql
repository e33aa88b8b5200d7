-- The substrate of a single panel. NULL follows the session.
ALTER TABLE tool_panels ADD COLUMN substrate TEXT CHECK (substrate IN ('sdk', 'interactive'));
