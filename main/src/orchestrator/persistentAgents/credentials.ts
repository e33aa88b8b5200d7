/** The keys that connections to a vendor's own interface share. Only what the keychain has encrypted comes here. */
import type {
  CredentialState,
  CredentialUser,
  CredentialVendor,
} from '../../../../shared/types/persistentAgents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { CredentialNotFoundError } from './errors';
import type { CredentialRow } from './rows';
import { type StoreWrite, shortenError } from './storeWrite';

export interface NewCredential {
  vendor: CredentialVendor;
  label: string;
  cipher: Buffer;
  fingerprint: string;
}

/**
 * Named like the columns that selectUses returns. toCredentialUser turns it into the shared form.
 */
export interface CredentialUse {
  credential_id: string;
  connection_id: string;
  agent_id: string;
  display_name: string;
}

/**
 * `forgotten: false` means that nothing was changed, and it lists who stands in the way.
 */
export type ForgetResult = { forgotten: true } | { forgotten: false; referencedBy: CredentialUser[] };

const selectCredential = statement<[id: string], CredentialRow>(
  'SELECT * FROM vendor_credentials WHERE id = ?',
);
const selectCredentials = statement<[], CredentialRow>(
  'SELECT * FROM vendor_credentials ORDER BY created_at, id',
);
const insert = statement<[NewCredential & { id: string; now: string }]>(`
  INSERT INTO vendor_credentials (id, vendor, label, secret_ciphertext, fingerprint, state, version, created_at,
    updated_at)
  VALUES (@id, @vendor, @label, @cipher, @fingerprint, 'ok', 1, @now, @now)`);
/**
 * The version is raised in the database and read back in the same statement, so the caller gets
 * the stored number: the first rotation of a new key returns 2. No row comes back for an unknown
 * id.
 */
const replaceSecret = statement<[Record<string, string | Buffer>], { version: number }>(`
  UPDATE vendor_credentials SET secret_ciphertext = @cipher, fingerprint = @fingerprint, version = version + 1,
    state = 'ok', last_error = NULL, updated_at = @now
  WHERE id = @id RETURNING version`);
const saveState = statement<[state: string, error: string | null, now: string, id: string]>(
  'UPDATE vendor_credentials SET state = ?, last_error = ?, updated_at = ? WHERE id = ?',
);
/**
 * Unlike saveState, this keeps last_error, as its callers know only the state.
 */
const mark = statement<[state: string, now: string, id: string]>(
  'UPDATE vendor_credentials SET state = ?, updated_at = ? WHERE id = ?',
);
/**
 * Acts only on 'auth_failed', so it can be called after every success: a key that is 'ok' already
 * is not written again.
 */
const restore = statement<[now: string, id: string]>(`
  UPDATE vendor_credentials SET state = 'ok', last_error = NULL, updated_at = ?
  WHERE id = ? AND state = 'auth_failed'`);
const remove = statement<[id: string]>('DELETE FROM vendor_credentials WHERE id = ?');

/**
 * The connections stay in 'auth_failed'. Only their retry time is set to now, which makes them
 * due.
 */
const rearm = statement<[{ id: string; now: string }], { id: string; agent_id: string }>(`
  UPDATE persistent_agent_connections SET auth_retry_at = @now, updated_at = @now
  WHERE credential_id = @id AND state = 'auth_failed' RETURNING id, agent_id`);
/**
 * Cutting the tie also means that rearm, which searches by credential id, no longer finds these
 * connections. Revoked ones are left as they are.
 */
const detachAll = statement<[now: string, id: string], { agent_id: string }>(`
  UPDATE persistent_agent_connections SET state = 'auth_failed', error_kind = 'credential_forgotten',
    last_error = 'API key was removed', credential_id = NULL, updated_at = ?
  WHERE credential_id = ? AND state <> 'revoked' RETURNING agent_id`);
/** By connections that still mean to use the key. */
const selectUses = statement<[{ id: string | null }], CredentialUse>(`
  SELECT c.credential_id, c.id AS connection_id, c.agent_id, a.display_name
  FROM persistent_agent_connections c JOIN persistent_agents a ON a.id = c.agent_id
  WHERE c.credential_id IS NOT NULL AND (@id IS NULL OR c.credential_id = @id) AND a.archived_at IS NULL
    AND (c.state <> 'revoked' OR c.swap_state IS NOT NULL)
  ORDER BY c.created_at, c.rowid`);

export function insertCredential(write: StoreWrite, credential: NewCredential): { id: string } {
  const id = write.newId();
  const { vendor, label, cipher, fingerprint } = credential;
  insert(write.db).run({ id, vendor, label, cipher, fingerprint, now: write.now });
  write.tellChange('credentials', null);
  return { id };
}

/** Connections that failed with the old key are tried again. */
export function rotateCredential(
  write: StoreWrite,
  id: string,
  cipher: Buffer,
  fingerprint: string,
): { version: number; reopenedConnectionIds: string[] } {
  const { db, now } = write;
  const replaced = replaceSecret(db).get({ id, cipher, fingerprint, now });
  // An unknown key ends here, before any connection is touched.
  if (!replaced) throw new CredentialNotFoundError(id);
  const reopened = rearm(db).all({ id, now });
  write.tellChange('credentials', null);
  for (const { agent_id: agentId } of reopened) write.tellChange('connection', agentId);
  return {
    version: replaced.version,
    reopenedConnectionIds: reopened.map((connection) => connection.id),
  };
}

export function setCredentialState(
  write: StoreWrite,
  id: string,
  state: CredentialState,
  lastError: string | null,
): void {
  const error = lastError && shortenError(lastError);
  // No changed row means there is no such key, which is an error here, while markCredential passes
  // over it in silence.
  if (saveState(write.db).run(state, error, write.now, id).changes === 0) {
    throw new CredentialNotFoundError(id);
  }
  write.tellChange('credentials', null);
}

/** As part of a write about one of its connections. */
export function markCredential(write: StoreWrite, id: string, state: CredentialState): void {
  if (mark(write.db).run(state, write.now, id).changes > 0) write.tellChange('credentials', null);
}

/** The key has just worked. */
export function restoreCredential(write: StoreWrite, id: string): void {
  if (restore(write.db).run(write.now, id).changes > 0) write.tellChange('credentials', null);
}

/** Refuses while agents use the key, unless they shall be left without it. */
export function forgetCredential(write: StoreWrite, id: string, detach: boolean): ForgetResult {
  const { db, now } = write;
  if (!getCredentialRow(db, id)) throw new CredentialNotFoundError(id);
  // Leaves out archived agents and revoked connections outside a swap, so those do not hold a key
  // back.
  const uses = listCredentialReferenceRows(db, id);
  if (uses.length > 0 && !detach) {
    return { forgotten: false, referencedBy: uses.map(toCredentialUser) };
  }
  // Has to come before the key is removed, and runs without `detach` too: connections of archived
  // agents are not among the uses, but may still carry the id.
  const detached = detachAll(db).all(now, id);
  remove(db).run(id);
  write.tellChange('credentials', null);
  // An agent can hold the key on its current connection and on its swap target, and the set sees
  // to it that it is reported once.
  for (const agentId of new Set(detached.map((connection) => connection.agent_id))) {
    write.tellChange('connection', agentId);
  }
  return { forgotten: true };
}

export function toCredentialUser(use: CredentialUse): CredentialUser {
  return { agentId: use.agent_id, displayName: use.display_name, connectionId: use.connection_id };
}

export function getCredentialRow(db: DatabaseLike, id: string): CredentialRow | null {
  return selectCredential(db).get(id) ?? null;
}

export function listCredentialRows(db: DatabaseLike): CredentialRow[] {
  return selectCredentials(db).all();
}

/** Of all keys without an id. */
export function listCredentialReferenceRows(db: DatabaseLike, id: string | null): CredentialUse[] {
  // With null the first half of the id condition holds for each row, so the filter drops away.
  return selectUses(db).all({ id });
}

export function countLiveReferences(db: DatabaseLike, id: string): number {
  // Counts connections, not agents: one agent in the middle of a move between two connections with
  // the same key gives 2.
  return listCredentialReferenceRows(db, id).length;
}
