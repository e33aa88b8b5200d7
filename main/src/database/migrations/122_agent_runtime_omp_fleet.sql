-- replay: never
-- Admits the runtime omp-fleet for sessions and runs. The lists also hold what later files admit, so
-- that this one fits a database that stores it already. One value too few would stop every start.
ALTER TABLE sessions ADD COLUMN agent_runtime_new TEXT NOT NULL DEFAULT 'claude-sdk'
  CHECK (agent_runtime_new IN (
    'claude-sdk', 'claude-interactive', 'codex-sdk', 'codex-pty', 'omp-sdk', 'omp-pty', 'omp-fleet',
    'pi-sdk', 'pi-pty'
  ));
UPDATE sessions SET agent_runtime_new = agent_runtime;
ALTER TABLE sessions DROP COLUMN agent_runtime;
ALTER TABLE sessions RENAME COLUMN agent_runtime_new TO agent_runtime;

ALTER TABLE workflow_runs ADD COLUMN agent_runtime_new TEXT NOT NULL DEFAULT 'claude-sdk'
  CHECK (agent_runtime_new IN (
    'claude-sdk', 'claude-interactive', 'codex-sdk', 'omp-sdk', 'omp-fleet', 'pi-sdk'
  ));
UPDATE workflow_runs SET agent_runtime_new = agent_runtime;
ALTER TABLE workflow_runs DROP COLUMN agent_runtime;
ALTER TABLE workflow_runs RENAME COLUMN agent_runtime_new TO agent_runtime;
