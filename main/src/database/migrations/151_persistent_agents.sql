-- Outside agents that the user connects once and then talks to. An agent keeps its name and its
-- messages when it is reached in another way.
CREATE TABLE IF NOT EXISTS persistent_agents (
  id TEXT PRIMARY KEY,
  handle TEXT NOT NULL UNIQUE,
  display_name TEXT NOT NULL,
  vendor TEXT NOT NULL,
  github_login TEXT,
  archived_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

-- The ways to reach an agent. credential_id is not enforced: a forgotten credential may still be named
-- by a revoked connection.
CREATE TABLE IF NOT EXISTS persistent_agent_connections (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  connector_id TEXT NOT NULL,
  connector_version INTEGER NOT NULL,
  transport TEXT,
  state TEXT NOT NULL,
  credential_id TEXT,
  remote_id TEXT,
  remote_json TEXT,
  inbound_cursor TEXT,
  relay_epoch INTEGER,
  capabilities_json TEXT NOT NULL,
  verify_json TEXT,
  is_current INTEGER NOT NULL,
  generation INTEGER NOT NULL DEFAULT 1,
  connect_state TEXT,
  swap_state TEXT,
  swap_from_connection_id TEXT,
  swap_started_at TEXT,
  swap_error TEXT,
  remote_revoke_state TEXT,
  remote_revoke_attempts INTEGER NOT NULL DEFAULT 0,
  remote_revoke_next_at TEXT,
  remote_revoke_error TEXT,
  remote_status_json TEXT,
  rate_limited_until TEXT,
  auth_retry_at TEXT,
  error_kind TEXT,
  last_error TEXT,
  last_seen_at TEXT,
  verified_at TEXT,
  replaced_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  FOREIGN KEY (agent_id) REFERENCES persistent_agents(id) ON DELETE CASCADE
);

-- An agent is reached in one way at a time, and moves to one other way at a time.
CREATE UNIQUE INDEX IF NOT EXISTS idx_persistent_agent_connections_current
  ON persistent_agent_connections (agent_id) WHERE is_current = 1;
CREATE UNIQUE INDEX IF NOT EXISTS idx_persistent_agent_connections_swap
  ON persistent_agent_connections (agent_id) WHERE swap_state IS NOT NULL;

-- Messages of the same instant are ordered by their rowid, so the table must keep it.
CREATE TABLE IF NOT EXISTS persistent_agent_messages (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  connection_id TEXT NOT NULL,
  direction TEXT NOT NULL,
  author TEXT NOT NULL,
  kind TEXT NOT NULL,
  body TEXT NOT NULL,
  links_json TEXT,
  delivery_json TEXT,
  attachments_json TEXT,
  brief_entity_type TEXT,
  brief_entity_id TEXT,
  remote_ref TEXT,
  relay_seq INTEGER,
  relay_epoch INTEGER,
  remote_out_seq INTEGER,
  remote_event_id TEXT,
  remote_created_at TEXT,
  is_probe INTEGER NOT NULL DEFAULT 0,
  send_state TEXT,
  send_attempts INTEGER NOT NULL DEFAULT 0,
  reconcile_attempts INTEGER NOT NULL DEFAULT 0,
  next_attempt_at TEXT,
  last_error TEXT,
  content_hash TEXT,
  claim_generation INTEGER,
  sent_at TEXT,
  picked_up_at TEXT,
  remote_ack TEXT,
  remote_ack_at TEXT,
  read_at TEXT,
  client_correlation_id TEXT,
  intent_id TEXT,
  assignment_generation INTEGER,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX IF NOT EXISTS idx_persistent_agent_messages_thread
  ON persistent_agent_messages (agent_id, created_at);
CREATE INDEX IF NOT EXISTS idx_persistent_agent_messages_sending
  ON persistent_agent_messages (send_state, agent_id) WHERE send_state IS NOT NULL;

-- A message from an agent may be delivered again after a crash. It is stored once.
CREATE UNIQUE INDEX IF NOT EXISTS idx_persistent_agent_messages_remote_event
  ON persistent_agent_messages (connection_id, direction, remote_event_id)
  WHERE remote_event_id IS NOT NULL AND direction <> 'out';

-- API keys, only as the system's keychain has encrypted them.
CREATE TABLE IF NOT EXISTS vendor_credentials (
  id TEXT PRIMARY KEY,
  vendor TEXT NOT NULL,
  label TEXT NOT NULL,
  secret_ciphertext BLOB NOT NULL,
  fingerprint TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'ok',
  version INTEGER NOT NULL DEFAULT 1,
  last_error TEXT,
  last_verified_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

-- What agents report that they are doing. Kept for 30 days.
CREATE TABLE IF NOT EXISTS persistent_agent_events (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  connection_id TEXT NOT NULL,
  scope TEXT,
  kind TEXT NOT NULL,
  summary TEXT,
  detail_json TEXT,
  remote_event_id TEXT,
  occurred_at TEXT NOT NULL,
  FOREIGN KEY (agent_id) REFERENCES persistent_agents(id) ON DELETE CASCADE
);

CREATE INDEX IF NOT EXISTS idx_persistent_agent_events_agent
  ON persistent_agent_events (agent_id, occurred_at);
CREATE INDEX IF NOT EXISTS idx_persistent_agent_events_time ON persistent_agent_events (occurred_at);
CREATE UNIQUE INDEX IF NOT EXISTS idx_persistent_agent_events_remote_event
  ON persistent_agent_events (connection_id, remote_event_id) WHERE remote_event_id IS NOT NULL;

-- What an agent has used up, as its connector reports it. A figure that is not reported stays null.
CREATE TABLE IF NOT EXISTS persistent_agent_usage (
  agent_id TEXT NOT NULL,
  connection_id TEXT NOT NULL,
  remote_scope TEXT NOT NULL,
  input_tokens INTEGER,
  output_tokens INTEGER,
  cache_read_tokens INTEGER,
  cache_creation_tokens INTEGER,
  active_seconds INTEGER,
  cost_usd REAL,
  coverage TEXT NOT NULL,
  computed_at TEXT NOT NULL,
  PRIMARY KEY (connection_id, remote_scope),
  FOREIGN KEY (agent_id) REFERENCES persistent_agents(id) ON DELETE CASCADE
);
