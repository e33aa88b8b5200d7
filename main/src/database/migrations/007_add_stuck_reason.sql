-- When the stuck detector found a run stuck, in Unix milliseconds. Its reason goes into stuck_reason.
ALTER TABLE workflow_runs ADD COLUMN stuck_detected_at INTEGER;

CREATE INDEX IF NOT EXISTS idx_workflow_runs_status_stuck_at ON workflow_runs(status, stuck_detected_at);
