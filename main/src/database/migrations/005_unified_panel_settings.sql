-- The settings of a chat panel move into one JSON column that every panel has.
ALTER TABLE tool_panels ADD COLUMN settings TEXT DEFAULT '{}';

-- Missing where file 004 was recorded without running, because older code had done its work.
CREATE TABLE IF NOT EXISTS claude_panel_settings (
  panel_id TEXT PRIMARY KEY REFERENCES tool_panels(id) ON DELETE CASCADE,
  model TEXT,
  commit_mode BOOLEAN,
  system_prompt TEXT,
  max_tokens INTEGER,
  temperature REAL
);

UPDATE tool_panels
SET settings = (
  SELECT json_object(
    'model', COALESCE(model, 'auto'),
    'commitMode', COALESCE(commit_mode, 0),
    'systemPrompt', system_prompt,
    'maxTokens', COALESCE(max_tokens, 4096),
    'temperature', COALESCE(temperature, 0.7)
  )
  FROM claude_panel_settings
  WHERE panel_id = tool_panels.id
)
WHERE type = 'claude' AND id IN (SELECT panel_id FROM claude_panel_settings);

DROP TABLE IF EXISTS claude_panel_settings;

CREATE INDEX IF NOT EXISTS idx_tool_panels_settings ON tool_panels(type, settings);
