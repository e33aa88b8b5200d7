-- replay: never
-- Shares the built-in workflows between projects: one global row each (project_id NULL) in place of a
-- copy per project. Edited copies stay with their project.
-- A second run would drop every column that later files add to workflows.
PRAGMA foreign_keys=OFF;

CREATE TABLE workflows_new (
  id TEXT PRIMARY KEY,
  project_id INTEGER REFERENCES projects(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  spec_json TEXT NOT NULL DEFAULT '{}',
  workflow_path TEXT,
  permission_mode TEXT NOT NULL DEFAULT 'default',
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

INSERT INTO workflows_new (id, project_id, name, spec_json, workflow_path, permission_mode, created_at)
SELECT id, project_id, name, spec_json, workflow_path, permission_mode, created_at FROM workflows;

DROP TABLE workflows;
ALTER TABLE workflows_new RENAME TO workflows;

CREATE INDEX IF NOT EXISTS idx_workflows_project_id ON workflows (project_id);

-- The copies agree on path and permission mode, so any of them will do.
INSERT OR IGNORE INTO workflows (id, project_id, name, spec_json, workflow_path, permission_mode)
SELECT 'wf-global-' || name, NULL, name, '{}', workflow_path, permission_mode
FROM workflows WHERE name IN ('planner', 'sprint', 'compound')
GROUP BY name;

CREATE TEMP TABLE unedited_copies AS
SELECT id, 'wf-global-' || name AS global_id FROM workflows
WHERE project_id IS NOT NULL AND name IN ('planner', 'sprint', 'compound') AND spec_json = '{}';

UPDATE workflow_runs SET workflow_id = global_id
FROM unedited_copies WHERE unedited_copies.id = workflow_id;

-- Copies of several projects share a text. One revision of it moves, the others go with their copy.
UPDATE OR IGNORE workflow_revisions SET workflow_id = global_id
FROM unedited_copies WHERE unedited_copies.id = workflow_id;

DELETE FROM workflow_revisions WHERE workflow_id IN (SELECT id FROM unedited_copies);
DELETE FROM workflows WHERE id IN (SELECT id FROM unedited_copies);
DROP TABLE unedited_copies;

PRAGMA foreign_keys=ON;
