/** Deleting a backlog item of a synced project leaves a tombstone, so that the user's other computers follow. */
import type { DatabaseLike } from '../../../shared/types/seams';
import { hasTable } from './shape';

export const REMOTE_SYNC_TOMBSTONE_TABLES = { ideas: 'idea', epics: 'epic', tasks: 'task' } as const;

type TombstoneTable = keyof typeof REMOTE_SYNC_TOMBSTONE_TABLES;

/**
 * Runs at every start, because rebuilding a backlog table drops its trigger. A migration that rebuilds
 * `projects` must first drop all three, or renaming the new table fails.
 */
export function ensureRemoteSyncTriggers(db: DatabaseLike): void {
  if (!hasTable(db, 'remote_sync_tombstones')) return;
  for (const table of Object.keys(REMOTE_SYNC_TOMBSTONE_TABLES) as TombstoneTable[]) {
    if (hasTable(db, table)) db.prepare(remoteSyncTriggerSql(table)).run();
  }
}

export function remoteSyncTriggerName(table: TombstoneTable): string {
  return `remote_sync_tombstone_${table}`;
}

/** Copies made for an experiment leave none, nor does the removal of a whole project. */
export function remoteSyncTriggerSql(table: TombstoneTable): string {
  return `
    CREATE TRIGGER IF NOT EXISTS ${remoteSyncTriggerName(table)} AFTER DELETE ON ${table}
    WHEN OLD.experiment_id IS NULL
      AND EXISTS (SELECT 1 FROM projects WHERE id = OLD.project_id)
      AND EXISTS (SELECT 1 FROM remote_sync_projects WHERE project_id = OLD.project_id)
    BEGIN
      INSERT OR REPLACE INTO remote_sync_tombstones (entity_type, entity_id, project_id, ref, deleted_at)
      VALUES (
        '${REMOTE_SYNC_TOMBSTONE_TABLES[table]}', OLD.id, OLD.project_id, OLD.ref,
        strftime('%Y-%m-%dT%H:%M:%fZ', 'now')
      );
    END`;
}
