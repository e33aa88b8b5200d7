import type { BacklogEntityType } from '../../../../../shared/types/backlog';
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

const lift = statement<[{ reason: string; entityType: string; entityId: string }]>(`
  DELETE FROM tracker_reconciliation_ledger
  WHERE reason = @reason AND (connection_id, external_id) IN (
    SELECT current.id, link.external_id FROM entity_external_links link
    JOIN tracker_connections old ON old.id = link.connection_id
    JOIN tracker_connections current ON current.project_id = old.project_id AND current.provider = old.provider
    WHERE link.entity_type = @entityType AND link.entity_id = @entityId
  )`);

/** Forgets a verdict on the issues that share their id with one that the item had. */
export function liftVerdicts(
  db: DatabaseLike,
  reason: string,
  entityType: BacklogEntityType,
  entityId: string,
): void {
  lift(db).run({ reason, entityType, entityId });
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
