/**
 * Makes a small backup out of a copy of the database: its agent events move into the archive. Reads and writes
 * for seconds without a pause, so it runs in the backup worker.
 */
import { renameSync, writeFileSync } from 'node:fs';
import Database from 'better-sqlite3';
import type { DatabaseLike } from '../../../shared/types/seams';
import { syncFile } from '../utils/replaceFile';
import {
  type ArchiveMarker,
  DELTA_ARCHIVED_TABLE,
  listShards,
  mintLineage,
  probeShardWith,
  readArchiveMarker,
  readCurrentLineage,
  type Shard,
  shardPath,
  validateShards,
  writeArchiveMarker,
} from './databaseBackupArchive';

export { readLineageOrigin } from './databaseBackupArchive';

export interface SnapshotOptions {
  /** The copy. It is changed from the start on, so after a failure it is no backup any more. */
  snapshotPath: string;
  deltaDir: string;
}

const EVENTS = DELTA_ARCHIVED_TABLE;

export const probeShard = probeShardWith(
  (path) => new Database(path, { readonly: true, fileMustExist: true }),
);

/** Copies a database that is in use. What is written meanwhile is left to the next copy. */
export async function copyDatabase(source: string, target: string): Promise<void> {
  const db = new Database(source, { readonly: true, fileMustExist: true });
  try {
    // All in one step: whenever somebody writes between two steps, the copy begins again.
    await db.backup(target, { progress: () => 2 ** 31 - 1 });
  } finally {
    db.close();
  }
}

/** Archives the events that are new, takes the archived ones out of the copy and makes the file small. */
export function processSnapshot({ snapshotPath, deltaDir }: SnapshotOptions): ArchiveMarker {
  const snapshot = new Database(snapshotPath, { fileMustExist: true });
  try {
    snapshot.pragma('synchronous = OFF'); // a crash leaves a partial backup, which nobody reads
    const { lineage, coveredThrough } = timelineOf(snapshot, deltaDir);
    const watermark = archiveNewEvents(snapshot, deltaDir, lineage, coveredThrough);
    for (const shard of listShards(deltaDir, lineage)) stripEvents(snapshot, shard);
    writeArchiveMarker(snapshot, { lineage, watermark });
    snapshot.exec('VACUUM');
    return { lineage, watermark };
  } finally {
    snapshot.close();
    syncFile(snapshotPath);
  }
}

/**
 * The lineage that this database continues, and how far it goes. A database that was replaced, or went back to an
 * earlier state, gives its new events numbers that the archive already knows for others; it gets a lineage of
 * its own.
 */
function timelineOf(
  snapshot: Database.Database,
  deltaDir: string,
): { lineage: string; coveredThrough: number } {
  const lineage = readCurrentLineage(deltaDir);
  const shards = lineage === undefined ? [] : listShards(deltaDir, lineage);
  const cover = validateShards(shards, probeShard);
  // Behind a gap nothing may be archived: the missing events would be in no backup from then on.
  if (!cover.ok) throw new Error(cover.reason);
  if (lineage !== undefined && shards.every((shard) => agreesWith(snapshot, shard))) {
    return { lineage, coveredThrough: cover.coveredThrough };
  }
  return { lineage: mintLineage(deltaDir, readArchiveMarker(snapshot) ?? undefined), coveredThrough: 0 };
}

/** Answers the highest event that is archived now. */
function archiveNewEvents(
  snapshot: Database.Database,
  deltaDir: string,
  lineage: string,
  coveredThrough: number,
): number {
  const newest = snapshot.prepare<[], number | null>(`SELECT max(id) FROM ${EVENTS}`).pluck().get() ?? 0;
  if (newest <= coveredThrough) return coveredThrough;

  const path = shardPath(deltaDir, lineage, coveredThrough + 1, newest);
  const unfinished = `${path}.partial`;
  writeFileSync(unfinished, ''); // an empty file is an empty database
  withShard(snapshot, unfinished, () => {
    snapshot.exec('PRAGMA shard.journal_mode = OFF; PRAGMA shard.synchronous = OFF');
    snapshot.exec(`CREATE TABLE shard.${EVENTS} (${columnDefinitions(snapshot, EVENTS)})`);
    const events = `SELECT * FROM main.${EVENTS} WHERE id > ? ORDER BY id`;
    snapshot.prepare(`INSERT INTO shard.${EVENTS} ${events}`).run(coveredThrough);
    snapshot.exec(`CREATE INDEX shard.event_ids ON ${EVENTS} (id)`);
  });
  syncFile(unfinished);
  renameSync(unfinished, path); // a shard with its final name is whole
  return newest;
}

/**
 * Takes out what the shard holds. Events with a key are replaced in place as long as their agent works, so the
 * backup keeps them, and what it says of them wins over the archive.
 */
function stripEvents(snapshot: Database.Database, shard: Shard): void {
  withShard(snapshot, shard.path, () => {
    const isFinal = columnNames(snapshot, 'main').includes('dedup_key') ? 'dedup_key IS NULL AND' : '';
    snapshot.exec(`DELETE FROM main.${EVENTS} WHERE ${isFinal} id IN (SELECT id FROM shard.${EVENTS})`);
  });
}

/** Compares the newest event that both hold. Events only ever follow each other, so the others agree as well. */
function agreesWith(snapshot: Database.Database, shard: Shard): boolean {
  return withShard(snapshot, shard.path, () => {
    const shared = sharedColumns(snapshot);
    const isSame = shared.map((name) => `live.${name} IS archived.${name}`).join(' AND ');
    const newestShared = `
      SELECT ${isSame} FROM shard.${EVENTS} archived JOIN main.${EVENTS} live ON live.id = archived.id
      ${shared.includes('"dedup_key"') ? 'WHERE live.dedup_key IS NULL' : ''}
      ORDER BY archived.id DESC LIMIT 1`;
    return snapshot.prepare(newestShared).pluck().get() !== 0;
  });
}

/** Lets statements speak of `main` and `shard`. */
export function withShard<Result>(snapshot: Database.Database, path: string, work: () => Result): Result {
  snapshot.prepare('ATTACH ? AS shard').run(path);
  try {
    return work();
  } finally {
    snapshot.exec('DETACH shard');
  }
}

/** Names and types only: a shard must take events of runs that are gone. */
export function columnDefinitions(db: Pick<DatabaseLike, 'prepare'>, table: string): string {
  return db
    .prepare<[string], { name: string; type: string }>('SELECT name, type FROM pragma_table_info(?)')
    .all(table)
    .map(({ name, type }) => `${quoted(name)} ${type || 'BLOB'}`)
    .join(', ');
}

/** Quoted. Older shards lack what later releases have added. */
export function sharedColumns(snapshot: Database.Database): string[] {
  const archived = columnNames(snapshot, 'shard');
  return columnNames(snapshot, 'main')
    .filter((name) => archived.includes(name))
    .map(quoted);
}

function columnNames(snapshot: Database.Database, schema: 'main' | 'shard'): string[] {
  const names = 'SELECT name FROM pragma_table_info(?, ?)';
  return snapshot.prepare<[string, string], string>(names).pluck().all(EVENTS, schema);
}

function quoted(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
