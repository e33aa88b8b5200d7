-- What an agent was writing in a chat, as of the last second or two. It counts as long as the chat's newest output is
-- still the one named here. A start then makes a message of it.
CREATE TABLE IF NOT EXISTS unfinished_texts (
  panel_id TEXT PRIMARY KEY REFERENCES tool_panels(id) ON DELETE CASCADE,
  text TEXT NOT NULL,
  after_output INTEGER
);
