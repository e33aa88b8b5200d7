-- Empty until the target branch holds the work. What begins later in the session is no part of that landing.
ALTER TABLE landings_under_way ADD COLUMN landed_at TEXT;
ALTER TABLE landings_under_way ADD COLUMN merge_sha TEXT;
