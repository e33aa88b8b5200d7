/** The data directories of this and other instances of the program, which several may run side by side. */
import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { DatabaseLike } from '../../../shared/types/seams';

export const DATA_DIR_PREFIX = '.halvoran';
const BUSY_TIMEOUT_MS = 250;

/** Every data directory under the user's home directory that holds a database. */
export function listDataDirectories(homeDir = homedir()): string[] {
  return listDataFolders(homeDir).filter((folder) => existsSync(databaseIn(folder)));
}

/** The same with those of demonstrations, whose database lies elsewhere. */
export function listDataFolders(homeDir = homedir()): string[] {
  const entries = readdirSync(homeDir, { withFileTypes: true });
  return entries
    .filter((entry) => entry.name.startsWith(DATA_DIR_PREFIX) && !entry.isFile())
    .map(({ name }) => join(homeDir, name));
}

export function databaseIn(dataDirectory: string): string {
  return join(dataDirectory, 'sessions.db');
}

/** Reads the database of another instance, which is never created, migrated, changed or held up. */
export function readForeignDatabase<Result>(path: string, read: (db: DatabaseLike) => Result): Result {
  const db = new Database(path, { readonly: true, fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
  try {
    return read(db);
  } finally {
    db.close();
  }
}
