-- The device that this computer is signed in as. One row at most, with the id 1. The token is stored
-- only as the system's keychain has encrypted it.
CREATE TABLE IF NOT EXISTS cloud_account (
  id INTEGER PRIMARY KEY,
  origin TEXT NOT NULL,
  account_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  device_name TEXT NOT NULL,
  device_code TEXT NOT NULL,
  display_login TEXT,
  token_ciphertext BLOB NOT NULL,
  state TEXT NOT NULL DEFAULT 'ok',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  last_ok_at TEXT
);
