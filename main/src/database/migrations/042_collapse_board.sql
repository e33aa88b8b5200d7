-- replay: never
-- Leaves four stages on a board: "Idea" (position 1), "Ready for development" (6), "Done" (9) and
-- "Won't do" (10). What the others stood for becomes a time stamp on the entity.
-- Foreign keys stay on, so a stage that still holds something cannot go.
-- A second run would approve what waits for approval, and remove a stage that a later file adds.
ALTER TABLE ideas ADD COLUMN decomposed_at TEXT;
ALTER TABLE epics ADD COLUMN approved_at TEXT;
ALTER TABLE tasks ADD COLUMN approved_at TEXT;
ALTER TABLE workflow_runs ADD COLUMN plan_approved_at TEXT;

-- Unapproved epics and tasks are hidden, and nobody was asked to approve those that exist.
UPDATE epics SET approved_at = updated_at WHERE approved_at IS NULL;
UPDATE tasks SET approved_at = updated_at WHERE approved_at IS NULL;

CREATE TEMP TABLE removed_stages AS
SELECT id, position FROM board_stages WHERE position IN (2, 3, 4, 5, 7, 8, 12);

-- Position 12 held the ideas that live on in their epics and tasks.
UPDATE ideas SET decomposed_at = updated_at
WHERE stage_id IN (SELECT id FROM removed_stages WHERE position = 12);

UPDATE ideas SET stage_id = target.id
FROM board_stages AS target
WHERE target.board_id = ideas.board_id AND target.position = 1
  AND ideas.stage_id IN (SELECT id FROM removed_stages);

UPDATE epics SET stage_id = target.id
FROM board_stages AS target
WHERE target.board_id = epics.board_id AND target.position = 6
  AND epics.stage_id IN (SELECT id FROM removed_stages);

UPDATE tasks SET stage_id = target.id
FROM board_stages AS target
WHERE target.board_id = tasks.board_id AND target.position = 6
  AND tasks.stage_id IN (SELECT id FROM removed_stages);

UPDATE tasks SET entry_stage_id = NULL WHERE entry_stage_id IN (SELECT id FROM removed_stages);

-- An epic is done when all its tasks are, unless a person decided against it. Archived tasks do not count.
UPDATE epics SET stage_id = done.id
FROM board_stages AS done
WHERE done.board_id = epics.board_id AND done.position = 9
  AND epics.stage_id NOT IN (
    SELECT id FROM board_stages WHERE board_id = epics.board_id AND position = 10
  )
  AND EXISTS (SELECT 1 FROM tasks WHERE parent_epic_id = epics.id AND archived_at IS NULL)
  AND NOT EXISTS (
    SELECT 1 FROM tasks JOIN board_stages ON board_stages.id = tasks.stage_id
    WHERE tasks.parent_epic_id = epics.id AND tasks.archived_at IS NULL AND board_stages.position <> 9
  );

DELETE FROM board_stages WHERE id IN (SELECT id FROM removed_stages);
DROP TABLE removed_stages;
