-- replay: never
-- One row per agent turn, whatever the provider. Rows are only added, except that the provider's
-- resume handle is filled in once it is known.
CREATE TABLE IF NOT EXISTS agent_invocations (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  agent_invocation_id TEXT NOT NULL UNIQUE,
  run_id TEXT NOT NULL,
  step_id TEXT,
  agent_provider TEXT NOT NULL CHECK (agent_provider IN ('claude', 'codex')),
  agent_runtime TEXT NOT NULL
    CHECK (agent_runtime IN ('claude-sdk', 'claude-interactive', 'codex-sdk')),
  model TEXT,
  external_session_id TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_agent_invocations_run_step_latest
  ON agent_invocations (run_id, step_id, id DESC);

-- Existing runs keep their resume handle as a first turn, under a fixed id that cannot come twice.
INSERT OR IGNORE INTO agent_invocations (
  agent_invocation_id, run_id, step_id, agent_provider, agent_runtime, model,
  external_session_id, created_at
)
SELECT
  'legacy:' || id, id, NULL, agent_provider, agent_runtime, model,
  claude_session_id, COALESCE(created_at, CURRENT_TIMESTAMP)
FROM workflow_runs
WHERE trim(claude_session_id) <> '';
