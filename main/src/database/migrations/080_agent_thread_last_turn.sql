-- The assistant's last turn, in epoch milliseconds. It tells the first turn of a new day,
-- and NULL counts as one.
ALTER TABLE agent_threads ADD COLUMN last_turn_at INTEGER;
