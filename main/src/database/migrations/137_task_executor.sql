-- Who does a task: 'agent' or 'human'.
ALTER TABLE tasks ADD COLUMN executor TEXT NOT NULL DEFAULT 'agent';
