-- Backlog priorities reach down to P6. Findings keep their three.
ALTER TABLE ideas ADD COLUMN priority_new TEXT NOT NULL DEFAULT 'P2'
  CHECK (priority_new IN ('P0', 'P1', 'P2', 'P3', 'P4', 'P5', 'P6'));
UPDATE ideas SET priority_new = priority;
ALTER TABLE ideas DROP COLUMN priority;
ALTER TABLE ideas RENAME COLUMN priority_new TO priority;

ALTER TABLE epics ADD COLUMN priority_new TEXT NOT NULL DEFAULT 'P2'
  CHECK (priority_new IN ('P0', 'P1', 'P2', 'P3', 'P4', 'P5', 'P6'));
UPDATE epics SET priority_new = priority;
ALTER TABLE epics DROP COLUMN priority;
ALTER TABLE epics RENAME COLUMN priority_new TO priority;

ALTER TABLE tasks ADD COLUMN priority_new TEXT NOT NULL DEFAULT 'P2'
  CHECK (priority_new IN ('P0', 'P1', 'P2', 'P3', 'P4', 'P5', 'P6'));
UPDATE tasks SET priority_new = priority;
ALTER TABLE tasks DROP COLUMN priority;
ALTER TABLE tasks RENAME COLUMN priority_new TO priority;
