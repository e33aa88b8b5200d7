-- replay: never
-- The assistant can propose a new workflow.
PRAGMA foreign_keys=OFF;

CREATE TABLE agent_proposals_new (
  id TEXT PRIMARY KEY,
  thread_id TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN (
    'launch-run', 'reprioritize-backlog', 'edit-workflow', 'open-session', 'create-backlog-items',
    'create-workflow'
  )),
  payload_json TEXT NOT NULL,
  preconditions_json TEXT,
  status TEXT NOT NULL DEFAULT 'proposed'
    CHECK (status IN ('proposed', 'executing', 'executed', 'failed', 'dismissed', 'superseded')),
  result_json TEXT,
  idempotency_key TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  decided_at DATETIME,
  FOREIGN KEY (thread_id) REFERENCES agent_threads(id) ON DELETE CASCADE
);

INSERT INTO agent_proposals_new (
  id, thread_id, kind, payload_json, preconditions_json, status, result_json, idempotency_key,
  created_at, decided_at
)
SELECT
  id, thread_id, kind, payload_json, preconditions_json, status, result_json, idempotency_key,
  created_at, decided_at
FROM agent_proposals;

DROP TABLE agent_proposals;
ALTER TABLE agent_proposals_new RENAME TO agent_proposals;

PRAGMA foreign_keys=ON;
