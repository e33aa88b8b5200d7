-- Usage is counted by new rules. Older figures keep version 0 until the application, once started,
-- has counted them again. coverage says how complete the figures are.
ALTER TABLE run_usage ADD COLUMN accounting_version INTEGER NOT NULL DEFAULT 0;
ALTER TABLE run_usage ADD COLUMN coverage TEXT NOT NULL DEFAULT 'legacy';

-- The runs that have been counted again, and the versions for which all of them have.
CREATE TABLE IF NOT EXISTS usage_backfill_runs (
  run_id TEXT NOT NULL,
  accounting_version INTEGER NOT NULL,
  PRIMARY KEY (run_id, accounting_version),
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

CREATE TABLE IF NOT EXISTS usage_backfill_marker (
  accounting_version INTEGER PRIMARY KEY
);

-- Codex names the thread and the turn it reports on, but not which of our agent turns that was.
CREATE TABLE IF NOT EXISTS codex_invocation_turns (
  agent_invocation_id TEXT NOT NULL,
  run_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  codex_turn_id TEXT NOT NULL,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (agent_invocation_id, codex_turn_id)
);
