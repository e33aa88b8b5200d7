-- When the run came to its status. `updated_at` also moves when its work lands, which may be days later.
ALTER TABLE workflow_runs ADD COLUMN status_since DATETIME;
UPDATE workflow_runs SET status_since = updated_at WHERE status_since IS NULL;
