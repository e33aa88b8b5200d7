-- Archiving hides a workflow from the gallery. Its runs, revisions and statistics stay.
ALTER TABLE workflows ADD COLUMN archived_at TEXT;
