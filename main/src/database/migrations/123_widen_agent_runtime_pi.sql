-- Admits the provider pi and its runtimes for sessions, runs and agent turns.
PRAGMA foreign_keys=OFF;

ALTER TABLE sessions ADD COLUMN agent_provider_new TEXT NOT NULL DEFAULT 'claude'
  CHECK (agent_provider_new IN ('claude', 'codex', 'omp', 'pi'));
ALTER TABLE sessions ADD COLUMN agent_runtime_new TEXT NOT NULL DEFAULT 'claude-sdk'
  CHECK (agent_runtime_new IN (
    'claude-sdk', 'claude-interactive', 'codex-sdk', 'codex-pty', 'omp-sdk', 'omp-pty', 'omp-fleet',
    'pi-sdk', 'pi-pty'
  ));
UPDATE sessions SET agent_provider_new = agent_provider, agent_runtime_new = agent_runtime;
ALTER TABLE sessions DROP COLUMN agent_provider;
ALTER TABLE sessions DROP COLUMN agent_runtime;
ALTER TABLE sessions RENAME COLUMN agent_provider_new TO agent_provider;
ALTER TABLE sessions RENAME COLUMN agent_runtime_new TO agent_runtime;

ALTER TABLE workflow_runs ADD COLUMN agent_provider_new TEXT NOT NULL DEFAULT 'claude'
  CHECK (agent_provider_new IN ('claude', 'codex', 'omp', 'pi'));
ALTER TABLE workflow_runs ADD COLUMN agent_runtime_new TEXT NOT NULL DEFAULT 'claude-sdk'
  CHECK (agent_runtime_new IN (
    'claude-sdk', 'claude-interactive', 'codex-sdk', 'omp-sdk', 'omp-fleet', 'pi-sdk'
  ));
UPDATE workflow_runs SET agent_provider_new = agent_provider, agent_runtime_new = agent_runtime;
ALTER TABLE workflow_runs DROP COLUMN agent_provider;
ALTER TABLE workflow_runs DROP COLUMN agent_runtime;
ALTER TABLE workflow_runs RENAME COLUMN agent_provider_new TO agent_provider;
ALTER TABLE workflow_runs RENAME COLUMN agent_runtime_new TO agent_runtime;

CREATE TABLE agent_invocations_new (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  agent_invocation_id TEXT NOT NULL UNIQUE,
  run_id TEXT NOT NULL,
  step_id TEXT,
  agent_provider TEXT NOT NULL CHECK (agent_provider IN ('claude', 'codex', 'omp', 'pi')),
  agent_runtime TEXT NOT NULL CHECK (agent_runtime IN (
    'claude-sdk', 'claude-interactive', 'codex-sdk', 'codex-pty', 'omp-sdk', 'omp-pty', 'omp-fleet',
    'pi-sdk', 'pi-pty'
  )),
  model TEXT,
  external_session_id TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  panel_id TEXT,
  FOREIGN KEY (run_id) REFERENCES workflow_runs(id) ON DELETE CASCADE
);

-- Ids that were given out stay used, also when their rows are gone.
INSERT INTO sqlite_sequence (name, seq)
SELECT 'agent_invocations_new', seq FROM sqlite_sequence WHERE name = 'agent_invocations';

INSERT INTO agent_invocations_new (
  id, agent_invocation_id, run_id, step_id, agent_provider, agent_runtime, model,
  external_session_id, created_at, panel_id
)
SELECT
  id, agent_invocation_id, run_id, step_id, agent_provider, agent_runtime, model,
  external_session_id, created_at, panel_id
FROM agent_invocations;

DROP TABLE agent_invocations;
ALTER TABLE agent_invocations_new RENAME TO agent_invocations;

CREATE INDEX IF NOT EXISTS idx_agent_invocations_run_step_latest
  ON agent_invocations (run_id, step_id, id DESC);
CREATE INDEX IF NOT EXISTS idx_agent_invocations_run_panel_latest
  ON agent_invocations (run_id, panel_id, id DESC);

PRAGMA foreign_keys=ON;
