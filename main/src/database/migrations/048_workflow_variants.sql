-- Keeps variants of a workflow to compare with one another, and marks each run with the one it used.
CREATE TABLE IF NOT EXISTS workflow_variants (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES workflows(id) ON DELETE CASCADE,
  label TEXT NOT NULL,
  spec_json TEXT NOT NULL DEFAULT '{}',
  agent_overrides_json TEXT,
  model TEXT,
  execution_model TEXT,
  -- How often rotation picks this variant, relative to the others.
  weight INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'draft',
  created_at TEXT NOT NULL DEFAULT (datetime('now')),
  updated_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_workflow_variants_wf_label ON workflow_variants (workflow_id, label);
CREATE INDEX IF NOT EXISTS idx_workflow_variants_wf_status ON workflow_variants (workflow_id, status);

-- The label is copied, so that a run can still be read after its variant was renamed or deleted.
ALTER TABLE workflow_runs ADD COLUMN experiment_id TEXT;
ALTER TABLE workflow_runs ADD COLUMN experiment_arm TEXT;
ALTER TABLE workflow_runs ADD COLUMN variant_id TEXT;
ALTER TABLE workflow_runs ADD COLUMN variant_label TEXT;
CREATE INDEX IF NOT EXISTS idx_workflow_runs_variant_id ON workflow_runs (variant_id);
