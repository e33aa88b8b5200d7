-- The SHA-256 of the question that the user dismissed. It stays hidden while the summary repeats it.
ALTER TABLE session_summaries ADD COLUMN ask_dismissed_hash TEXT;
