-- Sessions whose work is on its way to the main branch, until the backlog and their runs have learned of it.
CREATE TABLE IF NOT EXISTS landings_under_way (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE
);
