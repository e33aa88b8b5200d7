/** Which computer runs a tracker connection, as far as this one last knew. */
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';

export interface TrackerClaimRecord {
  key: string;
  projectId: number;
  state: 'held_by_you' | 'held_by_other' | 'free' | 'unconfirmed';
  holderDevice: string | null;
  /** For people, such as "Linear (acme) runs on Laptop". */
  holderLabel: string | null;
  checkedAt: string;
}

/**
 * The aliases give each column the property name of the record, so a row can be handed out as it
 * is read, with no mapping step.
 */
const COLUMNS = `claim_key AS key, project_id AS projectId, state, holder_device AS holderDevice,
  holder_label AS holderLabel, checked_at AS checkedAt`;
const one = statement<[key: string], TrackerClaimRecord>(
  `SELECT ${COLUMNS} FROM remote_sync_tracker_claims WHERE claim_key = ?`,
);
const ofProject = statement<[projectId: number], TrackerClaimRecord>(
  `SELECT ${COLUMNS} FROM remote_sync_tracker_claims WHERE project_id = ? ORDER BY claim_key`,
);
/**
 * The named parameters are the property names of the record, so the record is bound whole and a
 * renamed property must be renamed here too. A known key has its row replaced as a whole: nothing
 * of the former holder or label is merged in, and what isn't known must be given as null.
 */
const upsert = statement<[TrackerClaimRecord]>(`
  INSERT OR REPLACE INTO remote_sync_tracker_claims
    (claim_key, project_id, state, holder_device, holder_label, checked_at)
  VALUES (:key, :projectId, :state, :holderDevice, :holderLabel, :checkedAt)`);
const remove = statement<[key: string]>('DELETE FROM remote_sync_tracker_claims WHERE claim_key = ?');

/**
 * A key without a row gives undefined from the statement, which becomes null here.
 */
export function getClaim(db: DatabaseLike, key: string): TrackerClaimRecord | null {
  return one(db).get(key) ?? null;
}

export function listClaims(db: DatabaseLike, projectId: number): TrackerClaimRecord[] {
  return ofProject(db).all(projectId);
}

export function putClaim(db: DatabaseLike, record: TrackerClaimRecord): void {
  upsert(db).run(record);
}

export function deleteClaim(db: DatabaseLike, key: string): void {
  remove(db).run(key);
}
