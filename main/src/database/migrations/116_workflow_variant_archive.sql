-- An archived variant is hidden from the list and can be restored.
ALTER TABLE workflow_variants ADD COLUMN archived_at TEXT;
