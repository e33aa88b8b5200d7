-- What people have said to an agent that was at work, until it has it. The recipient is the panel of a chat, or a
-- run as "run:<id>". Whatever is under way at the end of the program waits again after it.
CREATE TABLE IF NOT EXISTS waiting_messages (
  position INTEGER PRIMARY KEY AUTOINCREMENT,
  recipient TEXT NOT NULL,
  message_id TEXT NOT NULL,
  text TEXT NOT NULL,
  is_under_way INTEGER NOT NULL DEFAULT 0
);

CREATE INDEX IF NOT EXISTS idx_waiting_messages_recipient ON waiting_messages (recipient);

-- How people steer a run that we lead from step to step.
CREATE TABLE IF NOT EXISTS run_step_directives (
  run_id TEXT NOT NULL REFERENCES workflow_runs(id) ON DELETE CASCADE,
  step_id TEXT NOT NULL,
  guidance TEXT,
  is_skipped INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (run_id, step_id)
);
