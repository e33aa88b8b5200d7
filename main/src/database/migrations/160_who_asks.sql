-- Which agent of the run has asked, by its spawn key. What was answered is told to that one alone.
ALTER TABLE questions ADD COLUMN asker TEXT;
