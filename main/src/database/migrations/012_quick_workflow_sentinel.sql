-- replay: never
-- Quick sessions are marked as such, and each project gets the workflow that their runs hang on. A second
-- run would mark every session without a run again.
ALTER TABLE sessions ADD COLUMN is_quick BOOLEAN DEFAULT 0;

UPDATE sessions SET is_quick = 1 WHERE run_id IS NULL AND COALESCE(is_main_repo, 0) = 0;

INSERT OR IGNORE INTO workflows (id, project_id, name, spec_json, permission_mode, created_at)
SELECT 'wf-' || id || '-__quick__', id, '__quick__', '{}', 'default', CURRENT_TIMESTAMP
FROM projects;
