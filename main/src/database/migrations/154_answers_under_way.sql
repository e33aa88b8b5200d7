-- What an answer decides, such as a session that it begins, takes a while. Until it is done, a start goes on with it.
ALTER TABLE questions ADD COLUMN is_under_way INTEGER NOT NULL DEFAULT 0;
