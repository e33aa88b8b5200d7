import { createHash, randomUUID } from 'node:crypto';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { type ConnectionRow, canonicalizeUrl, findOutboxByClientKey } from './store';

type Workspace = Pick<ConnectionRow, 'provider' | 'workspace_id' | 'base_url'>;

/**
 * The key under which an item is filed in a workspace. Every computer forms the same one, so an issue that carries it
 * is recognised where its link is missing.
 */
export function formClientKey(connection: Workspace, entityId: string): string {
  const { provider, workspace_id, base_url } = connection;
  const parts = [entityId, provider, workspace_id, canonicalizeUrl(base_url)];
  const bytes = createHash('sha256').update(JSON.stringify(parts)).digest().subarray(0, 16);
  // Trackers take it for a random UUID only with these marks of one.
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** For one new create. An item that was filed before gets a random key: its own one belongs to that issue. */
export function mintClientKey(
  db: DatabaseLike,
  connection: Workspace & Pick<ConnectionRow, 'id'>,
  entityId: string,
): string {
  const key = formClientKey(connection, entityId);
  return findOutboxByClientKey(db, connection.id, key) ? randomUUID() : key;
}
