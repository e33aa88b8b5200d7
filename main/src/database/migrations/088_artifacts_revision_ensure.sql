-- Adds the revision of an artifact again where an earlier rebuild of the table has dropped it,
-- since the next rebuild copies it. Elsewhere the column exists and this is skipped.
ALTER TABLE artifacts ADD COLUMN revision INTEGER NOT NULL DEFAULT 1;
