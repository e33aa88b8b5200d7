-- Lets a connection leave the status of issues alone. status_sync_mode says when status is written,
-- and its list of values could only grow by building the table anew.
ALTER TABLE tracker_connections ADD COLUMN status_sync_enabled INTEGER NOT NULL DEFAULT 1;
