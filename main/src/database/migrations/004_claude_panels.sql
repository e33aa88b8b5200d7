-- Outputs, transcript, prompts and diffs say which panel they belong to, and a chat panel keeps its settings.
ALTER TABLE session_outputs ADD COLUMN panel_id TEXT;
ALTER TABLE conversation_messages ADD COLUMN panel_id TEXT;
ALTER TABLE prompt_markers ADD COLUMN panel_id TEXT;
ALTER TABLE execution_diffs ADD COLUMN panel_id TEXT;

CREATE TABLE claude_panel_settings (
  panel_id TEXT PRIMARY KEY REFERENCES tool_panels(id) ON DELETE CASCADE,
  model TEXT DEFAULT 'claude-3-opus-20240229',
  commit_mode BOOLEAN DEFAULT 0,
  system_prompt TEXT,
  max_tokens INTEGER DEFAULT 4096,
  temperature REAL DEFAULT 0.7,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE INDEX idx_session_outputs_panel_id ON session_outputs(panel_id);
CREATE INDEX idx_conversation_messages_panel_id ON conversation_messages(panel_id);
CREATE INDEX idx_prompt_markers_panel_id ON prompt_markers(panel_id);
CREATE INDEX idx_execution_diffs_panel_id ON execution_diffs(panel_id);
