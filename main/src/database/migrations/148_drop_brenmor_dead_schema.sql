-- Removes what the predecessor left behind and nothing reads any more. Its folders are still in use.
DROP TABLE IF EXISTS claude_panel_settings;
