-- Archives an entity where it stands, by a time stamp, and removes the "Archived" stage (position 11).
-- Whatever stood there returns to the first stage of its kind. A second run finds nothing to move.
ALTER TABLE ideas ADD COLUMN archived_at TEXT;
ALTER TABLE epics ADD COLUMN archived_at TEXT;
ALTER TABLE tasks ADD COLUMN archived_at TEXT;

UPDATE ideas SET archived_at = ideas.updated_at, stage_id = home.id
FROM board_stages AS home
WHERE home.board_id = ideas.board_id AND home.position = 1
  AND ideas.stage_id IN (SELECT id FROM board_stages WHERE position = 11);

UPDATE epics SET archived_at = epics.updated_at, stage_id = home.id
FROM board_stages AS home
WHERE home.board_id = epics.board_id AND home.position = 4
  AND epics.stage_id IN (SELECT id FROM board_stages WHERE position = 11);

UPDATE tasks SET archived_at = tasks.updated_at, stage_id = home.id
FROM board_stages AS home
WHERE home.board_id = tasks.board_id AND home.position = 5
  AND tasks.stage_id IN (SELECT id FROM board_stages WHERE position = 11);

UPDATE tasks SET entry_stage_id = NULL
WHERE entry_stage_id IN (SELECT id FROM board_stages WHERE position = 11);

DELETE FROM board_stages WHERE position = 11;
