/**
 * The archive of stored agent events that lies beside the daily backups. It is a row of timelines ("lineages"),
 * each a folder of files ("shards") that together hold every event from the first on.
 *
 * Knows no SQLite binding: whoever calls opens the databases.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseLike } from '../../../shared/types/seams';
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { hasTable } from '../database/shape';
import { errorMessage } from '../utils/errorMessage';
import { replaceFileSync } from '../utils/replaceFile';

/** The one table whose rows move into the archive. */
export const DELTA_ARCHIVED_TABLE = 'raw_events';

/** In a backup whose events are archived: where they are. */
export const ARCHIVE_MARKER_TABLE = 'raw_events_archive';

const CURRENT_LINEAGE_FILE = 'current-lineage';
const LINEAGE_ORIGIN_FILE = 'origin.json';

/** Every event up to `watermark` lives in the shards of `lineage`. */
export interface ArchiveMarker {
  lineage: string;
  watermark: number;
}

export interface Shard {
  file: string;
  path: string;
  /** The ids that the file answers for; some of them may not exist. */
  lo: number;
  hi: number;
}

export interface ShardProbe {
  minId: number | null;
  maxId: number | null;
  hasTable: boolean;
}

export type CoverVerdict = { ok: true; coveredThrough: number } | { ok: false; reason: string };

type ReadableDatabase = Pick<DatabaseLike, 'prepare'>;

/** Undefined for any other text. A lineage that a file names becomes part of a path only after this. */
export function lineageOrdinal(name: unknown): number | undefined {
  const digits = typeof name === 'string' ? /^lineage-(\d{4,})$/.exec(name)?.[1] : undefined;
  return Number.isSafeInteger(Number(digits)) ? Number(digits) : undefined;
}

/** The lineage that takes new shards, if there is one. */
export function readCurrentLineage(deltaDir: string): string | undefined {
  const name = readText(join(deltaDir, CURRENT_LINEAGE_FILE))?.trim();
  return lineageOrdinal(name) === undefined ? undefined : name;
}

/**
 * Begins a new timeline and makes it the current one. Numbers are never used twice: the shards of an abandoned
 * timeline stay, and speak of other events.
 */
export function mintLineage(deltaDir: string, origin?: ArchiveMarker): string {
  const ordinals = listFolder(deltaDir).map((name) => lineageOrdinal(name) ?? 0);
  const lineage = `lineage-${String(Math.max(0, ...ordinals) + 1).padStart(4, '0')}`;
  mkdirSync(join(deltaDir, lineage), { recursive: true });
  if (origin) replaceFileSync(join(deltaDir, lineage, LINEAGE_ORIGIN_FILE), JSON.stringify(origin));
  replaceFileSync(join(deltaDir, CURRENT_LINEAGE_FILE), lineage);
  return lineage;
}

/** Where the older events of a restored database are, or null for a lineage that holds everything itself. */
export function readLineageOrigin(deltaDir: string, lineage: string): ArchiveMarker | null {
  const origin = parsedJson(readText(join(deltaDir, lineage, LINEAGE_ORIGIN_FILE)));
  if (!isRecord(origin)) return null;
  const { lineage: name, watermark } = origin;
  return typeof name === 'string' && typeof watermark === 'number' ? { lineage: name, watermark } : null;
}

export function shardPath(deltaDir: string, lineage: string, lo: number, hi: number): string {
  return join(deltaDir, lineage, `raw-events-${lo}-${hi}.db`);
}

/** In the order of their events. Whatever else lies in the folder does not count. */
export function listShards(deltaDir: string, lineage: string): Shard[] {
  const folder = join(deltaDir, lineage);
  return listFolder(folder)
    .map((file) => {
      const [, lo, hi] = /^raw-events-(\d+)-(\d+)\.db$/.exec(file) ?? [];
      return { file, path: join(folder, file), lo: Number(lo), hi: Number(hi) };
    })
    .filter(({ lo, hi }) => Number.isSafeInteger(lo) && Number.isSafeInteger(hi))
    .sort((one, other) => one.lo - other.lo);
}

/** Whether the shards hold every event from the first to `coveredThrough`, without a gap. */
export function validateShards(
  shards: readonly Shard[],
  openShard: (path: string) => ShardProbe,
): CoverVerdict {
  let expected = 1;
  for (const shard of shards) {
    const fault = faultOf(shard, expected, openShard);
    if (fault) return { ok: false, reason: `${shard.file} ${fault}` };
    expected = shard.hi + 1;
  }
  return { ok: true, coveredThrough: expected - 1 };
}

function faultOf(
  shard: Shard,
  expected: number,
  openShard: (path: string) => ShardProbe,
): string | undefined {
  const { path, lo, hi } = shard;
  if (lo !== expected) return `starts at ${lo}, expected ${expected} — the archive has a gap or overlap`;
  if (hi < lo) return 'declares an inverted range';
  let probe: ShardProbe;
  try {
    probe = openShard(path);
  } catch (error) {
    return `could not be opened: ${errorMessage(error)}`;
  }
  const { hasTable, minId, maxId } = probe;
  // A file that was cut to nothing opens as a database without tables.
  if (!hasTable) return `has no ${DELTA_ARCHIVED_TABLE} table — it is empty or corrupt`;
  if (minId !== null && minId < lo) return `holds id ${minId}, below its declared range`;
  if (maxId !== null && maxId > hi) return `holds id ${maxId}, above its declared range`;
  return undefined;
}

/** Looks into a shard by means of the given opener. */
export function probeShardWith(
  open: (path: string) => ReadableDatabase & { close(): unknown },
): (path: string) => ShardProbe {
  return (path) => {
    const shard = open(path);
    try {
      if (!hasTable(shard, DELTA_ARCHIVED_TABLE)) return { minId: null, maxId: null, hasTable: false };
      const bounds = `SELECT min(id) AS minId, max(id) AS maxId FROM ${DELTA_ARCHIVED_TABLE}`;
      const row = shard.prepare<[], Omit<ShardProbe, 'hasTable'>>(bounds).get();
      return { minId: row?.minId ?? null, maxId: row?.maxId ?? null, hasTable: true };
    } finally {
      shard.close();
    }
  };
}

/** Null for a backup that holds all its events itself. */
export function readArchiveMarker(db: ReadableDatabase): ArchiveMarker | null {
  if (!hasTable(db, ARCHIVE_MARKER_TABLE)) return null;
  const marker = `SELECT lineage, watermark FROM ${ARCHIVE_MARKER_TABLE}`;
  return db.prepare<[], ArchiveMarker>(marker).get() ?? null;
}

/** A database that was itself restored from a backup brings an old marker along; it is replaced. */
export function writeArchiveMarker(db: ReadableDatabase, { lineage, watermark }: ArchiveMarker): void {
  db.prepare(
    `CREATE TABLE IF NOT EXISTS ${ARCHIVE_MARKER_TABLE}
     (lineage TEXT NOT NULL, watermark INTEGER NOT NULL, archived_at TEXT NOT NULL)`,
  ).run();
  db.prepare(`DELETE FROM ${ARCHIVE_MARKER_TABLE}`).run();
  const insert = `INSERT INTO ${ARCHIVE_MARKER_TABLE} (lineage, watermark, archived_at) VALUES (?, ?, ?)`;
  db.prepare(insert).run(lineage, watermark, new Date().toISOString());
}

function listFolder(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was archived yet
  }
}

function readText(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}
