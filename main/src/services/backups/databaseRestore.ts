import { chmodSync, copyFileSync, existsSync, linkSync, renameSync, rmSync } from 'node:fs';
import Database from 'better-sqlite3';
import { OWNER_ONLY_FILE } from '../../utils/ownerOnly';
import { syncFile } from '../../utils/replaceFile';
import {
  ARCHIVE_MARKER_TABLE,
  type ArchiveMarker,
  DELTA_ARCHIVED_TABLE,
  lineageOrdinal,
  listShards,
  mintLineage,
  readArchiveMarker,
  readLineageOrigin,
  validateShards,
} from '../databaseBackupArchive';
import { copyDatabase, probeShard, sharedColumns, withShard } from '../databaseBackupSnapshot';

export interface RestoreOptions {
  backupPath: string;
  deltaDir: string;
  databasePath: string;
}

/**
 * Puts a backup, with all its events from the archive, in the place of the database. Nothing may have the
 * database open. Answers where the old one is kept, if there was one.
 */
export async function restoreDatabase(options: RestoreOptions): Promise<string | undefined> {
  const { backupPath, deltaDir, databasePath } = options;
  const restored = `${databasePath}.restoring`;
  rmSync(restored, { force: true });
  await copyDatabase(backupPath, restored);
  const db = new Database(restored);
  try {
    const marker = readArchiveMarker(db);
    for (const source of sourcesOf(marker, deltaDir)) bringBackEvents(db, deltaDir, source);
    mintLineage(deltaDir, marker ?? undefined); // from here on its events are others than those archived
    settleCopy(db);
  } finally {
    db.close();
  }
  chmodSync(restored, OWNER_ONLY_FILE);
  syncFile(restored);
  const kept = existsSync(databasePath) ? keepDatabase(databasePath) : undefined;
  renameSync(restored, databasePath); // at every moment there is a database
  return kept;
}

/** Leaves the file where it is, without the journal, which would be taken for that of the next one. */
function keepDatabase(databasePath: string): string {
  const kept = `${databasePath}.before-${new Date().toISOString().replaceAll(':', '-')}`;
  try {
    new Database(databasePath).close(); // takes the journal in
  } catch {
    // It is damaged, and so is kept with whatever lies beside it.
  }
  for (const suffix of ['-wal', '-shm']) {
    if (existsSync(databasePath + suffix)) renameSync(databasePath + suffix, kept + suffix);
  }
  try {
    linkSync(databasePath, kept);
  } catch {
    copyFileSync(databasePath, kept); // not every disk knows two names for one file
  }
  return kept;
}

/** Takes out of the copy what was true of the backup only. After this it becomes the database. */
function settleCopy(db: Database.Database): void {
  // It has all its events again. A later backup that holds them all, too, must not ask for the archive.
  db.exec(`DROP TABLE IF EXISTS ${ARCHIVE_MARKER_TABLE}`);
  settleTrackerWrites(db);
}

/** What waited for an issue tracker was sent since. A new issue is looked for there before it is filed again. */
function settleTrackerWrites(db: Database.Database): void {
  const hasTable = db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'tracker_outbox'").get();
  if (!hasTable) return; // an older backup
  db.exec(`
    UPDATE tracker_outbox
    SET state = CASE WHEN client_key IS NULL THEN 'done' ELSE 'ambiguous' END,
        last_error = 'the database was restored from a backup', next_attempt_at = NULL
    WHERE state IN ('pending', 'in_flight', 'ambiguous')`);
}

/** Newest first: the backup's own lineage, then the one that it went back to, and so on. */
function* sourcesOf(marker: ArchiveMarker | null, deltaDir: string): Generator<ArchiveMarker> {
  let newest = Number.POSITIVE_INFINITY;
  for (let source = marker; source; source = readLineageOrigin(deltaDir, source.lineage)) {
    const ordinal = lineageOrdinal(source.lineage); // the name becomes part of a path
    if (ordinal === undefined || ordinal >= newest)
      throw new Error(`"${source.lineage}" is no part of this archive.`);
    newest = ordinal;
    yield source;
  }
}

/** What the backup itself says of an event wins, and events of runs that are gone stay away. */
function bringBackEvents(
  db: Database.Database,
  deltaDir: string,
  { lineage, watermark }: ArchiveMarker,
): void {
  const shards = listShards(deltaDir, lineage);
  const cover = validateShards(shards, probeShard);
  if (!cover.ok) throw new Error(cover.reason);
  if (cover.coveredThrough < watermark) throw new Error(`${lineage} lacks events up to ${watermark}.`);
  for (const { path } of shards) {
    withShard(db, path, () => {
      const columns = sharedColumns(db).join(', ');
      const events = `
        SELECT ${columns} FROM shard.${DELTA_ARCHIVED_TABLE}
        WHERE id <= ? AND run_id IN (SELECT id FROM main.workflow_runs)`;
      db.prepare(`INSERT OR IGNORE INTO main.${DELTA_ARCHIVED_TABLE} (${columns}) ${events}`).run(watermark);
    });
  }
}
