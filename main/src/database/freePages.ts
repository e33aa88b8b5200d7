import type Database from 'better-sqlite3';
import type { LoggerLike } from '../../../shared/types/seams';

const WORTHWHILE_BYTES = 64 << 20;
const WORTHWHILE_SHARE = 1 / 4;

/** A migration that deletes many rows leaves the file as large as before. Never call it inside a transaction. */
export function reclaimFreePages(db: Database.Database, logger: LoggerLike): void {
  try {
    const read = (pragma: string) => Number(db.pragma(pragma, { simple: true }));
    const freePages = read('freelist_count');
    const freeBytes = freePages * read('page_size');
    if (freeBytes < WORTHWHILE_BYTES || freePages < read('page_count') * WORTHWHILE_SHARE) return;
    logger.info(`[Database] Shrinking the database file by ${Math.round(freeBytes / 2 ** 20)} MB`);
    db.exec('VACUUM');
  } catch (error) {
    logger.warn('[Database] Could not shrink the database file', { error: String(error) });
  }
}
