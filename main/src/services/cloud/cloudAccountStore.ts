/*
 * Keeps a single sign-in record in the database and maps its snake_case columns to camelCase
 * fields and back. The insert, the updates and the read all use id 1, so a second sign-in replaces
 * the first instead of adding a row. The statements are module constants that are given the
 * database only when a method runs.
 */
import { CLOUD_ACCOUNT_STATES, type StoredCloudState } from '../../../../shared/types/cloudAccount';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

export interface CloudAccountRecord {
  /** Where the device is registered. All its requests go there. */
  origin: string;
  accountId: string;
  deviceId: string;
  deviceName: string;
  deviceCode: string;
  displayLogin: string | null;
  tokenCiphertext: Buffer;
  state: StoredCloudState;
  createdAt: string;
  lastOkAt: string | null;
}

const FIELDS = `
  origin, account_id AS accountId, device_id AS deviceId, device_name AS deviceName,
  device_code AS deviceCode, display_login AS displayLogin, token_ciphertext AS tokenCiphertext,
  state, created_at AS createdAt, last_ok_at AS lastOkAt`;
const select = statement<[], CloudAccountRecord>(`SELECT ${FIELDS} FROM cloud_account WHERE id = 1`);
/**
 * Replaces the whole row, so `createdAt` and `lastOkAt` outlive a repeated write only if the
 * caller passes the old values in again.
 */
const replace = statement<[CloudAccountRecord & { updatedAt: string }]>(`
  INSERT OR REPLACE INTO cloud_account
    (id, origin, account_id, device_id, device_name, device_code, display_login, token_ciphertext, state,
     created_at, updated_at, last_ok_at)
  VALUES
    (1, :origin, :accountId, :deviceId, :deviceName, :deviceCode, :displayLogin, :tokenCiphertext, :state,
     :createdAt, :updatedAt, :lastOkAt)`);
/**
 * Without a row this changes nothing, and it doesn't create one.
 */
const writeState = statement<[state: string, now: string]>(
  'UPDATE cloud_account SET state = ?, updated_at = ? WHERE id = 1',
);
const writeOk = statement<[login: string | null, okAt: string, now: string]>(
  'UPDATE cloud_account SET display_login = ?, last_ok_at = ?, updated_at = ? WHERE id = 1',
);
const remove = statement('DELETE FROM cloud_account');

/** The one row about this computer's sign-in. Nobody else writes it. */
export class CloudAccountStore {
  constructor(private readonly db: DatabaseLike) {}

  read(): CloudAccountRecord | null {
    const row = select(this.db).get();
    if (!row) return null;
    // A stored word outside `CLOUD_ACCOUNT_STATES` reads as 'ok'; the row itself stays as it is.
    return { ...row, state: CLOUD_ACCOUNT_STATES.find((state) => state === row.state) ?? 'ok' };
  }

  upsert(record: CloudAccountRecord): void {
    replace(this.db).run({ ...record, updatedAt: new Date().toISOString() });
  }

  setState(state: StoredCloudState, nowIso: string): void {
    writeState(this.db).run(state, nowIso);
  }

  /**
   * Overwrites the login even with null, and leaves `state` alone, so moving on from another state
   * takes `setState`.
   */
  recordAccountOk(displayLogin: string | null, nowIso: string): void {
    writeOk(this.db).run(displayLogin, nowIso, nowIso);
  }

  clear(): void {
    remove(this.db).run();
  }
}
