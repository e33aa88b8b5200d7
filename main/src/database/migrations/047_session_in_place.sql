-- Marks a quick session that works in the project's own checkout, without a worktree.
ALTER TABLE sessions ADD COLUMN in_place BOOLEAN DEFAULT 0;
