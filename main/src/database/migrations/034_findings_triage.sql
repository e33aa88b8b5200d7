-- Lets a person sort findings: give them a priority, stage them (staged_at is also their order), and
-- select some for a run that works them off.
ALTER TABLE review_items ADD COLUMN priority TEXT CHECK (priority IN ('P0', 'P1', 'P2'));
ALTER TABLE review_items ADD COLUMN staged_at DATETIME;
ALTER TABLE review_items ADD COLUMN selected INTEGER NOT NULL DEFAULT 0 CHECK (selected IN (0, 1));

-- A JSON list of the findings that such a run was launched with.
ALTER TABLE workflow_runs ADD COLUMN seed_finding_ids TEXT;

CREATE INDEX IF NOT EXISTS idx_review_items_project_staged ON review_items (project_id, staged_at);
CREATE INDEX IF NOT EXISTS idx_review_items_project_selected ON review_items (project_id, selected);
