-- The runtime that claude_session_id belongs to. Another one cannot resume it.
ALTER TABLE agent_threads ADD COLUMN session_runtime TEXT;
