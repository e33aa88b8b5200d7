-- Whether a connection is the one that files new ideas as issues. A project has one per provider.
ALTER TABLE tracker_connections ADD COLUMN push_target INTEGER NOT NULL DEFAULT 1;
