-- The user's own order on board and list. Entities without a position come after those with one.
ALTER TABLE ideas ADD COLUMN sort_order REAL;
ALTER TABLE epics ADD COLUMN sort_order REAL;
ALTER TABLE tasks ADD COLUMN sort_order REAL;
