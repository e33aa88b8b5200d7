/** Which migrations a database has had: one row of `user_preferences` per file. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { migrationNumber } from './migrationFiles';
import { hasTable } from './shape';

const KEY_PREFIX = 'file_migration_applied:';

export function recordApplied(db: DatabaseLike, file: string): void {
  db.prepare("INSERT INTO user_preferences (key, value) VALUES (?, 'true')").run(KEY_PREFIX + file);
}

export function filesNotApplied(db: DatabaseLike, files: readonly string[]): string[] {
  const applied = appliedFiles(db);
  return files.filter((file) => !applied.has(file));
}

function appliedFiles(db: DatabaseLike): Set<string> {
  const rows = db
    .prepare<[string], { key: string }>('SELECT key FROM user_preferences WHERE key GLOB ?')
    .all(`${KEY_PREFIX}*`);
  return new Set(rows.map((row) => row.key.slice(KEY_PREFIX.length)));
}

/**
 * A database whose ledger is gone runs its migrations again, and most of them find nothing to do. Those that
 * would destroy data say so in their first line and are only recorded. All are recorded at once: were the
 * program killed half way, the ledger would no longer look lost.
 */
export function recordUnrepeatableFiles(
  db: DatabaseLike,
  folder: string,
  files: readonly string[],
  logger: LoggerLike,
): void {
  const version = schemaVersion(db);
  const isLost = version > 0 && hasTable(db, 'entity_events') && appliedFiles(db).size === 0;
  if (!isLost) return;

  logger.warn('[Database] The record of applied migrations is gone; running the repeatable ones again');
  const unrepeatable = files.filter(
    (file) =>
      migrationNumber(file) <= version &&
      readFileSync(join(folder, file), 'utf8').startsWith('-- replay: never'),
  );
  db.transaction(() => {
    for (const file of unrepeatable) recordApplied(db, file);
  })();
}

function schemaVersion(db: DatabaseLike): number {
  return db.prepare<[], { user_version: number }>('PRAGMA user_version').get()?.user_version ?? 0;
}

/** Older releases did the work of these files in code. What each of them left behind: */
const DONE_IN_CODE: Record<string, (db: DatabaseLike) => boolean> = {
  '003_add_tool_panels.sql': (db) => hasTable(db, 'tool_panels'),
  '004_claude_panels.sql': (db) => hasPreference(db, 'claude_panels_migrated'),
  '005_unified_panel_settings.sql': (db) => hasPreference(db, 'unified_panel_settings_migrated'),
};

export function backfillLegacyFileMigrationFlags(db: DatabaseLike, logger: LoggerLike): void {
  for (const file of filesNotApplied(db, Object.keys(DONE_IN_CODE))) {
    if (!DONE_IN_CODE[file]?.(db)) continue;
    recordApplied(db, file);
    logger.info(`[Database] Backfilled file_migration_applied for ${file} (inline marker present)`);
  }
}

function hasPreference(db: DatabaseLike, key: string): boolean {
  return db.prepare<[string]>('SELECT 1 FROM user_preferences WHERE key = ?').get(key) !== undefined;
}
