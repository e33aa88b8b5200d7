import type { DatabaseLike } from '../../../../../shared/types/seams';
import { statement } from '../../../database/statement';

/** The latest verdict on an issue that was not taken over. */
export interface LedgerRow {
  connection_id: string;
  external_id: string;
  reason: string;
  /** The verdict holds for this revision of the issue, */
  last_seen_revision: string | null;
  /** and for this configuration of the connection. */
  config_generation: number;
  seen_at: string;
}

const upsert = statement<[Record<string, unknown>]>(`
  INSERT INTO tracker_reconciliation_ledger (
    connection_id, external_id, reason, last_seen_revision, config_generation
  ) VALUES (@connection_id, @external_id, @reason, @last_seen_revision, @config_generation)
  ON CONFLICT (connection_id, external_id) DO UPDATE SET
    reason = excluded.reason,
    last_seen_revision = excluded.last_seen_revision,
    config_generation = excluded.config_generation,
    seen_at = datetime('now')`);

export function upsertLedgerEntry(db: DatabaseLike, entry: Omit<LedgerRow, 'seen_at'>): void {
  upsert(db).run({ ...entry });
}

const ofConnection = statement<[connectionId: string], LedgerRow>(
  'SELECT * FROM tracker_reconciliation_ledger WHERE connection_id = ?',
);

/** By the id of the issue. */
export function listLedgerEntries(db: DatabaseLike, connectionId: string): Map<string, LedgerRow> {
  return new Map(
    ofConnection(db)
      .all(connectionId)
      .map((row) => [row.external_id, row]),
  );
}
