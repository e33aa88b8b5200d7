-- What the summary makes of the session, and the question that the session waits on.
ALTER TABLE session_summaries ADD COLUMN state TEXT;
ALTER TABLE session_summaries ADD COLUMN waiting_on TEXT;
